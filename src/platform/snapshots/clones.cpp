#include "platform/snapshots/clones.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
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
#include "platform/files/new_folder.h"
#include "platform/files/object_ref.h"
#include "platform/names/guarded_open.h"
#include "platform/processes/process.h"
#include "platform/snapshots/commands.h"
#include "platform/snapshots/frozen_tree.h"
#include "platform/snapshots/set_record.h"
#include "platform/snapshots/snapshot_view.h"
#include "platform/text/parts.h"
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

// Somebody has exchanged what has the name, which may be there again a moment later.
bool tellsOfChange(std::string_view line) {
    constexpr std::string_view ends[] = {"as it was replaced while being copied",
                                         ": Too many levels of symbolic links", ": Not a directory"};
    return line.starts_with("cp: cannot overwrite ") || line.starts_with("cp: cannot create hard link ") ||
           std::ranges::any_of(ends, [&](std::string_view end) { return line.ends_with(end); });
}

// With all that is in it and belongs to it. What vanishes meanwhile is no failure.
DWORD clone(const std::string& from, const std::string& to) {
    constexpr int mostTries = 3;  // or one person could keep all others' files from being copied
    bool hasChanged = true;
    for (int tries = 0; hasChanged && tries < mostTries; ++tries) {
        const std::optional<ProgramResult> result =
            run({.arguments = {u"env", u"LC_ALL=C", u"cp", u"-a", u"-u", u"-T", u"--reflink=always",
                               u"--one-file-system", u"--", toUtf16(from), toUtf16(to)},
                 .output = Program::Output::capture});
        if (!result) return GetLastError();
        if (result->status > 1) return ERROR_GEN_FAILURE;
        hasChanged = false;
        std::string_view rest = result->status == 0 ? "" : std::string_view(result->output);
        while (!rest.empty()) {
            const std::string_view line = takePart(rest, '\n');
            if (line.ends_with(": No such file or directory")) continue;
            if (!tellsOfChange(line))
                return line.ends_with(": No space left on device") ? ERROR_DISK_FULL : ERROR_WRITE_FAULT;
            hasChanged = true;
        }
    }
    struct stat copied;
    return lstat(to.c_str(), &copied) == 0 ? 0 : errorFromErrno(errno);
}

// The file system as it is, but its links lead nowhere: programs go by names, and somebody may put a link in
// a folder's place meanwhile. Not open where the kernel can't do that yet.
Descriptor withoutLinks(const std::string& mount) {
    Descriptor top = copyOfTree(mount.empty() ? "/" : mount, AT_RECURSIVE);
    mount_attr attributes = {};
    attributes.attr_set = MOUNT_ATTR_NOSYMFOLLOW;
    if (mount_setattr(top.number(), "", AT_EMPTY_PATH | AT_RECURSIVE, &attributes, sizeof attributes) != 0)
        top.close();
    return top;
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
    std::error_code error;
    const std::string mount = mountOf(piece);
    const Descriptor still = withoutLinks(mount);
    const auto seen = [&](const std::string& path) {
        return still.open() ? pathForPrograms(still) + path.substr(mount.size()) : path;
    };
    const Descriptor folder = openOwnFolder(seen(folderOf(piece)));
    if (!folder.open()) return errorFromErrno(errno);
    const std::string copy = heldCopyOf(piece, folder), of = seen(piece.of);
    if (!isBelow(piece.copy, piece.of)) return clone(of, copy);

    // A whole file system, but for the clones in it.
    struct stat facts;
    if (stat((of + "/").c_str(), &facts) != 0) return errorFromErrno(errno);
    const Descriptor made = makeFolder(folder.number(), copy.c_str() + copy.rfind('/') + 1, 0700);
    const ObjectRef top(made.number(), false);
    if (!made.open() || top.setOwner(facts.st_uid, facts.st_gid) != 0 ||
        top.setMode(facts.st_mode & 07777) != 0)
        return errorFromErrno(errno);
    for (const std::string& name : namesIn(of + "/", error)) {
        if (name == snapshotStore.substr(1)) continue;
        if (const DWORD failed = clone(of + "/" + name, copy + "/" + name);
            failed && failed != ERROR_FILE_NOT_FOUND)
            return failed;
    }
    return error ? errorFromErrno(error.value()) : 0;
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
