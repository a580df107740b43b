#include "platform/volumes/remount.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

#include <cerrno>
#include <cstdlib>
#include <utility>
#include <vector>

#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/names/guarded_open.h"
#include "platform/snapshots/commands.h"
#include "platform/snapshots/texts.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

unsigned long flagsOf(const std::string& directory) {
    struct statvfs facts;
    if (statvfs(directory.c_str(), &facts) != 0) return 0;
    constexpr std::pair<unsigned long, unsigned long> pairs[] = {
        {ST_RDONLY, MS_RDONLY}, {ST_NOSUID, MS_NOSUID},   {ST_NODEV, MS_NODEV},
        {ST_NOEXEC, MS_NOEXEC}, {ST_NOATIME, MS_NOATIME}, {ST_NODIRATIME, MS_NODIRATIME},
    };
    unsigned long flags = 0;
    for (const auto& [seen, flag] : pairs)
        if (facts.f_flag & seen) flags |= flag;
    return flags;
}

bool isSameDevice(const std::string& one, const std::string& other) {
    struct stat first, second;
    return stat(one.c_str(), &first) == 0 && stat(other.c_str(), &second) == 0 && S_ISBLK(first.st_mode) &&
           S_ISBLK(second.st_mode) && first.st_rdev == second.st_rdev;
}

constexpr std::string_view unmounted = "unmounted";

// A folder of a file system, which was mounted alone. The whole one stands there for a moment.
DWORD mountPart(const MountedFileSystem& mount, unsigned long flags) {
    const char* const at = mount.directory.c_str();
    const char* const whole = mount.type == "btrfs" ? "subvol=/" : "";
    if (::mount(mount.source.c_str(), at, mount.type.c_str(), flags, whole) != 0)
        return errorFromErrno(errno);
    const Descriptor folder = openWithoutLinks(mount.directory + mount.root);
    const Descriptor part = folder.open() ? withoutMounts(folder.number()) : Descriptor();
    const DWORD error = part.open() ? 0 : errorFromErrno(errno);
    if (umount2(at, MNT_DETACH | UMOUNT_NOFOLLOW) != 0) return errorFromErrno(errno);
    if (error) return error;
    const bool isThere = move_mount(part.number(), "", AT_FDCWD, at, MOVE_MOUNT_F_EMPTY_PATH) == 0;
    return isThere ? 0 : errorFromErrno(errno);
}

DWORD mountAs(const MountedFileSystem& mount, unsigned long flags) {
    const bool isBtrfs = mount.type == "btrfs";
    if (!isBtrfs && !mount.root.empty()) return mountPart(mount, flags);
    const std::string part = isBtrfs ? "subvol=/" + mount.root : "";  // slashes may repeat
    const char* const at = mount.directory.c_str();
    if (::mount(mount.source.c_str(), at, mount.type.c_str(), flags, part.c_str()) == 0) return 0;
    const bool isFolder = errno == EINVAL && !mount.root.empty();  // and no subvolume
    return isFolder ? mountPart(mount, flags) : errorFromErrno(errno);
}

// People must know: what is not mounted looks as if it were deleted.
DWORD mountOrTell(const MountedFileSystem& mount, unsigned long flags) {
    const DWORD error = mountAs(mount, flags);
    if (error) noticeOnce(mount.directory + " could not be mounted again. Please mount it.");
    return error;
}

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

bool isInUse(const std::string& device) {
    return !Descriptor(::open(device.c_str(), O_RDONLY | O_EXCL | O_CLOEXEC)).open() && errno == EBUSY;
}

DWORD UnmountedFileSystem::unmount(const MountedFileSystem& mount) {
    mount_ = mount;
    if (mount_.directory.empty()) mount_.directory = "/";
    flags_ = flagsOf(mount_.directory);
    device_ = Descriptor(::open(mount_.source.c_str(), O_RDONLY | O_CLOEXEC));
    if (const DWORD error = debt_.begin(unmounted, textOf(mount_, flags_))) return error;
    gone_ = umount2(mount_.directory.c_str(), UMOUNT_NOFOLLOW) == 0;
    const DWORD error = gone_ ? 0 : errno == EBUSY ? ERROR_BUSY : errorFromErrno(errno);
    if (error) debt_.end();
    return error;
}

DWORD UnmountedFileSystem::mountAgain() {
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
        const std::vector<MountedFileSystem> there = mountsOf(left.directory);
        const bool isFree = there.empty() || there.front().directory != left.directory;
        // A start of the machine has mounted what it should.
        if (isFree && all.get("run") == toUtf8(runOfMachine())) {
            forgetContent(left.source);  // others may have it open
            (void)mountOrTell(left, std::strtoul(all.get("flags").c_str(), nullptr, 10));
        }
        return true;
    });
}

DWORD whileUnmounted(const std::string& device, const std::function<DWORD()>& change) {
    std::vector<MountedFileSystem> mounts = mountsOf("");
    std::erase_if(mounts,
                  [&](const MountedFileSystem& mount) { return !isSameDevice(mount.source, device); });
    std::vector<UnmountedFileSystem> gone(mounts.size());
    DWORD error = 0;
    for (std::size_t i = mounts.size(); !error && i-- > 0;) error = gone[i].unmount(mounts[i]);
    if (!error && isInUse(device)) error = ERROR_BUSY;
    if (!error) {
        error = change();
        forgetContent(device);
    }
    for (UnmountedFileSystem& one : gone)
        if (const DWORD lost = one.mountAgain(); !error) error = lost;
    return error;
}

}  // namespace zar
