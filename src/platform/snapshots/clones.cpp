#include "platform/snapshots/clones.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <optional>
#include <set>

#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/files/names_in.h"
#include "platform/files/tree_copy.h"
#include "platform/names/guarded_open.h"
#include "platform/processes/process.h"
#include "platform/snapshots/commands.h"
#include "platform/snapshots/frozen_tree.h"
#include "platform/snapshots/set_record.h"
#include "platform/snapshots/snapshot_view.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// Tried with files that have no name.
bool canShare(const std::string& directory) {
    const auto newFile = [&] {
        return Descriptor(
            ::open(directory.empty() ? "/" : directory.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600));
    };
    const Descriptor from = newFile(), to = newFile();
    constexpr std::array<BYTE, 4096> block{1};
    DWORD written = 0;
    return from.open() && to.open() && from.write(block, written) &&
           ioctl(to.number(), FICLONE, from.number()) == 0;
}

// Devices get other names when a machine starts, or a disk comes back. What cron starts looks for no program
// in "sbin".
std::string nameOf(const MountedFileSystem& mount) {
    const char* const path = std::getenv("PATH");
    const std::string all = "PATH=" + std::string(path ? path : "/usr/bin:/bin") + ":/usr/sbin:/sbin";
    const std::optional<ProgramResult> asked =
        run({.arguments = {u"env", toUtf16(all), u"blkid", u"-p", u"-o", u"value", u"-s", u"UUID",
                           toUtf16(mount.source)},
             .output = Program::Output::separate});
    const std::string id =
        asked && asked->status == 0 ? asked->output.substr(0, asked->output.find('\n')) : "";
    return id.empty() ? mount.source : "UUID=" + id;
}

// "/srv/.zar-snapshots/ID": the pieces of a set on one file system.
std::string folderOf(const SnapshotPiece& piece) {
    return piece.copy.substr(0, piece.copy.rfind('/'));
}

// The same for this process and those that it starts, whatever somebody puts in the folder's place.
std::string heldCopyOf(const SnapshotPiece& piece, const Descriptor& folder) {
    return pathForPrograms(folder) + piece.copy.substr(piece.copy.rfind('/'));
}

// Where the file system is mounted: "/srv".
std::string mountOf(const SnapshotPiece& piece) {
    return piece.copy.substr(0, piece.copy.rfind(snapshotStore));
}

// Nothing is mounted where the clones lie, or another disk.
bool isAway(const SnapshotPiece& piece) {
    struct stat facts;
    if (stat(piece.copy.c_str(), &facts) == 0) return false;
    const std::vector<MountedFileSystem> mounts = mountsOf(mountOf(piece));
    return mounts.empty() ||
           (mounts.front().source != piece.device && nameOf(mounts.front()) != piece.device);
}

}  // namespace

std::vector<SnapshotPiece> CloneMaker::plan(const MountedFileSystem& mount, const Wanted& wanted) {
    if (!wanted.whole || mount.readOnly || !canShare(mount.directory)) return {};
    // The live file system holds the places of the clones.
    const std::string device = nameOf(mount);
    std::vector<SnapshotPiece> pieces = {{"", device, "", "", "", mount.directory}};
    const std::string folder = mount.directory + std::string(snapshotStore) + "/" + wanted.id + "/";
    const auto add = [&](const std::string& live) {
        const std::string number = std::to_string(wanted.number + pieces.size());
        pieces.push_back({std::string(name()), device, live, folder + number, "", live});
    };
    for (const std::string& one : wanted.folders)
        if (isBelow(one, mount.directory)) add(one);
    if (pieces.size() == 1) add(mount.directory);  // the folder is above it, or everything is wanted
    return pieces;
}

bool CloneMaker::mayBeCopy(std::string_view copy) const {
    const std::size_t folder = copy.rfind(snapshotStore);
    return copy.starts_with('/') && folder != copy.npos && SnapshotMaker::mayBeCopy(copy.substr(folder + 1));
}

DWORD CloneMaker::begin(const SetRecord& record) {
    std::set<std::string> disks;
    for (const SnapshotPiece& piece : record.pieces())
        if (piece.maker == name()) disks.insert(mountOf(piece));
    for (const std::string& disk : disks)
        if (const DWORD error = noteOnDisk(disk, record)) return error;
    return 0;
}

DWORD CloneMaker::take(const SnapshotPiece& piece) {
    const Descriptor folder = openOwnFolder(folderOf(piece));
    const Descriptor of =
        openGuarded(AT_FDCWD, piece.of.empty() ? "/" : piece.of, O_PATH | O_NOFOLLOW, RESOLVE_NO_SYMLINKS);
    if (!folder.open() || !of.open()) return errorFromErrno(errno);
    // In a whole file system lie the clones, too.
    TreeCopy copy(folder, TreeCopy::Mounts::stayEmpty);
    const std::string name = piece.copy.substr(piece.copy.rfind('/') + 1);
    return errorFromErrno(copy.add(of, name, snapshotStore.substr(1)));
}

DWORD CloneMaker::place(const SnapshotPiece& piece, const std::string& at) {
    // Another machine may have named it, and who lives here put a link there since.
    const Descriptor clone = openWithoutLinks(piece.copy + piece.part);
    return clone.open() ? mountLive(clone.path(), at) : errorFromErrno(errno);
}

DWORD CloneMaker::remove(const SnapshotPiece& piece) {
    // The disk may come back, and the clones with it.
    if (isAway(piece)) return ERROR_NOT_READY;
    std::error_code error;
    const std::string folder = folderOf(piece);
    const Descriptor held = openOwnFolder(folder);
    if (!held.open()) return errno == ENOENT ? 0 : errorFromErrno(errno);
    std::filesystem::remove_all(heldCopyOf(piece, held), error);
    if (error) return errorFromErrno(error.value());
    const auto isClone = [](const std::string& one) {
        return one.find_first_not_of("0123456789") == one.npos;
    };
    return std::ranges::any_of(namesIn(folder, error), isClone)
               ? 0
               : forgetOnDisk(mountOf(piece), folder.substr(folder.rfind('/') + 1));
}

std::vector<SetRecord> CloneMaker::storedOn(const MountedFileSystem& mount) {
    return notedOn(mount, name());
}

CopyState CloneMaker::stateOf(const SnapshotPiece& piece) {
    struct stat facts;
    const bool isGone = !isAway(piece) && stat(piece.copy.c_str(), &facts) != 0 && errno == ENOENT;
    return isGone ? CopyState::gone : CopyState::whole;
}

}  // namespace zar
