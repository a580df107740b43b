// What a set of snapshots consists of, in a folder that its process keeps locked while it lives. So
// the next run tells what was left behind by one that was killed.
#pragma once

#include <functional>
#include <ranges>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/descriptor.h"
#include "platform/snapshots/snapshot_maker.h"
#include "platform/snapshots/texts.h"
#include "platform/snapshots/writer.h"

namespace zar {

struct VolumeRecord {
    std::string volume;     // "C:"
    std::string device;     // "HarddiskVolumeShadowCopy3"
    std::string directory;  // the live one
    std::vector<SnapshotPiece> pieces;
    std::vector<Copied> copies;
    std::string exposed = {};  // where everybody can see it
};

std::string textOf(const SnapshotPiece& piece);
SnapshotPiece pieceOf(const TextPart& part);

struct SetRecord {
    std::string id;  // a GUID's text, without braces
    std::int64_t taken = 0;
    bool keep = false;   // outlives its process
    std::string keptAs;  // for whom: who keeps sets removes those that nobody needs any more
    std::vector<VolumeRecord> volumes;

    auto pieces() const { return volumes | std::views::transform(&VolumeRecord::pieces) | std::views::join; }

    // A power cut leaves something that only the record tells of.
    bool mustSurvive() const;

    std::string text() const;
    static SetRecord read(const std::string& id, std::string_view text);
};

// A folder that this user, or one whom it trusts, has made, and no link. Not open, with errno set, otherwise.
Descriptor openOwnFolder(const std::string& path);

// A directory with a folder for each set, which holds its record: "ID/record".
class RecordStore {
public:
    explicit RecordStore(std::string directory) : directory_(std::move(directory)) {}

    std::string folder(std::string_view id) const { return directory_ + "/" + std::string(id); }

    // Makes the set's folder with its record. The set has an owner while `lock` is open. `complete`
    // may use what it learns of the others to finish the record.
    DWORD add(SetRecord& record, Descriptor& lock,
              const std::function<void(const std::vector<SetRecord>&)>& complete = {});
    DWORD write(const SetRecord& record);

    // `unread` tells that there are more.
    std::vector<SetRecord> all(bool* unread = nullptr) const;
    bool isOwned(std::string_view id) const;

    // Sets that nobody owns, with their open folders. Who removes one answers true, and its folder goes, too.
    void sweep(const std::function<bool(const SetRecord&, const Descriptor& folder)>& remove);

    // Waits for its turn: until it closes, nobody else adds, sweeps or locks. A process that has it must not
    // ask for it again. Closed, with errno set, where there is no store of ours.
    Descriptor lock() const;

private:
    static DWORD writeIn(const Descriptor& set, const SetRecord& record);
    // The sets' folders in the store, which is held open.
    static std::vector<std::string> ids(const std::string& held, bool* unread = nullptr);

    const std::string directory_;
};

// Kept sets have a second record on the disk that they are of. Another machine that gets the disk, as the
// next node of a cluster does, finds them by it.

// Disks are known by the directory where they are mounted.
DWORD noteOnDisk(const std::string& disk, const SetRecord& record);
// With the last of its copies a set's record goes, too.
DWORD forgetOnDisk(const std::string& disk, std::string_view id);

// Of a record that lies on a disk: copies and exposed folders are the machine's that has written it. Else
// whoever had the disk could name any file and folder here.
void forgetMachine(SetRecord& record);

// The sets with copies of this maker. They were written where the disk was mounted then, and tell where it
// is now.
std::vector<SetRecord> notedOn(const MountedFileSystem& mount, std::string_view maker);

}  // namespace zar
