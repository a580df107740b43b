// Goes through the directories that an operand names, each before those below it, and hands
// the objects of one directory after the other to a comparison, which is a class derived from
// this one.
//
// What can't be read is reported, and the walk goes on beside it. A comparison never sees such
// a directory, so nothing below it is taken for gone.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <string_view>

#include "backup/codes.h"
#include "backup/transactions/producer_context.h"
#include "backup/walk/directory_reading.h"
#include "backup/walk/migrated_files.h"
#include "backup/walk/places_now.h"
#include "base/codes.h"
#include "base/threads/crew.h"
#include "filedata/directory_lists.h"
#include "options/policy/policy_binding.h"
#include "session/session_check.h"
#include "verbs/backup_answers.h"
#include "verbs/high_level_queries.h"

namespace zar {

class ListedObjects;

// What lies in a directory: as an object, and as a directory whose objects are looked at.
fileSpec_t objectIn(const fileSpec_t& directory, const SharedText& name);
fileSpec_t directoryIn(const fileSpec_t& directory, std::u16string_view name);

class OperandWalk {
public:
    OperandWalk(const OperandWalk&) = delete;
    OperandWalk& operator=(const OperandWalk&) = delete;

protected:
    OperandWalk(baProducerCtx& ctx, baSpec& spec, OperationKind kind);
    virtual ~OperandWalk() = default;

    // The whole request.
    Rc run(ListKind list);

    // Where it goes: over the operand, or the objects of a list.
    virtual Rc walkObjects();
    // Before the first directory is read, and after the last one.
    virtual Rc prepare() { return {}; }
    virtual Rc finish() { return {}; }

    // The objects of a directory, in order. Entries may be changed; the directories are
    // entered afterwards.
    struct Listing {
        DirEntryList directories;
        FileEntryList files;
        FolderPtr folder;
    };
    virtual Rc compare(const fileSpec_t& directory, Listing& listing);
    // One that is in no listing: the directory that the operand lies in, the root of the file space,
    // an object of a list. And those that compareEach() takes from a listing.
    virtual Rc compareAlone(const fileSpec_t& object, DirEntry& entry) = 0;
    // A directory that was not read to its end.
    virtual void notRead(const fileSpec_t& /*directory*/) {}

    // --- For the comparisons ---

    // The objects come from a list: each is alone.
    bool isListed() const { return listed_ != nullptr; }
    // One anywhere in the file space of the operand.
    fileSpec_t objectAt(const SharedText& path, const SharedText& name) const;
    Rc compareEach(const fileSpec_t& directory, const DirEntryList& directories);
    Rc compareEach(const fileSpec_t& directory, const FileEntryList& files);
    // Reads and binds an object that is none of a listing. An exclusion is a failure, rc::notDiskFile what is
    // no object of a disk.
    Rc readAlone(fileSpec_t& object, DirEntry& entry);
    bool isBelowExcluded(const BindRules& rules, std::u16string path) const;
    // It was below an excluded directory.
    bool liesInExcluded() const { return lastIsExcluded_; }
    // Goes on below an object that was read alone, unless it is no directory to enter.
    Rc walkInto(const fileSpec_t& object, const DirEntry& entry);

    DirRequest requestFor(const fileSpec_t& directory, bool isTop, const Folder::Identity& seen) const;
    bool takesAllNames() const { return pattern_.empty(); }
    // Whether the operand asks for an object of this name.
    bool baNameMatchesOperand(std::u16string_view name) const;

    // Tells that one more object was looked at.
    Rc inspect(const fileSpec_t& object, const attrib_t& attrib);
    // Reports that an object can't be backed up. 0 to go on.
    Rc fail(const fileSpec_t& object, Rc why, const attrib_t* attrib = nullptr);
    // An entry that can't be compared: unreadable, or no object of a disk. True for one that
    // was dealt with; `rc` is 0 to go on.
    bool isUnusable(const fileSpec_t& object, const DirEntry& entry, Rc& rc);
    // A disk whose directory went with it was taken out, and who did that hears of it once.
    Rc passMissingDisk(const fileSpec_t& directory);

    // A folder without the disk that was mounted on it is another one than the server knows, with other
    // rights. That the disk is away is told where it would be read.
    bool isWithoutDisk(const fileSpec_t& object, const DirEntry& entry);

    // Before a directory is queued: its record and what lies in it are to be of one folder, whatever has its
    // name in between. False for one that can't be entered; `rc` is 0 to go on.
    bool holdOpen(fileSpec_t& object, DirEntry& entry, Rc& rc);
    // Queues an object as what it is.
    Rc baQueueObject(fileSpec_t object, DirEntry& entry);
    Rc queueHeld(const fileSpec_t& object, const attrib_t& attrib);
    std::uint64_t queued() const { return queued_; }  // so many were

    // The server's newest version of a file or directory, if it has one.
    Rc find(const fileSpec_t& object, ObjType type, FoundVersion& version);
    // The server is told that it is gone from the client, when all that is new in the run is stored.
    Rc expireFile(const fileSpec_t& file);
    // What is stored by another name goes whatever has this one by then.
    Rc expire(const fileSpec_t& object, const attrib_t& attrib, bool isElsewhere = false);

    // For an object that is new at the server, where nobody compares all that lies beside it.
    Rc giveUpOther(const fileSpec_t& object, const DirEntry& entry);
    // True for a folder at the server that is a link here, and stays there.
    bool keepsFolder(const fileSpec_t& object, Rc& rc);
    bool staysFolder(const fileSpec_t& object) const {
        return !linked_.empty() && linked_.contains(object.hl.str().append(object.ll));
    }
    // What the server has in a directory. False when nobody can tell; then some may have been handed on.
    using TakeObject = std::function<void(const BackupObject& object)>;
    bool forEachAtServer(const fileSpec_t& directory, const TakeObject& take, ObjType type = ObjType::file);

    // Directories above an object that the server lacks go first. For comparisons that don't
    // look at every directory on their way; they tell of those that the server has.
    void sendMissingParents(bool on);
    void noteKnownDirectory(const fileSpec_t& directory);

    // A stub's turn comes after the walk, or it failed: 0 to go on.
    Rc putOff(const fileSpec_t& stub, Rc why) { return why == rc::comesLater ? Rc() : fail(stub, why); }
    // Its turn has come.
    virtual Rc queueMigrated(const fileSpec_t& stub, DirEntry& entry) { return compareAlone(stub, entry); }

    baProducerCtx& ctx_;
    baSpec& spec_;
    const OperationKind kind_;
    const Options options_;
    SessionKeeper keeper_;
    bool isAlone_ = false;  // the object at hand is not asked for by name
    MigratedFiles migrated_;
    PlacesNow places_;

private:
    Rc checkExcluded();
    Rc walkOperand();
    Rc walkListed();
    Rc visitListed(fileSpec_t object);
    static Rc readHeld(fileSpec_t directory, DirEntry& entry);
    Rc walkMigrated();
    Rc sendDirectoriesAbove();
    FolderPtr openFolderOf(fileSpec_t object, Folder::Links links = Folder::Links::refuse) const;
    Rc ProcBase();
    Rc ProcRoot();
    using ReadingPtr = std::shared_ptr<DirectoryReading>;
    Rc PrivIncrFileSpace(fileSpec_t directory, bool isTop, const Folder::Identity& seen = {},
                         ReadingPtr begun = {});
    Rc readDirectory(DirRequest request, Listing& listing, ReadingPtr reading);
    Rc walkBelow(fileSpec_t directory, const DirEntryList& directories);
    ReadingPtr beginReading(const fileSpec_t& directory, const Folder::Identity& seen);
    Rc unreadable(const fileSpec_t& directory, Rc why, bool isTop);
    Rc expireIn(const fileSpec_t& directory);
    bool isStoredElsewhere(std::u16string_view folder);
    Rc expireLostLogs(const fileSpec_t& database, const attrib_t& attrib);

    fileSpec_t top_;                // the directory that the operand names
    const std::u16string pattern_;  // of the operand, empty for every name
    const NameLimits nameLimits_;
    bool foundMatch_ = false;                        // something here fits the pattern
    bool tookMatch_ = false, leftOutMatch_ = false;  // of it: what no line excludes, and files that one does
    std::uint64_t queued_ = 0;
    ListedObjects* const listed_;
    std::u16string pathOfLast_;  // of the last listed object
    FolderPtr folderOfLast_;
    bool lastIsExcluded_ = false;
    bool sendsMissingParents_ = false;
    std::set<std::u16string> linked_;  // folders at the server that are links here, and stay there
    std::optional<std::vector<std::string>> disksAway_;
    EntriesAhead entriesAhead_{0};
    Crew crew_;  // reads directories before their turn
};

}  // namespace zar
