// What the server has of the part of a file space that a request looks at: the other half of an
// incremental comparison. Directories are there from the start. Files come directory by
// directory, which keeps few of them in memory; or at once, for servers that are far away; or
// they wait in a database on disk, with the directories.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "backup/transactions/producer_context.h"
#include "base/codes.h"
#include "filespace/inventory_cache.h"
#include "verbs/directory_tree.h"

namespace zar {

// One object, as the comparison wants it.
struct ServerObject {
    std::u16string_view name;
    const attrib_t* attrib = nullptr;  // null: the server has none of this name
    dsDate insDate;
    std::uint64_t objId = 0;
};

// When the server got the object of an entry.
dsDate insDateOf(const InventoryEntry& entry);

class ServerInventory {
public:
    ServerInventory(baProducerCtx& ctx, baSpec& spec) : ctx_(ctx), spec_(spec) {}
    ~ServerInventory();
    ServerInventory(const ServerInventory&) = delete;
    ServerInventory& operator=(const ServerInventory&) = delete;

    // Fails also when a database on disk was wanted and can't be had.
    Rc load();
    // Its first questions about a folder, for who asks ahead.
    void askDirectories(const fileSpec_t& directory) const;

    // --- In memory ---

    // Null when the server has neither the directory nor anything in it. `pattern` asks for
    // some of the files only.
    enum class Files : bool { no, yes };
    Rc findDirectory(const fileSpec_t& directory, std::u16string_view pattern, DirNode*& node,
                     Files files = Files::yes);
    // Gives back what findDirectory got.
    void leaveDirectory(DirNode& node);
    // For walks that don't enter directories: learns what lies below one that is gone.
    Rc loadBelow(const fileSpec_t& directory);
    const DirNode& root() const { return tree_->root(); }
    // For who asks for one place after the other in place of load(): learns of a directory and all
    // below it. Null when the server has none there.
    Rc loadTree(const fileSpec_t& directory, DirNode*& node);

    // --- On disk ---

    bool isOnDisk() const { return cache_ != nullptr; }
    // Objects that were not looked up by the end are gone from the client.
    Rc lookUp(const fileSpec_t& object, const attrib_t& attrib, InventoryEntry& entry, bool& found);
    // But not this one, nor what is below it.
    void keep(std::u16string_view path) { kept_.emplace(path); }
    using Gone = std::function<Rc(std::u16string_view hl, std::u16string_view ll, const attrib_t& attrib)>;
    Rc forEachGone(const Gone& gone);

private:
    // What a question is about; without a place the whole file space.
    struct Place {
        std::u16string hl, ll;
        bool exact = true;  // answers from other directories don't count
    };

    bool wantsDisk();
    Rc BaInitDiskCache();
    Rc loadWhole();
    Rc loadDirectories();
    void leaveTree();                        // another one comes: nothing waits for a turn in this one
    Rc loadIn(const fileSpec_t& directory);  // only the directories that lie directly in it
    Place placeIn(const fileSpec_t& directory) const;
    static Place placeBelow(const fileSpec_t& directory);
    Rc FillDirTree(ObjType type, const Place* place = nullptr);
    BackupAnswers::Members membersWanted() const;
    Rc ask(SessionObject& session, ObjType type, const Place* place) const;
    Rc takeAnswers(BackupAnswers& answers, ObjType type, const Place* place, std::size_t* total = nullptr);
    // The files of several directories, of which the first must be had.
    Rc takeTogether(std::span<const Place> places);
    std::vector<Place> fewFrom(const DirNode* directory, const Place& here);
    bool takeAhead(const DirNode* directory, const Place& here);
    void askAhead(const DirNode& directory);
    Rc take(ObjType type, const Place* place, const BackupObject& object);
    bool isKept(std::u16string_view path) const;

    baProducerCtx& ctx_;
    baSpec& spec_;
    std::optional<DirTree> tree_;

    // A small tree comes some directories at a time, as long as there is little in them. These wait for
    // their turn.
    std::set<const DirNode*> taken_;
    std::size_t together_ = 8;

    // The files of the directories that come next are asked for before their turn, over a
    // session that has no other use. Its answers come in the order of the questions.
    std::shared_ptr<SessionObject> aheadSession_;
    std::deque<const DirNode*> askedAhead_;
    std::size_t askAgainAt_ = 0;  // when no more than these are left, all of them asked together
    bool asksAhead_ = false;
    unsigned missed_ = 0;

    std::unique_ptr<baCache> cache_;
    std::set<std::u16string, std::less<>> kept_;
};

}  // namespace zar
