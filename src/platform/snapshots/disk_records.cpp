#include "platform/snapshots/disk_records.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>

#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/snapshots/snapshot_view.h"

namespace zar {
namespace {

constexpr std::string_view placeName = "/mounted";  // beside the record: where the disk was

std::string storeOn(const std::string& disk) {
    return disk + std::string(snapshotStore);
}

// False for a record whose drive has no place here that holds the disk.
bool move(SetRecord& record, const std::string& from, const std::string& to) {
    const auto follow = [&](std::string& path) {
        if (path == from || (path.starts_with('/') && isBelow(path, from))) path.replace(0, from.size(), to);
    };
    for (VolumeRecord& volume : record.volumes) {
        follow(volume.directory);
        volume.exposed.clear();  // on the other machine
        for (Piece& piece : volume.pieces) {
            follow(piece.at);
            follow(piece.of);
            follow(piece.copy);
            // Copies of whole devices have it at the end of their names.
            if (piece.copy.ends_with(" " + from))
                piece.copy.replace(piece.copy.size() - from.size(), from.size(), to);
            if (!isBelow(piece.at, volume.directory)) return false;
        }
    }
    return true;
}

}  // namespace

DWORD noteOnDisk(const std::string& disk, const SetRecord& record) {
    const std::string directory = storeOn(disk);
    Descriptor owner;  // not kept: the disk can be unmounted while the set's process works
    SetRecord own = record;
    const RecordStore store(directory);
    DWORD error = RecordStore(directory).add(own, owner);
    if (!error) error = replaceFile(store.folder(record.id) + std::string(placeName), disk, 0600);
    if (error) return error;
    // Others may not find their files here that were readable where they stood.
    const Descriptor folder = openOwnFolder(directory);
    return folder.open() && fchmod(folder.number(), 0700) == 0 ? 0 : errorFromErrno(errno);
}

DWORD forgetOnDisk(const std::string& disk, std::string_view id) {
    const std::string directory = storeOn(disk);
    std::error_code error;
    std::filesystem::remove_all(RecordStore(directory).folder(id), error);
    if (error) return errorFromErrno(error.value());
    rmdir(directory.c_str());  // others may have sets there
    return 0;
}

std::vector<SetRecord> notedOn(const MountedFileSystem& mount, std::string_view maker) {
    if (mount.readOnly) return {};  // what is shown of a copy has the records of its time
    const RecordStore store(storeOn(mount.directory));
    std::vector<SetRecord> found = store.all();
    std::erase_if(found, [&](SetRecord& record) {
        const bool isIts =
            std::ranges::any_of(record.pieces(), [&](const Piece& piece) { return piece.maker == maker; });
        std::string then;
        return !record.keep || !isIts ||
               readWholeFile(store.folder(record.id) + std::string(placeName), then) != 0 ||
               !move(record, then, mount.directory);
    });
    return found;
}

}  // namespace zar
