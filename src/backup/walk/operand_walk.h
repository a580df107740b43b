// Goes through the directories that an operand names, each before those below it, and hands
// the objects of one directory after the other to a comparison, which is a class derived from
// this one.
//
// What can't be read is reported, and the walk goes on beside it. A comparison never sees such
// a directory, so nothing below it is taken for gone.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "backup/codes.h"
#include "backup/transactions/producer_context.h"
#include "backup/walk/directory_reading.h"
#include "backup/walk/known_folders.h"
#include "backup/walk/migrated_files.h"
#include "base/codes.h"
#include "base/threads/crew.h"
#include "filedata/directory_lists.h"
#include "options/policy/policy_binding.h"
#include "session/session_check.h"

namespace zar {

class ListedObjects;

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

    // The objects of `directory_`, in order. Entries may be changed; the directories are
    // entered afterwards.
    struct Listing {
        DirEntryList directories, files;
    };
    virtual Rc compare(Listing& listing) = 0;
    // A directory that is in no listing: the one that the operand lies in, and the root of the
    // file space. `directory_` names it.
    virtual Rc compareAlone(DirEntry& directory) = 0;
    // A directory that was not read to its end.
    virtual void notRead(const fileSpec_t& /*directory*/) {}

    // --- For the comparisons ---

    // The objects come from a list: each is alone.
    bool isListed() const { return listed_ != nullptr; }
    // Reads and binds the object that `directory_` names, which is none of a listing. An exclusion is
    // a failure, 280 what is no object of a disk.
    Rc readAlone(DirEntry& entry);
    // It was below an excluded directory.
    bool liesInExcluded() const { return lastIsExcluded_; }
    // Goes on below an object that was read alone, unless it is no directory to enter.
    Rc walkInto(const DirEntry& directory);

    bool takesAllNames() const { return pattern_.empty(); }
    // Whether the operand asks for an object of this name.
    bool baNameMatchesOperand(std::u16string_view name) const;

    // Sets the name of `directory_`, and tells that one more object was looked at.
    Rc inspect(const SharedText& name, const attrib_t& attrib);
    // Reports that the object `directory_` names can't be backed up. 0 to go on.
    Rc fail(Rc why, const attrib_t* attrib = nullptr);
    // An entry that can't be compared: unreadable, or no object of a disk. True for one that
    // was dealt with; `rc` is 0 to go on.
    bool isUnusable(const DirEntry& entry, Rc& rc);
    // A disk whose directory went with it was taken out, and who did that hears of it once.
    Rc passMissingDisk();

    // Queues the object that `directory_` names, as what it is.
    Rc baQueueObject(const attrib_t& attrib);

    // Directories above an object that the server lacks go first. For comparisons that don't
    // look at every directory on their way; they tell of those that the server has.
    void sendMissingParents(bool on);
    void noteKnownDirectory();

    // A stub's turn comes after the walk, or it failed: 0 to go on.
    Rc putOff(Rc why) { return why == rc::comesLater ? Rc() : fail(why); }
    // Its turn has come. `directory_` names it.
    virtual Rc queueMigrated(DirEntry& stub) { return compareAlone(stub); }

    baProducerCtx& ctx_;
    baSpec& spec_;
    const OperationKind kind_;
    const Options options_;
    SessionKeeper keeper_;
    fileSpec_t directory_;  // where the walk is
    bool isAlone_ = false;  // the object at hand is not asked for by name
    MigratedFiles migrated_;
    KnownFolders folders_;

private:
    Rc checkExcluded();
    bool isBelowExcluded(const BindRules& rules, std::u16string path) const;
    Rc walkOperand();
    Rc walkListed();
    Rc visitListed();
    Rc walkMigrated();
    Rc sendDirectoriesAbove();
    Rc ProcBase();
    Rc ProcRoot();
    using ReadingPtr = std::shared_ptr<DirectoryReading>;
    Rc PrivIncrFileSpace(bool isTop, const ReadingPtr& begun = {});
    Rc readDirectory(Listing& listing, bool isTop, ReadingPtr reading);
    Rc walkBelow(const DirEntryList& directories);
    ReadingPtr beginReading(std::u16string_view path);
    DirRequest requestFor(const fileSpec_t& directory, bool isTop) const;
    Rc unreadable(Rc why, bool isTop);

    const std::u16string pattern_;  // of the operand, empty for every name
    const NameLimits nameLimits_;
    bool foundMatch_ = false;
    ListedObjects* const listed_;
    std::u16string pathOfLast_;  // of the last listed object
    bool lastIsExcluded_ = false;
    const std::unique_ptr<EventReceiver> scanEvents_;
    bool sendsMissingParents_ = false;
    BackupEvent inspected_;
    EntriesAhead entriesAhead_{0};
    Crew crew_;  // reads directories before their turn
};

}  // namespace zar
