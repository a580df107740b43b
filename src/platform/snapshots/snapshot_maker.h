// Makers keep what a file system held at one moment: btrfs by its own means, others by a text that
// says which commands do it. What a maker keeps are pieces: each shows one directory as it was.
// A piece stands in its set's record before it is made, so that another run can remove it.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/errors.h"
#include "platform/snapshots/programs_now.h"
#include "platform/text/error_texts.h"
#include "platform/types.h"
#include "platform/volumes/mount_table.h"

namespace zar {

struct SetRecord;

struct SnapshotPiece {
    std::string maker;   // "btrfs", or a provider's name; empty for what is read as it is
    std::string device;  // of the file system: "/dev/sda1", or what stays the same
    std::string of;      // what it is a copy of: a subvolume, a disk
    std::string copy;    // what the maker calls the copy
    std::string part;    // the directory in the copy that is seen, "" for its top
    std::string at;      // the live directory that it shows
};

// What one snapshot needs of a file system.
struct Wanted {
    std::string id = {};                    // of the set
    std::size_t number = 0;                 // of its first piece, in the set
    std::string directory = {};             // the drive's
    std::vector<std::string> folders = {};  // nothing else will be read; none: everything
    bool whole = false;                     // a version that stays: nothing may be read live
    std::shared_ptr<ProgramsNow> programs = std::make_shared<ProgramsNow>();  // or those seen before
    bool isReplaced = false;  // by a restore: who worked there lately has ended his work

    bool isEverything() const { return directory.empty() && folders.empty(); }
    // Whether a walk of the folders comes through a directory.
    bool includes(std::string_view path) const;
};

// Something that is not in a later snapshot as it was in an earlier one.
struct Difference {
    enum class What : unsigned char { came, changed, went, replaced };  // replaced: by another kind of object
    std::string path;
    What what = What::changed;
    bool isDirectory = false;  // if it came, went or was replaced, so did what lies below it
    auto operator<=>(const Difference&) const = default;
};

// Storage systems may need hours until a copy no longer rests on its original.
enum class CopyState : unsigned char { whole, stillMade, gone };

class SnapshotMaker {
public:
    virtual ~SnapshotMaker() = default;

    virtual std::string_view name() const = 0;
    virtual bool isHardware() const { return false; }
    // Whether a piece is made file by file: the last of them is later than the first.
    virtual bool takesFilesInTurn() const { return false; }
    // What it would make of a file system; nothing when it can't.
    virtual std::vector<SnapshotPiece> plan(const MountedFileSystem& mount, const Wanted& wanted) = 0;

    // Whether there is a place for one more copy, or would be without those of a set.
    virtual bool hasRoom(const SnapshotPiece&, const std::string& /*withoutSet*/) { return true; }

    // Answer 0 or a Win32 code.
    virtual DWORD begin(const SetRecord&) { return 0; }  // before the first piece of the set is taken
    virtual DWORD take(const SnapshotPiece& piece) = 0;
    // What people read when begin or take has failed, and what would help them.
    virtual std::string whyNot(DWORD error) { return std::string(errorText(error)); }
    virtual DWORD place(const SnapshotPiece& piece,
                        const std::string& at) = 0;        // on the thread of a FrozenTree
    virtual DWORD remove(const SnapshotPiece& piece) = 0;  // 0 also when it is gone
    // An ordinary directory or file that holds it; empty when there is none.
    virtual std::string pathOf(const SnapshotPiece& /*piece*/) { return {}; }

    // What it was made of becomes what it holds. Nobody else may be at work there: ERROR_BUSY.
    // ERROR_NOT_SUPPORTED when only a copy of the files can do that; then nothing has changed.
    virtual DWORD bringBack(const SnapshotPiece& /*piece*/) { return ERROR_NOT_SUPPORTED; }

    virtual bool tellsDifferences() const { return false; }
    // What is read for a piece, as this machine reaches it: a device or a file. Nobody gets to see
    // anything else by it.
    virtual std::string diskOf(const SnapshotPiece& piece) { return piece.of; }
    // Whether a copy may be called so. Another machine has said it: nothing else may be meant by it.
    virtual bool mayBeCopy(std::string_view copy) const;
    // The block device, or file, that holds the copy; empty when there is none.
    virtual bool copiesDevices() const { return false; }
    virtual std::string deviceOf(const SnapshotPiece&) { return {}; }

    // Kept sets whose records lie on the file system itself: they go where the disk goes.
    virtual std::vector<SetRecord> storedOn(const MountedFileSystem& mount);

    // What differs in a folder of what was copied, whose path begins at the top of the copy, and so do
    // those that are found. More may be named, never less. ERROR_NOT_SUPPORTED when only a walk can tell.
    virtual DWORD differences(const SnapshotPiece& /*before*/, const SnapshotPiece& /*after*/,
                              const std::string& /*folder*/, std::vector<Difference>& /*found*/) {
        return ERROR_NOT_SUPPORTED;
    }

    virtual CopyState stateOf(const SnapshotPiece&) { return CopyState::whole; }  // gone: certainly
};

// Those that may be used: hardware first, it costs the machine nothing. Only root takes snapshots.
using SnapshotMakers = std::vector<std::unique_ptr<SnapshotMaker>>;
SnapshotMakers snapshotMakers();
SnapshotMaker* makerOf(const SnapshotMakers& makers, const SnapshotPiece& piece);  // null: nobody knows it

// The id of a set, this letter and a number: so are copies called.
bool isNumberInSet(std::string_view name, char between);

}  // namespace zar
