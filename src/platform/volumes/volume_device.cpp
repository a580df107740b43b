/*
 * Serves a volume through two descriptors: its directory, for flushing and locking, and the block
 * device below it, for reading bytes and telling the length. Only the directory is required.
 * Without a block device, read() and length() fail with ERROR_INVALID_FUNCTION while the rest
 * still works, and writing is refused in either case.
 */
#include "platform/volumes/volume_device.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <cerrno>

#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/volumes/disks/block_device.h"

namespace zar {
namespace {

// The block device whose file system has this directory as its root; closed for a
// folder inside a file system and for file systems without a device.
Descriptor openDevice(const char* directory) {
    struct statx facts;
    if (statx(AT_FDCWD, directory, 0, STATX_BASIC_STATS, &facts) != 0) return {};
    if (!(facts.stx_attributes & STATX_ATTR_MOUNT_ROOT)) return {};
    const dev_t device = makedev(facts.stx_dev_major, facts.stx_dev_minor);
    std::string text;
    if (readWholeFile(entryOfDevice(device) + "/uevent", text) != 0) return {};
    constexpr std::string_view key = "DEVNAME=";
    const std::size_t at = text.find(key);
    if (at == std::string::npos) return {};
    // From "DEVNAME=sda1" and a line end this takes "sda1", which is opened as "/dev/sda1".
    // Without a line end it takes the rest of the text.
    const std::string name = text.substr(at + key.size(), text.find('\n', at) - at - key.size());
    return Descriptor(::open(("/dev/" + name).c_str(), O_RDONLY | O_CLOEXEC));
}

}  // namespace

bool VolumeDevice::read(std::span<BYTE> room, DWORD& count) {
    return device_.open() ? device_.read(room, count) : failWith(ERROR_INVALID_FUNCTION);
}

bool VolumeDevice::write(std::span<const BYTE>, DWORD& count) {
    // Under a mounted file system this would destroy it.
    count = 0;
    return failWith(ERROR_ACCESS_DENIED);
}

bool VolumeDevice::flush() {
    // This writes out the whole file system that the directory lies on, not just the directory.
    return syncfs(root_.number()) == 0 || failWithErrno();
}

bool VolumeDevice::length(std::uint64_t& bytes) const {
    if (!device_.open()) return failWith(ERROR_INVALID_FUNCTION);
    return ioctl(device_.number(), BLKGETSIZE64, &bytes) == 0 || failWithErrno();
}

bool VolumeDevice::lock() {
    // The lock belongs to this opening of the directory, so a second VolumeDevice in the same
    // process is kept out as well, and closing the last copy of the descriptor frees it. LOCK_NB
    // makes a held lock fail at once instead of waiting.
    if (flock(root_.number(), LOCK_EX | LOCK_NB) == 0) return true;
    return errno == EWOULDBLOCK ? failWith(ERROR_ACCESS_DENIED) : failWithErrno();
}

bool VolumeDevice::unlock() {
    return flock(root_.number(), LOCK_UN) == 0 || failWithErrno();
}

std::shared_ptr<KernelObject> openVolumeDevice(const LinuxPath& path, DWORD) {
    Descriptor root(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!root.open()) {
        failWithErrno();
        return nullptr;
    }
    // A closed device is no failure here.
    return std::make_shared<VolumeDevice>(std::move(root), openDevice(path.c_str()));
}

}  // namespace zar
