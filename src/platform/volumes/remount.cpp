/*
 * Takes the mounts of one block device away while something changes it, and puts them back as they
 * were. whileUnmounted picks them from the mount table and gives each to an UnmountedFileSystem,
 * which writes a debt down before it unmounts and ends it once the file system is mounted again. A
 * debt that stays open is read by mountWhatWasLeft, so what textOf writes and what is read there
 * must agree. Apart from this, runsForNobodyElse may change mounts in place by adding nosuid.
 */
#include "platform/volumes/remount.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <utility>
#include <vector>

#include "platform/errors.h"
#include "platform/files/object_ref.h"
#include "platform/machine.h"
#include "platform/names/fences.h"
#include "platform/names/guarded_open.h"
#include "platform/names/others_around.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/commands.h"
#include "platform/snapshots/texts.h"
#include "platform/table.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"
#include "platform/volumes/file_mount.h"
#include "platform/volumes/mount_options.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/places_of_disks.h"

namespace zar {
namespace {

// Words without an entry in the list add nothing: "rw,nosuid,nodev" gives MS_NOSUID | MS_NODEV.
// The readOnly field counts even if the options don't say "ro".
unsigned long flagsOf(const MountedFileSystem& mount) {
    constexpr std::pair<std::string_view, unsigned long> names[] = {
        {"ro", MS_RDONLY},     {"nosuid", MS_NOSUID},   {"nodev", MS_NODEV},
        {"noexec", MS_NOEXEC}, {"noatime", MS_NOATIME}, {"nodiratime", MS_NODIRATIME},
    };
    unsigned long flags = mount.readOnly ? MS_RDONLY : 0;
    const std::string options = optionsOf(mount);
    std::string_view rest = options;
    while (!rest.empty()) flags |= valueIn(names, takePart(rest, ','), 0ul);
    return flags;
}

// Compares device numbers, not names, so a link below /dev/disk equals the device it leads to.
// Sources that are no block device, such as network shares, equal nothing.
bool isSameDevice(const std::string& one, const std::string& other) {
    struct stat first, second;
    return stat(one.c_str(), &first) == 0 && stat(other.c_str(), &second) == 0 && S_ISBLK(first.st_mode) &&
           S_ISBLK(second.st_mode) && first.st_rdev == second.st_rdev;
}

constexpr std::string_view unmounted = "unmounted";

// A folder of a file system, which was mounted alone. The whole one stands in a folder of ours for a moment.
DWORD mountPart(const MountedFileSystem& mount, unsigned long flags) {
    // Without this option btrfs would mount its default subvolume, while the root in the table
    // counts from the top.
    const char* const whole = mount.type == "btrfs" ? "subvol=/" : "";
    // The cause found inside the function goes before the answer of mountByProgram.
    DWORD error = 0;
    const DWORD failed = mountByProgram(mount.directory, [&](const std::string& at) {
        if (::mount(mount.source.c_str(), at.c_str(), mount.type.c_str(), flags, whole) != 0)
            return error = errorFromErrno(errno), false;
        const Descriptor folder = openWithoutLinks(at + mount.root);
        const Descriptor part = folder.open() ? withoutMounts(folder.number()) : Descriptor();
        if (!part.open()) error = errorFromErrno(errno);
        // The whole must leave the folder before the part moves in, or the part would be mounted
        // on top of it. It is unmounted even if the part could not be opened, so that it never
        // stays behind.
        const bool isThere =
            umount2(at.c_str(), MNT_DETACH | UMOUNT_NOFOLLOW) == 0 && part.open() &&
            move_mount(part.number(), "", AT_FDCWD, at.c_str(), MOVE_MOUNT_F_EMPTY_PATH) == 0;
        if (!isThere && !error) error = errorFromErrno(errno);
        return isThere;
    });
    return error ? error : failed;
}

// Whoever owns a folder on the way there may have put a link in its place while nothing was mounted.
DWORD mountAs(const MountedFileSystem& mount, unsigned long flags) {
    const bool isBtrfs = mount.type == "btrfs";
    if (!isBtrfs && !mount.root.empty()) return mountPart(mount, flags);
    const std::string part = isBtrfs ? "subvol=/" + mount.root : "";  // slashes may repeat
    const Descriptor place = LinuxPath(mount.directory, Folder::Links::refuse).openFolder();
    if (!place.open()) return whyNotReached();
    const std::string at = place.path();
    if (::mount(mount.source.c_str(), at.c_str(), mount.type.c_str(), flags, part.c_str()) == 0) return 0;
    // Other types get here only with an empty root, so only btrfs has a second try: its root may
    // be a plain folder inside a subvolume, which subvol= refuses.
    const bool isFolder = errno == EINVAL && !mount.root.empty();  // and no subvolume
    return isFolder ? mountPart(mount, flags) : errorFromErrno(errno);
}

// People must know: what is not mounted looks as if it were deleted.
DWORD mountOrTell(const MountedFileSystem& mount, unsigned long flags) {
    const DWORD error = mountAs(mount, flags);
    if (error) noticeOnce(mount.directory + " could not be mounted again. Please mount it.");
    return error;
}

// Flags are stored as a decimal number, since options are not kept: MS_RDONLY | MS_NOSUID is "3".
// The run lets a later reader see whether the machine has started anew since.
std::string textOf(const MountedFileSystem& mount, unsigned long flags) {
    TextPart text;
    text.set("run", toUtf8(runOfMachine()));
    text.set("at", mount.directory);
    text.set("root", mount.root);
    text.set("type", mount.type);
    text.set("source", mount.source);
    text.set("flags", std::to_string(flags));
    return text.text();
}

// What was read of it before counts no more.
void forgetContent(const std::string& device) {
    const Descriptor opened(::open(device.c_str(), O_RDONLY | O_CLOEXEC));
    if (opened.open()) static_cast<void>(ioctl(opened.number(), BLKFLSBUF, 0));
}

}  // namespace

// For a block device, O_EXCL without O_CREAT fails with EBUSY while it is mounted or otherwise
// claimed. Other failures, such as a missing device, count as not in use. The answer holds only
// for this moment, as the descriptor is closed at once.
bool isInUse(const std::string& device) {
    return !Descriptor(::open(device.c_str(), O_RDONLY | O_EXCL | O_CLOEXEC)).open() && errno == EBUSY;
}

bool runsForNobodyElse(const std::string& folder) {
    constexpr int flags = O_PATH | O_DIRECTORY | O_CLOEXEC;
    const Descriptor opened(::open(folder.c_str(), flags));
    // What comes may open the folder itself.
    const Descriptor above =
        opened.open() ? Descriptor(openat(opened.number(), "..", flags)) : openNearest(folder);
    struct stat its {};
    struct stat aboves {};
    if (!above.open() || fstat(above.number(), &aboves) != 0) return false;
    if (std::ranges::any_of(othersAround(above.number()).keepers, isTrusted)) return true;
    if (!opened.open() || fstat(opened.number(), &its) != 0) return false;
    // Only the root is its own "..".
    if (its.st_dev == aboves.st_dev && its.st_ino == aboves.st_ino) return true;  // this machine itself
    if (othersAround(opened.number()).mayExchange()) return false;
    // The folder must itself be a mount point; a plain folder in a larger file system gives false.
    const std::string path = ObjectRef(opened.number(), true).currentPath();
    const std::vector<MountedFileSystem> mounts = mountsOf(path);
    return !mounts.empty() && mounts.front().directory == path &&
           std::ranges::all_of(mounts, [](const MountedFileSystem& mount) {
               // With MS_BIND a remount changes this mount alone, not its file system. Flags that
               // are left out would be cleared, so the present ones are repeated. After a failure,
               // mounts already done keep their nosuid.
               const unsigned long without = flagsOf(mount) | MS_NOSUID | MS_REMOUNT | MS_BIND;
               return ::mount(nullptr, mount.directory.c_str(), nullptr, without, nullptr) == 0;
           });
}

DWORD UnmountedFileSystem::unmount(const MountedFileSystem& mount) {
    mount_ = mount;
    flags_ = flagsOf(mount_);
    if (mount_.directory.empty()) mount_.directory = "/";
    const LinuxPath place(mount_.directory, Folder::Links::refuse);
    if (place.error()) return place.error();
    // Held open until mounting again, since a loop device may be released with its last user.
    // Without O_EXCL it does not make isInUse answer true.
    device_ = Descriptor(::open(mount_.source.c_str(), O_RDONLY | O_CLOEXEC));
    // Written first, so that a process that dies after unmounting leaves a trace.
    if (const DWORD error = debt_.begin(unmounted, textOf(mount_, flags_))) return error;
    // Without MNT_DETACH a file system with open files stays and gives EBUSY, rather than living
    // on unseen during the change.
    gone_ = umount2(place.c_str(), UMOUNT_NOFOLLOW) == 0;
    const DWORD error = gone_ ? 0 : errno == EBUSY ? ERROR_BUSY : errorFromErrno(errno);
    if (error) debt_.end();
    return error;
}

DWORD UnmountedFileSystem::mountAgain() {
    // A second call, or one after a failed unmount, does nothing and answers 0.
    if (!std::exchange(gone_, false)) return 0;
    const Descriptor device = std::move(device_);
    const DWORD error = mountOrTell(mount_, flags_);
    if (!error) debt_.end();  // else the next command tries it once more
    return error;
}

std::string lockOfChanges() {
    const Machine* const machine = current<Machine>();
    return machine ? machine->file("changes.lock") : std::string();
}

void mountWhatWasLeft() {
    payDebts(unmounted, [](const std::string& text) {
        if (!waitForCommand(lockOfChanges())) return false;
        const TextPart all = readText(text, {}).front();
        const MountedFileSystem left{all.get("at"), all.get("root"), all.get("type"), all.get("source")};
        // Read after the wait for the lock, so that mounts made meanwhile are seen.
        const std::vector<MountedFileSystem> there = mountsOf(left.directory);
        const bool isFree = there.empty() || there.front().directory != left.directory;
        // A start of the machine has mounted what it should.
        if (isFree && all.get("run") == toUtf8(runOfMachine())) {
            forgetContent(left.source);  // others may have it open
            (void)mountOrTell(left, std::strtoul(all.get("flags").c_str(), nullptr, 10));
        }
        // Also after a failed mount, of which mountOrTell has given notice.
        return true;
    });
}

DWORD whileUnmounted(const std::string& device, const std::function<DWORD()>& change) {
    std::vector<MountedFileSystem> mounts = mountsOf("");
    std::erase_if(mounts,
                  [&](const MountedFileSystem& mount) { return !isSameDevice(mount.source, device); });
    std::vector<UnmountedFileSystem> gone(mounts.size());
    DWORD error = 0;
    // From last to first, because later mounts may lie within earlier ones: with /mnt and /mnt/a,
    // /mnt/a goes first. The first failure ends the loop, and change is not called.
    for (std::size_t i = mounts.size(); !error && i-- > 0;) error = gone[i].unmount(mounts[i]);
    // Finds users that this table does not show, such as mounts in another namespace.
    if (!error && isInUse(device)) error = ERROR_BUSY;
    if (!error) {
        // Cached content is dropped even if the change failed, as it may have written something.
        error = change();
        forgetContent(device);
    }
    // In the order of the table, so outer mounts are back before inner ones. Each gets its try
    // whatever failed before; the first error is the one returned.
    for (UnmountedFileSystem& one : gone)
        if (const DWORD lost = one.mountAgain(); !error) error = lost;
    return error;
}

}  // namespace zar
