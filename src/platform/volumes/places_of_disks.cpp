#include "platform/volumes/places_of_disks.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cctype>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <iterator>
#include <map>
#include <mutex>
#include <optional>
#include <sstream>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/machine.h"
#include "platform/volumes/disks/block_device.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/mounts.h"
#include "platform/volumes/volume_identity.h"

namespace zar {

namespace {

MountedFileSystem mountHolding(const std::string& path) {
    MountedFileSystem holder;
    for (MountedFileSystem& mount : mountsOf(""))  // the deepest is the last one
        if (isBelow(path, mount.directory)) holder = std::move(mount);
    return holder;
}

// Where a disk belongs that /etc/fstab names: the deepest one on the way to a path.
struct PlaceInTable {
    std::string source, directory, options;
};
PlaceInTable placeInTable(const std::string& path) {
    std::string table;
    PlaceInTable place;
    if (readWholeFile("/etc/fstab", table) != 0) return {};
    std::istringstream lines(table);
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        std::string source, typed, type, options;
        if (!(words >> source >> typed >> type) || source.starts_with('#')) continue;
        if (type == "tmpfs" || type == "ramfs") continue;  // no disk
        std::string directory = wordOfMounts(typed);
        while (directory.ends_with('/')) directory.pop_back();
        words >> options;
        if (directory.size() > place.directory.size() && isBelow(path, directory))
            place = {wordOfMounts(source), std::move(directory), ',' + options + ','};
    }
    return place;
}

// "LABEL=My disk" -> the name by which the system lists such a disk.
std::string deviceCalled(const std::string& source) {
    constexpr std::pair<std::string_view, std::string_view> lists[] = {{"UUID=", "by-uuid/"},
                                                                       {"LABEL=", "by-label/"},
                                                                       {"PARTUUID=", "by-partuuid/"},
                                                                       {"PARTLABEL=", "by-partlabel/"},
                                                                       {"ID=", "by-id/"}};
    for (const auto& [start, list] : lists) {
        if (!source.starts_with(start)) continue;
        std::string device = "/dev/disk/" + std::string(list);
        constexpr std::string_view plain = "#+-.:=@_";
        for (const char c : std::string_view(source).substr(start.size())) {
            char escaped[8];
            const bool isPlain =
                isalnum(static_cast<unsigned char>(c)) || c < 0 || plain.find(c) != plain.npos;
            std::snprintf(escaped, sizeof escaped, isPlain ? "%c" : "\\x%02x", c);
            if (c != '"') device += escaped;
        }
        return device;
    }
    return source;
}

// btrfs may lie on both, and is mounted by either name.
bool haveOneFileSystem(const struct stat& one, const struct stat& other) {
    std::error_code failed;
    const auto nameOf = [&](const struct stat& device) {
        return std::filesystem::canonical(entryOfDevice(device.st_rdev), failed).filename();
    };
    const std::filesystem::path first = nameOf(one), second = nameOf(other);
    std::filesystem::directory_iterator all("/sys/fs/btrfs", failed);
    return std::any_of(begin(all), end(all), [&](const auto& entry) {
        const std::filesystem::path devices = entry.path() / "devices";
        return std::filesystem::exists(devices / first, failed) &&
               std::filesystem::exists(devices / second, failed);
    });
}

// Whether a disk can be plugged in, or is a file that somebody may have brought; also below an encrypted one.
bool comesAndGoes(const std::filesystem::path& device) {
    std::error_code failed;
    const std::filesystem::path entry = std::filesystem::canonical(device, failed);
    const std::string path = entry.native();
    std::string removable;
    const bool isPart = std::filesystem::exists(entry / "partition", failed);
    if (path.find("/usb") != path.npos || path.find("/block/loop") != path.npos) return true;
    if (readWholeFile((isPart ? entry.parent_path() : entry) / "removable", removable) == 0 &&
        removable.starts_with('1'))
        return true;
    std::filesystem::directory_iterator below(entry / "slaves", failed);
    return std::any_of(begin(below), end(below), [](const auto& one) { return comesAndGoes(one.path()); });
}

// "nas:/backup/" and "nas:/backup" are one; those of programs have many forms.
bool isSameShare(std::string_view type, std::string one, std::string other) {
    constexpr std::string_view shares[] = {"nfs", "nfs4", "cifs", "smb3", "ceph", "9p", "fuse.sshfs"};
    for (std::string* const name : {&one, &other}) {
        std::ranges::replace(*name, '\\', '/');
        name->erase(0, name->find('#') + 1);
        while (name->ends_with('/')) name->pop_back();
    }
    return one == other || std::ranges::find(shares, type) == std::end(shares);
}

// Whether a line of the table means what is mounted in its place, and not another disk that is away. Of one
// that can be plugged in only the drive's own number tells: all else is written on it.
bool means(const std::string& source, const MountedFileSystem& mount) {
    constexpr std::string_view devices = "/dev/";
    const std::string device = deviceCalled(source);
    struct stat meant {};
    struct stat mounted {};
    if (!mount.source.starts_with(devices))
        return !device.starts_with(devices) && isSameShare(mount.type, source, mount.source);
    if (stat(device.c_str(), &meant) != 0 || stat(mount.source.c_str(), &mounted) != 0) return false;
    if (S_ISBLK(meant.st_mode))
        return (meant.st_rdev == mounted.st_rdev || haveOneFileSystem(meant, mounted)) &&
               (device.find("/by-id/") != device.npos || !comesAndGoes(entryOfDevice(mounted.st_rdev)));
    // An image, or a folder that has another place as well.
    if (S_ISREG(meant.st_mode)) return fileOfLoop(entryOfDevice(mounted.st_rdev)) == device;
    return stat((mount.directory + '/').c_str(), &mounted) == 0 && meant.st_dev == mounted.st_dev &&
           meant.st_ino == mounted.st_ino;
}

// Where a machine has a disk without that table.
bool isOwnPlace(const MountedFileSystem& mount) {
    constexpr std::string_view own[] = {"", "/home", "/srv", "/var", "/var/tmp", "/tmp"};
    struct stat device {};
    if (keepsNoOwners(mount.type) || std::ranges::find(own, mount.directory) == std::end(own)) return false;
    return mount.directory.empty() || stat(mount.source.c_str(), &device) != 0 || !S_ISBLK(device.st_mode) ||
           !comesAndGoes(entryOfDevice(device.st_rdev));
}

// As it is reached by its path, also when that leads by way of an open folder.
std::string wholePathOf(const ObjectRef& object) {
    constexpr std::string_view open = "/proc/self/fd/";
    const std::string path = object.currentPath();
    if (!path.starts_with(open)) return path;
    const std::size_t end = std::min(path.find('/', open.size()), path.size());
    std::error_code failed;
    const std::string folder = std::filesystem::read_symlink(path.substr(0, end), failed);
    return (folder == "/" ? "" : folder) + path.substr(end);
}

std::uint64_t diskOf(const struct statx& facts) {
    return makedev(facts.stx_dev_major, facts.stx_dev_minor);
}

// A device number is given again as soon as its file system is gone.
using FileSystemId = std::pair<std::uint64_t, std::uint64_t>;
FileSystemId fileSystemOf(const struct statx& facts, const Descriptor& opened) {
    struct statfs kind {};
    std::uint64_t own = 0;
    if (fstatfs(opened.number(), &kind) == 0) std::memcpy(&own, &kind.f_fsid, sizeof own);
    return {diskOf(facts), own};
}

// What snapshots show.
struct ShownDisks {
    std::mutex mutex;
    std::map<FileSystemId, bool> arePassing;
    std::atomic<unsigned> changes{0};
};
ShownDisks shownDisks;

// By what is open: a path says nothing where it is too long, or since somebody has taken the disk away, who
// may do that while it is read.
bool isPassing(const Descriptor& opened) {
    struct statvfs facts {};
    struct statfs kind {};
    // A program that serves one may answer what it likes.
    const bool isTold = fstatvfs(opened.number(), &facts) == 0 && fstatfs(opened.number(), &kind) == 0;
    const bool isWithoutRights = !isTold || (facts.f_flag & ST_NOSUID) != 0;
    // Nearly all disks are known at once.
    constexpr decltype(kind.f_type) own[] = {EXT4_SUPER_MAGIC, XFS_SUPER_MAGIC, BTRFS_SUPER_MAGIC,
                                             TMPFS_MAGIC, OVERLAYFS_SUPER_MAGIC};
    if (!isWithoutRights && std::ranges::find(own, kind.f_type) != std::end(own)) return false;
    const std::optional<MountedFileSystem> mount = mountOf(opened.number());
    if (!mount) return isWithoutRights;
    const bool isWithoutOwners = keepsNoOwners(mount->type);
    const bool isDisk =
        mount->source.starts_with("/dev/") || mayNotAnswer(mount->directory) || isWithoutOwners;
    if (!(isWithoutRights || isWithoutOwners) || !isDisk || isOwnPlace(*mount)) return false;
    const auto& [source, place, options] = placeInTable(mount->directory);
    // Those let others mount what they like there, or a disk that is not there yet.
    constexpr std::string_view passing[] = {",user,", ",users,", ",owner,", ",group,", ",noauto,"};
    const bool isForAll = std::ranges::any_of(
        passing, [&](std::string_view option) { return options.find(option) != options.npos; });
    return place != mount->directory || isForAll || !means(source, *mount);
}

}  // namespace

Descriptor openNearest(const std::string& path) {
    std::error_code failed;
    std::filesystem::path there = std::filesystem::absolute(path, failed);
    const auto isMissing = [&] {  // and not only silent
        return std::filesystem::status(there, failed).type() == std::filesystem::file_type::not_found;
    };
    while (isMissing() && there.has_relative_path()) there = there.parent_path();
    return Descriptor(::open(there.c_str(), O_PATH | O_CLOEXEC));
}

HoldingDisk diskHolding(const std::string& path) {
    const Descriptor opened = openNearest(path);
    HoldingDisk place{.directory = mountHolding(path).directory};
    if (!opened.open()) return place;
    place.volume = volumeIdentity(opened.number());
    place.stays = fileSystemKind(opened.number()) != FileSystemKind::passing;
    return place;
}

std::string placeWithoutDisk(const std::string& path) {
    const std::string place = placeInTable(path).directory;
    if (place.empty()) return {};
    (void)access((place + "/.").c_str(), F_OK);  // some are mounted when somebody looks
    const MountedFileSystem holder = mountHolding(path);
    return holder.directory.size() < place.size() || holder.type == "autofs" ? place : std::string();
}

bool keepsNoOwners(std::string_view type) {  // "fuse": an image of NTFS
    constexpr std::string_view all[] = {"vfat",    "msdos", "exfat", "hfs",  "ntfs",  "ntfs3",
                                        "fuseblk", "fuse",  "cifs",  "smb3", "vboxsf"};
    return std::ranges::find(all, type) != std::end(all);
}

bool isOnPassingDisk(const Descriptor& folder) {
    struct statx its;
    if (!isPassing(folder)) return false;
    if (mountOf(folder.number()) || ObjectRef(folder.number(), true).status(its) != 0) return true;
    const std::lock_guard lock(shownDisks.mutex);  // a snapshot is mounted nowhere
    const auto shown = shownDisks.arePassing.find(fileSystemOf(its, folder));
    return shown == shownDisks.arePassing.end() || shown->second;
}

bool isForPassingDisk(const std::string& path) {
    const Descriptor nearest = openNearest(path);
    return nearest.open() && isOnPassingDisk(nearest);
}

void showsLive(const std::string& part, const std::string& live) {
    struct statx facts;
    const ObjectRef top(part.c_str());
    if (top.status(facts) != 0) return;
    const Descriptor shown = top.open(), folder = openNearest(live);
    const std::lock_guard lock(shownDisks.mutex);
    shownDisks.arePassing[fileSystemOf(facts, shown)] = isPassing(folder);
    ++shownDisks.changes;
}

// Threads ask this for many neighbours. Somebody may remove a subvolume of his meanwhile, and mount a stick
// that gets its device number: but not its mount's.
bool givesRights(const ObjectRef& object) {
    using Place = std::pair<std::uint64_t, std::uint64_t>;
    thread_local Place last;
    thread_local unsigned lastChange = 0;
    thread_local bool givesSome = true;
    struct statx facts;
    const auto isHere = [&](const ObjectRef& one) { return one.status(facts, ObjectRef::uniqueMount) == 0; };
    if (!isHere(object)) return false;
    if (last == Place(facts.stx_mnt_id, diskOf(facts)) && lastChange == shownDisks.changes) return givesSome;
    const Descriptor opened = object.open();
    if (!opened.open() || !isHere(ObjectRef(opened.number(), true))) return false;  // it was removed just now
    const std::uint64_t disk = diskOf(facts);
    last = Place(facts.stx_mnt_id, disk);
    const std::string path = wholePathOf(object);
    struct statx live;
    const bool isLive =
        ObjectRef(path.c_str()).status(live) == 0 && diskOf(live) == disk && live.stx_ino == facts.stx_ino;
    const std::lock_guard lock(shownDisks.mutex);
    lastChange = shownDisks.changes;
    const auto shown = shownDisks.arePassing.find(fileSystemOf(facts, opened));
    const bool isShown = !isLive && shown != shownDisks.arePassing.end();
    return givesSome = !(isShown ? shown->second : isPassing(opened));
}

void countAsOthers(struct statx& facts, const ObjectRef& object) {
    constexpr std::uint16_t special = S_ISUID | S_ISGID;
    constexpr std::uint32_t nobody = 65534;
    const bool isProgram = S_ISREG(facts.stx_mode) && (facts.stx_mode & special) != 0;
    const bool isRootsLink = S_ISLNK(facts.stx_mode) && facts.stx_uid == 0;
    if ((!isProgram && !isRootsLink) || givesRights(object)) return;
    if (isProgram) facts.stx_mode &= static_cast<std::uint16_t>(~special);
    if (isRootsLink) facts.stx_uid = facts.stx_gid = nobody;
}

}  // namespace zar
