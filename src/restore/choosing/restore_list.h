// The objects that a request acts on, in the order in which the server can read them.
//
//     rc = list.rpAdd(entry);             for each answer of a query
//     list.order(latest, ...);            once
//     for (std::size_t i = 0; i < list.count(); ++i)
//         if (!list.isIgnored(i)) use(list.entry(i));
//
// A million objects take some 200 bytes each: what they share is kept once, and their
// attributes are packed.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/memory_pool.h"
#include "base/rc.h"
#include "object/attributes.h"
#include "object/packed_attributes.h"
#include "platform/processes/memory_limit.h"
#include "restore/restore_spec.h"
#include "verbs/backup_answers.h"

namespace zar {

// Bits of attribFlag::decision in an entry: EXCLUDE.RESTORE leaves none of them.
inline constexpr std::uint32_t includedForRestore = 3;

struct restListEntry {
    restoreSpec* spec = nullptr;  // that asked for the object
    std::uint64_t versId = 0;     // the server's id of it
    RestoreOrder restoreOrder{};  // all 0: none
    dsDate insDate;
    attrib_t attrib;

    std::uint32_t fsID = 0;
    std::u16string_view fs, hl, ll;              // the list keeps these texts
    std::u16string_view destFs, destHl, destLl;  // where it goes

    std::uint64_t baseId = 0;  // of the version to which the server has the difference; 0: it has all
    bool isBase = false;       // asked for only because of another object, see deltas.h

    ObjType objType{};
    bool active = false;
    bool mountWait = false;       // the server is to wait for a volume to be mounted
    bool hasDestination = false;  // another place than its own
    bool placeTaken = false;      // by another object of the list
    dsDate ended;                 // until then the server had no newer one; none: it still has not
    bool comesAlong = false;      // as a log of a database that was asked for, see database_logs.h
    bool isStaleLog = false;      // of an earlier state of its database than the one that comes
    bool onlyDated = false;       // a folder that is here: it stays, and gets its date at the end

    // Nothing (more) is to be done: a duplicate, restored, skipped, or reported as failed.
    bool ignore = false;
    bool restored = false;  // it stands at its place now: set by who received it, with `ignore`

    bool isDirectory() const { return objectType::isDirectory(attrib.type); }

    // What the server says of the version that is to come. Names and places stay.
    void setVersion(const BackupObject& version);
};

// Where the object goes, ready for fioOpen.
fileSpec_t getDestFileSpec(const restListEntry& entry);

// Of versions that the server had as the newest until then; none: it still has.
bool endedBefore(const dsDate& one, const dsDate& other);
std::int64_t timeBetween(const dsDate& one, const dsDate& other);  // in seconds

class RestoreList {
public:
    RestoreList() = default;
    explicit RestoreList(std::uint64_t (*left)()) : memoryLeft_(left) {}

    // Copies the entry with its names. rc::systemError while the list is being worked through; rc::noMemory,
    // and an empty list, when the server names more than this machine can hold.
    Rc rpAdd(const restListEntry& entry);

    std::size_t count() const { return objects_.size(); }
    bool empty() const { return objects_.empty(); }
    // Nothing is to be done about a double or an older version.
    bool isIgnored(std::size_t place) const { return objects_[place]->ignore; }
    bool isDirectory(std::size_t place) const { return objects_[place]->isDirectory; }
    void leaveOut(std::size_t place) { objects_[place]->ignore = true; }
    // As if they had never been found. Other places change by it.
    void remove(const std::vector<std::size_t>& places);
    bool isPlaceTaken(std::size_t place) const { return objects_[place]->placeTaken; }
    bool isOnlyDated(std::size_t place) const { return objects_[place]->onlyDated; }
    restListEntry entry(std::size_t place) const;

    // Marks older versions, doubles and objects without a place of their own, and sorts. `latest`: of each
    // name the newest version only.
    struct Order {
        bool latest = false;
        bool retrieve = false;
        bool keepDuplicates = false;
        bool systemObjects = false;
    };
    void order(const Order& how);
    // What `latest` leaves out: of a folder that is a file or link of its name in the newest version.
    struct Buried {
        std::u16string_view fs, hl, ll;  // what stands there now
        std::size_t count;
    };
    const std::vector<Buried>& buried() const { return buried_; }

    bool inUse() const { return inUse_; }
    // While one lives, the list takes nothing new; its end empties the list.
    class Use {
    public:
        explicit Use(RestoreList& list) : list_(list) { list.inUse_ = true; }
        ~Use() {
            list_.inUse_ = false;
            list_.clear();
        }
        Use(const Use&) = delete;
        Use& operator=(const Use&) = delete;

    private:
        RestoreList& list_;
    };
    void clear();

    // What the objects of a directory have in common.
    struct Directory {
        restoreSpec* spec;
        std::uint32_t fsID;
        bool hasDestination;
        std::u16string_view fs, hl, destFs, destHl;
        bool operator==(const Directory&) const = default;
    };
    struct Object {
        const Directory* directory;
        std::u16string_view ll;
        const char16_t* destLl;  // null: the same name
        const std::uint8_t* attributes;
        std::uint64_t versId, baseId;
        RestoreOrder restoreOrder;
        dsDate insDate;
        ObjType objType;
        bool isDirectory, active, mountWait, ignore;
        bool placeTaken = false;
        dsDate ended = {};
        bool comesAlong = false, isStaleLog = false, onlyDated = false;
    };

private:
    struct Texts {
        MemoryPool pool{64};
        htTable table{&pool};  // file spaces and directories, which repeat
    };
    const Directory& directoryOf(const restListEntry& entry);
    void ignoreBuried();
    void markStaleLogs(bool archived);
    void findTakenPlaces(bool ignoresCase);
    void findPlacesOfEarlierParts(bool ignoresCase);
    std::u16string_view own(std::u16string_view text);

    std::unique_ptr<Texts> texts_;
    AttributePacker packer_;
    std::deque<Directory> directories_;
    std::deque<Object> stored_;
    std::vector<Object*> objects_;
    std::vector<Buried> buried_;
    // A long list of files comes in parts, each of which is a list here: all places so far, and whose each
    // is. Hashes, for a million names take room.
    std::unordered_map<std::size_t, std::size_t> placesOfParts_;
    bool inUse_ = false;
    std::uint64_t (*memoryLeft_)() = memoryLeft;
};

}  // namespace zar
