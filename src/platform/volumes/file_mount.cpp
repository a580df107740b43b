/*
 * Mounts volumes that lie in files, shows them in folders and ends such mounts. VolumeFile puts a
 * loop device over the file and makes a FileMount from it: a mount held by a descriptor, with no
 * path until `attach` moves it to a folder. WritableMount uses both to mount a volume for writing
 * in a closed folder of its own, where it can put chosen parts in place of the whole; its `end`
 * undoes that. Names inside a volume are resolved with limits, since its links may lead anywhere.
 * Many errors are read from errno, so nothing may come between a failed call and its translation.
 */
#include "platform/volumes/file_mount.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <utility>

#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/names/fences.h"
#include "platform/names/guarded_open.h"
#include "platform/names/path_map.h"
#include "platform/processes/process.h"
#include "platform/snapshots/frozen_tree.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"
#include "platform/volumes/disks/block_device.h"
#include "platform/volumes/disks/raw_volume.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

DWORD failed() {
    return errno == EPERM ? ERROR_PRIVILEGE_NOT_HELD : errorFromErrno(errno);
}

// ENODEV is the kernel's answer for a type of file system that it doesn't know.
DWORD whyNotMade() {
    return errno == ENODEV ? DWORD(ERROR_NOT_SUPPORTED) : failed();
}

DWORD makeFolder(const std::string& folder) {
    return mkdir(folder.c_str(), 0755) == 0 ? 0 : failed();
}

// For a mount that nobody else enters, whomever its own top lets in: it lies in a closed folder. Empty, with
// errno set, when there can be none.
std::string makeOwnFolder() {
    std::error_code missing;
    std::string closed = (std::filesystem::temp_directory_path(missing) / "zar-files.XXXXXX").string();
    if (missing) errno = ENOENT;
    if (missing || !mkdtemp(closed.data())) return {};
    const std::string folder = closed + "/volume";
    if (makeFolder(folder) == 0) return folder;
    // rmdir may set errno itself, and the caller wants to know why the inner folder could not be
    // made.
    const int reason = errno;
    (void)rmdir(closed.c_str());
    errno = reason;
    return {};
}

void removeOwnFolder(const std::string& folder) {
    // The inner folder goes first, "/tmp/zar-files.Ab12Cd/volume" before "/tmp/zar-files.Ab12Cd".
    // rmdir refuses a folder that still holds something or has a mount on it, so no content is
    // lost here.
    for (const std::string& each : {folder, folder.substr(0, folder.rfind('/'))}) (void)rmdir(each.c_str());
}

// "/dev/loop3" -> the file behind it.
std::string fileBehind(const std::string& device) {
    constexpr std::string_view loops = "/dev/loop";
    // Without "/dev/" the name is that of the entry in /sys/block: "loop3". Other sources come
    // back as they are.
    return device.starts_with(loops) ? fileOfLoop("/sys/block/" + device.substr(5)) : device;
}

}  // namespace

DWORD VolumeFile::open(const std::string& file) {
    const bool isHeld = file.starts_with("/proc/self/fd/");  // by whoever names it
    const Descriptor content(isHeld ? ::open(file.c_str(), O_RDWR | O_CLOEXEC)
                                    : LinuxPath(file, Folder::Links::trusted).open(O_RDWR));
    if (!content.open()) return whyNotReached();
    file_ = file;
    // `content` may close on return, as the loop device holds the file itself. The device in turn
    // stays for as long as `loop_` is open or something from it is mounted.
    loop_ = attachLoop(content.number(), file, LoopUse::readWrite, device_);
    return loop_.open() ? 0 : failed();
}

DWORD VolumeFile::mount(const How& how, FileMount& mounted) const {
    NewMount wanted{.type = how.type, .source = device_, .readOnly = how.readOnly, .isQuiet = how.readOnly};
    if (!how.subvolume.empty()) wanted.options.emplace_back("subvol", how.subvolume);
    if (!how.subvolumeId.empty()) wanted.options.emplace_back("subvolid", how.subvolumeId);
    // These file systems store neither owners nor modes, so the mount gives one to all files. With
    // a group, umask 027 leaves 0750 of 0777; without one, 077 leaves 0700 for the user alone.
    if (how.type == "vfat" || how.type == "exfat")
        wanted.options = {{"uid", std::to_string(how.reader.user)},
                          {"gid", std::to_string(how.reader.group)},
                          {"umask", how.reader.group ? "027" : "077"}};
    mounted.file_ = file_;
    mounted.mount_ = newMount(wanted);
    return mounted.mount_.open() ? 0 : whyNotMade();
}

bool FileMount::read(const std::string& path, std::string& content) const {
    constexpr std::size_t largest = 1 << 20;
    // Links and ".." are resolved as if the volume's top were "/", so they can't lead to files of
    // the machine. O_NONBLOCK keeps a pipe in the volume from holding up the open.
    const Descriptor file = openGuarded(mount_.number(), path, O_RDONLY | O_NONBLOCK, RESOLVE_IN_ROOT);
    content.clear();
    std::array<BYTE, 4096> room;
    DWORD count = 0;
    // The size is checked before each read, so a longer file is cut at about 1 MiB and not
    // refused. The result only tells whether the file could be opened.
    while (file.open() && file.read(room, count) && count != 0 && content.size() < largest)
        content.append(room.begin(), room.begin() + count);
    return file.open();
}

std::vector<std::string> FileMount::folders() const {
    std::vector<std::string> found;
    Descriptor top = openGuarded(mount_.number(), ".", O_RDONLY | O_DIRECTORY, RESOLVE_IN_ROOT);
    if (!top.open()) return found;
    // The list takes over the descriptor and closes it.
    const std::unique_ptr<DIR, int (*)(DIR*)> list(fdopendir(top.release()), closedir);
    while (const dirent* const entry = list ? readdir(list.get()) : nullptr)
        if (entry->d_type == DT_DIR && entry->d_name != std::string_view(".") &&
            entry->d_name != std::string_view(".."))
            found.push_back(entry->d_name);
    std::ranges::sort(found);
    return found;
}

constexpr ino_t topOfEach = 256;  // subvolume

// The inode number tells a subvolume only on btrfs; elsewhere a plain folder may have the same
// one.
std::vector<std::string> FileMount::subvolumes() const {
    std::vector<std::string> found = folders();
    std::erase_if(found, [&](const std::string& name) {
        struct stat about;
        return fstatat(mount_.number(), name.c_str(), &about, AT_SYMLINK_NOFOLLOW) != 0 ||
               about.st_ino != topOfEach;
    });
    return found;
}

// Goes through plain folders level by level, and doesn't enter the subvolumes it finds. Anything
// that is not a folder ends the search with false, as do more than `most` folders and subvolumes
// together, and a volume without subvolumes. `found` is of use only when the answer is true.
bool FileMount::holdsOnlySubvolumes(std::vector<std::string>& found) const {
    constexpr std::size_t most = 1000;
    std::vector<std::string> folders = {"./"};
    found.clear();
    // Counted by index, because the list grows within the loop and may move in memory.
    for (std::size_t i = 0; i < folders.size(); ++i) {
        Descriptor folder = openGuarded(mount_.number(), folders[i], O_RDONLY | O_DIRECTORY,
                                        RESOLVE_BENEATH | RESOLVE_NO_SYMLINKS);
        if (!folder.open()) return false;
        const std::unique_ptr<DIR, int (*)(DIR*)> list(fdopendir(folder.release()), closedir);
        while (const dirent* const entry = list ? readdir(list.get()) : nullptr) {
            const std::string name = entry->d_name;
            struct stat about;
            if (name == "." || name == "..") continue;
            if (fstatat(dirfd(list.get()), entry->d_name, &about, AT_SYMLINK_NOFOLLOW) != 0 ||
                !S_ISDIR(about.st_mode) || folders.size() + found.size() == most)
                return false;
            // Without the "./" at its start, "./data/home" is the subvolume "data/home".
            if (about.st_ino == topOfEach)
                found.push_back((folders[i] + name).substr(2));
            else
                folders.push_back(folders[i] + name + '/');
        }
    }
    return !found.empty();
}

bool FileMount::isSame(const FileMount& other) const {
    struct stat own, its;
    // Both numbers are needed: the tops of btrfs subvolumes share one inode number and differ by
    // device.
    return fstat(mount_.number(), &own) == 0 && fstat(other.mount_.number(), &its) == 0 &&
           own.st_dev == its.st_dev && own.st_ino == its.st_ino;
}

bool FileMount::hasFolder(const std::string& path) const {
    // A path that starts with a slash would be refused by RESOLVE_BENEATH, so "/a/b" is looked up
    // as "a/b". For slashes alone the search gives npos, which `min` brings down to a length that
    // substr accepts.
    return openGuarded(mount_.number(), path.substr(std::min(path.find_first_not_of('/'), path.size())),
                       O_PATH | O_DIRECTORY, RESOLVE_BENEATH | RESOLVE_NO_SYMLINKS)
        .open();
}

// With O_PATH and O_NOFOLLOW a link is opened itself, so one that leads nowhere counts as well.
bool FileMount::has(const std::string& name) const {
    return openGuarded(mount_.number(), name, O_PATH | O_NOFOLLOW, RESOLVE_BENEATH).open();
}

// The file system, and this view of it.
DWORD FileMount::letWrite(bool writable) const {
    const Descriptor context(fspick(mount_.number(), "", FSPICK_CLOEXEC | FSPICK_EMPTY_PATH));
    mount_attr change = {};
    (writable ? change.attr_clr : change.attr_set) = MOUNT_ATTR_RDONLY;
    // Writing needs the leave of both. To open, the file system goes first and the view follows
    // once it can take writes; to close, the view goes first, so that no new writer comes through
    // it while the file system changes. The flag set on `context` has no effect before the
    // reconfigure command.
    const bool good =
        context.open() &&
        fsconfig(context.number(), FSCONFIG_SET_FLAG, writable ? "rw" : "ro", nullptr, 0) == 0 &&
        (writable || mount_setattr(mount_.number(), "", AT_EMPTY_PATH, &change, sizeof change) == 0) &&
        fsconfig(context.number(), FSCONFIG_CMD_RECONFIGURE, nullptr, nullptr, 0) == 0 &&
        (!writable || mount_setattr(mount_.number(), "", AT_EMPTY_PATH, &change, sizeof change) == 0);
    return good ? 0 : failed();
}

DWORD FileMount::changeTop(const std::vector<std::string>& names, const FolderReader& reader) const {
    const Descriptor top(openat(mount_.number(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    struct stat facts;
    if (!top.open() || fstat(top.number(), &facts) != 0) return failed();
    // A name that the top already has fails here too, and `coverTop` then turns to the layer,
    // where both can exist.
    for (const std::string& name : names)
        if (mkdirat(top.number(), name.c_str(), 0755) != 0) return failed();
    // Taken before the new folders changed them, and put back last, so the top keeps its times.
    const timespec times[] = {facts.st_atim, facts.st_mtim};
    const bool good = fchown(top.number(), reader.user, reader.group) == 0 &&
                      fchmod(top.number(), reader.group ? 0750 : 0700) == 0 &&
                      futimens(top.number(), times) == 0;
    return good ? 0 : failed();
}

// What is written stands beside the volume, so its own top can change for a moment. One that is full or can't
// be written to gets a layer above it; in that, the layers that containers have in the machine are not whole.
DWORD FileMount::coverTop(const std::vector<std::string>& names, const std::string& spot,
                          const FolderReader& reader) {
    DWORD error = letWrite(true);
    if (!error) error = changeTop(names, reader);
    // Also after a failure, so that the volume isn't left open for writing. If closing fails, the
    // layer is used even though the names were made.
    const DWORD closed = letWrite(false);
    return error || closed ? coverByLayer(names, spot, reader) : 0;
}

DWORD FileMount::coverByLayer(const std::vector<std::string>& names, const std::string& spot,
                              const FolderReader& reader) {
    Descriptor joined;
    FrozenTree tree;
    const DWORD error = tree.make(spot, [&]() -> DWORD {
        // Both lie on a small file system of their own at `spot`: the volume is attached to one,
        // and the other gets the new names and the reader's rights.
        const std::string volume = spot + "/volume", top = spot + "/top";
        if (const DWORD failure = mountNewFolder("tmpfs", spot, {})) return failure;
        if (const DWORD failure = makeFolder(volume)) return failure;
        if (const DWORD failure = makeFolder(top)) return failure;
        if (const DWORD failure = mountNewFolder("tmpfs", top, reader)) return failure;
        for (const std::string& name : names)
            if (const DWORD failure = makeFolder(top + '/' + name)) return failure;
        if (const DWORD failure = attach(volume)) return failure;
        // The first folder in lowerdir is the uppermost, so its names and the rights of its top
        // are what is seen. Without an upperdir the result can't be written to.
        joined = newMount({"overlay", file_, {{"lowerdir", top + ':' + volume}}});
        return joined.open() ? 0 : whyNotMade();
    });
    // Only a finished layer takes the place of the mount.
    if (!error) mount_ = std::move(joined);
    return error;
}

// An `inside` that is empty or only slashes means `place` itself. When the result is closed, errno
// tells why, and `attachTo` reads it, so the two belong directly together.
static Descriptor folderWithin(const std::string& place, const std::string& inside) {
    Descriptor spot = LinuxPath(place, Folder::Links::refuse).openFolder();
    const std::size_t name = inside.find_first_not_of('/');
    if (!spot.open() || name == inside.npos) return spot;
    return openGuarded(spot.number(), inside.substr(name), O_PATH | O_DIRECTORY,
                       RESOLVE_BENEATH | RESOLVE_NO_SYMLINKS);
}

static DWORD attachTo(const Descriptor& spot, const Descriptor& mount) {
    if (!spot.open())
        return errno == ELOOP || errno == ENOENT ? DWORD(ERROR_PATH_NOT_FOUND) : whyNotReached();
    // Both ends are given by descriptor, so no name is looked up again that could have changed its
    // meaning since it was opened.
    constexpr unsigned both = MOVE_MOUNT_F_EMPTY_PATH | MOVE_MOUNT_T_EMPTY_PATH;
    return move_mount(mount.number(), "", spot.number(), "", both) == 0 ? 0 : failed();
}

DWORD FileMount::attach(const std::string& place, const std::string& inside) const {
    return attachTo(folderWithin(place, inside), mount_);
}

static bool isSeenIn(const std::vector<SeenPart>& parts, const MountedFileSystem& mount) {
    return std::ranges::any_of(parts, [&](const SeenPart& part) {
        return isBelow(mount.root, part.name == "/" ? std::string_view() : part.name);
    });
}

// A mount of "/@home" at "/mnt/home", seen from "/mnt", becomes the part {"/@home", "/home"}.
// Mounts of other devices don't count, nor do those whose root lies in a part already listed. The
// answer is empty if the whole volume is seen as one piece, and also if there is no mount.
std::vector<SeenPart> partsSeenIn(const std::string& folder) {
    const std::string top = folder == "/" ? "" : folder;
    std::vector<SeenPart> parts;
    const std::vector<MountedFileSystem> mounts = mountsOf(top);
    for (const MountedFileSystem& mount : mounts)
        if (mount.device == mounts.front().device && isBelow(mount.directory, top) && !isSeenIn(parts, mount))
            parts.push_back({mount.root.empty() ? "/" : mount.root, mount.directory.substr(top.size())});
    const bool isWhole = parts.size() == 1 && parts.front().name == "/";
    return isWhole ? std::vector<SeenPart>() : parts;
}

bool isMoreSeenThanIn(const std::string& folder) {
    const std::vector<SeenPart> parts = partsSeenIn(folder);
    // Either the whole volume is seen, and there can't be more, or there is no mount, and `front`
    // below would have nothing to give.
    if (parts.empty()) return false;
    const std::string device = mountsOf(folder).front().device;
    return std::ranges::any_of(mountsOf(""), [&](const MountedFileSystem& mount) {
        return mount.device == device && !isSeenIn(parts, mount);
    });
}

std::string textOf(const std::vector<SeenPart>& parts) {
    std::string text;
    for (const SeenPart& part : parts) (text += part.name + '\0') += part.place + '\0';
    return text;
}

std::vector<SeenPart> partsIn(std::string_view text) {
    std::vector<SeenPart> parts;
    while (true) {
        const std::string_view name = takePart(text, '\0'), place = takePart(text, '\0');
        // A place may be empty, but `partsSeenIn` writes "/" for the whole volume and so gives no
        // empty name; that is why an empty one can mark the end.
        if (name.empty()) return parts;
        parts.push_back({std::string(name), std::string(place)});
    }
}

DWORD WritableMount::open(const std::string& file, const std::vector<SeenPart>& parts) {
    std::string type;
    {
        RawVolume content;
        if (const DWORD error = content.open(file, RawVolume::Access::read)) return error;
        type = content.fileSystem();
    }
    if (const DWORD error = volume_.open(file)) return error;
    folder_ = makeOwnFolder();
    if (folder_.empty()) return failed();
    VolumeFile::How how{.type = type, .readOnly = false};
    if (!parts.empty() && type == "btrfs") how.subvolumeId = "5";  // its top, whatever is mounted by default
    {
        FileMount mount;
        if (const DWORD error = volume_.mount(how, mount)) return error;
        if (const DWORD error = mount.attach(folder_)) return error;
    }
    // Noted only once it is attached, so `end` deals with mounts that were really made. The mount
    // stays when `mount` closes its descriptor, since it now has a place.
    mounted_.push_back(folder_);
    return parts.empty() ? 0 : mountParts(parts);
}

// Each is taken from the whole volume, which makes room for them.
DWORD WritableMount::mountParts(const std::vector<SeenPart>& parts) {
    // All parts are cloned while the whole volume is still there to find them in. The clones are
    // mounts without a place, which keep the file system alive when the whole is unmounted.
    std::vector<Descriptor> taken;
    for (const SeenPart& part : parts) {
        constexpr unsigned how = OPEN_TREE_CLONE | OPEN_TREE_CLOEXEC | AT_EMPTY_PATH;
        const Descriptor folder = folderWithin(folder_, part.name);
        if (!folder.open()) return whyNotReached();
        taken.emplace_back(open_tree(folder.number(), "", how));
        if (!taken.back().open()) return failed();
    }
    if (const DWORD error = endMount(folder_)) return error;
    // Not before the unmount has succeeded: otherwise `end` would no longer know of the mount.
    mounted_.clear();
    // The order counts: a part for "/home" needs a folder to lie on, which may exist only in the
    // part mounted before it.
    for (std::size_t i = 0; i < parts.size(); ++i) {
        if (const DWORD error = attachTo(folderWithin(folder_, parts[i].place), taken[i])) return error;
        mounted_.push_back(folder_ + parts[i].place);
    }
    return 0;
}

DWORD WritableMount::end() {
    DWORD first = 0;
    // Backwards, as a later mount may lie in an earlier one. One that is busy is detached to go
    // later, but its error is still reported, and the first one is the answer. A second call finds
    // nothing left and gives 0.
    for (; !mounted_.empty(); mounted_.pop_back()) {
        const DWORD error = endMount(mounted_.back());
        if (error) (void)endMountLater(mounted_.back());
        if (!first) first = error;
    }
    if (!folder_.empty()) removeOwnFolder(folder_);
    folder_.clear();
    return first;
}

bool maySystemMount() {
    return geteuid() == 0;
}

DWORD mountNewFolder(const std::string& name, const std::string& place, const FolderReader& reader) {
    const Descriptor mount = newMount({"tmpfs",
                                       name,
                                       {{"mode", reader.group ? "0750" : "0700"},
                                        {"uid", std::to_string(reader.user)},
                                        {"gid", std::to_string(reader.group)}},
                                       false});
    return mount.open() ? attachTo(folderWithin(place, {}), mount) : failed();
}

DWORD mountByProgram(const std::string& place, const std::function<bool(const std::string&)>& mount) {
    const std::string folder = makeOwnFolder();
    if (folder.empty()) return failed();
    // Remains the answer when `mount` returns false.
    DWORD error = ERROR_GEN_FAILURE;
    Descriptor made;
    if (mount(folder)) {
        // The program needs a folder by name, so it gets a closed one; the clone then carries its
        // mount to `place`, and the first mount can go. The error is read before the unmount can
        // change errno.
        made = Descriptor(open_tree(AT_FDCWD, folder.c_str(), OPEN_TREE_CLONE | OPEN_TREE_CLOEXEC));
        error = made.open() ? 0 : failed();
        (void)endMountLater(folder);
    }
    removeOwnFolder(folder);  // first: `place` may be a folder that holds it
    return error ? error : attachTo(folderWithin(place, {}), made);
}

// Resolves the folder of `path` as if `top` were "/", but leaves the last name alone, so it may be
// a link or not exist. "/etc/hosts" below "/srv/copy" gives "/srv/copy/etc/hosts", if no links are
// on the way.
DWORD findBelow(const std::string& top, const std::string& path, std::string& found) {
    const std::filesystem::path typed(path);
    const Descriptor first(open(top.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (!first.open()) return errorFromErrno(errno);
    const std::string above = typed.parent_path().relative_path().string();
    const Descriptor folder =
        openGuarded(first.number(), above.empty() ? "." : above, O_PATH | O_DIRECTORY, RESOLVE_IN_ROOT);
    if (!folder.open()) return errno == ELOOP ? ERROR_PATH_NOT_FOUND : errorFromErrno(errno);
    std::error_code error;
    const std::filesystem::path real = std::filesystem::read_symlink(folder.path(), error);
    if (error) return errorFromErrno(error.value());
    found = (real / typed.filename()).string();
    return 0;
}

std::vector<std::string> placesOfFilesIn(const std::string& folder) {
    std::vector<std::string> places;
    if (folder.empty()) return places;  // every device would be below it
    for (const MountedFileSystem& mount : mountsOf(""))
        if (const std::string file = fileBehind(mount.source);
            file.size() > folder.size() && isBelow(file, folder))
            places.push_back(mount.directory);
    // Later mounts first, as they may lie on earlier ones and have to be ended before them.
    std::ranges::reverse(places);
    return places;
}

// Whose folder it is in may have put a link to another mount in its place.
static bool unmountAt(const std::string& path, int flags) {
    const LinuxPath place(path, Folder::Links::refuse);
    return !place.error() && umount2(place.c_str(), flags | UMOUNT_NOFOLLOW) == 0;
}

DWORD endMount(const std::string& place) {
    if (unmountAt(place, 0)) return 0;
    if (errno == EBUSY) return ERROR_BUSY;
    // Without the privilege to unmount, fusermount3 can still end a FUSE mount of the user's own.
    // If that fails, the mount table decides between a mount that is in use and a place where
    // nothing is mounted.
    if (errno != EPERM) return failed();
    const auto ended =
        run({.arguments = {u"fusermount3", u"-u", toUtf16(place)}, .output = Program::Output::capture});
    if (ended && ended->status == 0) return 0;
    const bool isMounted = std::ranges::any_of(
        mountsOf(""), [&](const MountedFileSystem& mount) { return mount.directory == place; });
    return isMounted ? ERROR_BUSY : ERROR_INVALID_PARAMETER;
}

// The mount leaves its place at once and ends when its last user is done; -z asks fusermount3 for
// the same.
DWORD endMountLater(const std::string& place) {
    if (unmountAt(place, MNT_DETACH)) return 0;
    if (errno != EPERM) return failed();
    const auto ended = run(
        {.arguments = {u"fusermount3", u"-u", u"-z", toUtf16(place)}, .output = Program::Output::capture});
    return ended && ended->status == 0 ? 0 : DWORD(ERROR_ACCESS_DENIED);
}

}  // namespace zar
