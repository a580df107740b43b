/*
 * Gives a file system a number by hashing its type together with the best name that can be found
 * for it. That is the kernel's own identifier, or a UUID for xfs and wherever that identifier is
 * empty or only repeats the device number. Along with the number goes whether it belongs to the
 * file system itself or just to its place: volumeIdentity() gives both kinds, volumeIn() only the
 * first.
 */
#include "platform/volumes/volume_identity.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/statfs.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <functional>
#include <optional>
#include <system_error>
#include <utility>

#include "platform/files/descriptor.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

// The entries are links named by UUID, so stat() follows each to its device and compares the
// numbers. Without that folder the answer is empty.
std::string uuidOfDevice(dev_t device) {
    std::error_code failed;
    const std::filesystem::path known = "/dev/disk/by-uuid";
    for (std::filesystem::directory_iterator entry(known, failed), end; !failed && entry != end;
         entry.increment(failed)) {
        struct stat facts {};
        if (stat(entry->path().c_str(), &facts) == 0 && facts.st_rdev == device)
            return entry->path().filename();
    }
    return {};
}

// That of xfs, which containers, too, may ask for: they have no list of disks.
std::string uuidOfXfs(const Descriptor& folder) {
    // The size of this structure is part of the request's number, so a field that is added or
    // resized makes it another request.
    struct Geometry {
        std::uint32_t numbers[8];
        std::uint64_t sizes[4];
        std::uint8_t uuid[16];
        std::uint32_t more[8];
    } geometry{};
    if (!folder.open() || ioctl(folder.number(), _IOR('X', 100, Geometry), &geometry) != 0) return {};
    std::string uuid;
    for (std::size_t i = 0; i < sizeof geometry.uuid; ++i) {
        // Hyphens before these bytes give the usual groups of 8, 4, 4, 4 and 12 digits.
        if (i == 4 || i == 6 || i == 8 || i == 10) uuid += '-';
        uuid += "0123456789abcdef"[geometry.uuid[i] >> 4];
        uuid += "0123456789abcdef"[geometry.uuid[i] & 15];
    }
    return uuid;
}

Descriptor topOf(dev_t device) {
    const std::optional<MountedFileSystem> mount = mountOfDevice(device);
    if (!mount) return {};
    Descriptor top(open((mount->directory + "/").c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    struct stat facts {};
    // Something else may be mounted over that directory, and then the opened folder lies on
    // another device.
    return top.open() && fstat(top.number(), &facts) == 0 && facts.st_dev == device ? std::move(top)
                                                                                    : Descriptor();
}

struct Identity {
    std::uint64_t number = 0;
    bool isOwn = false;
};

Identity identityOf(int descriptor) {
    constexpr auto xfs = 0x58465342;
    struct statfs disk {};
    struct stat facts {};
    if (fstatfs(descriptor, &disk) != 0 || fstat(descriptor, &facts) != 0) return {};
    std::uint64_t number = 0;
    std::memcpy(&number, &disk.f_fsid, sizeof number);
    // Some say where they lie in place of what they are: xfs, vfat.
    const bool isPlace = number == 0 || number == facts.st_dev;
    // The list of disks follows a moment after a device has got another volume.
    std::string name;
    // Opened anew, since a descriptor from O_PATH takes no ioctl. For a file this fails, and the
    // ways below are tried.
    if (disk.f_type == xfs)
        name = uuidOfXfs(Descriptor(openat(descriptor, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC)));
    if (name.empty() && isPlace) name = uuidOfDevice(facts.st_dev);
    // The last way for xfs: through the top of its mount, when neither the descriptor nor the list
    // of disks has given a name.
    if (name.empty() && disk.f_type == xfs) name = uuidOfXfs(topOf(facts.st_dev));
    const bool isOwn = !isPlace || !name.empty();
    if (name.empty())
        name = std::to_string(disk.f_fsid.__val[0]) + '.' + std::to_string(disk.f_fsid.__val[1]);
    return {std::hash<std::string>()(std::to_string(disk.f_type) + ':' + name), isOwn};
}

}  // namespace

std::uint64_t volumeIdentity(int descriptor) {
    return identityOf(descriptor).number;
}

std::uint64_t volumeIn(const std::string& folder) {
    constexpr std::uint64_t nothing = 1;
    const Descriptor there(open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    // Only a folder that is surely missing gives 1. One that can't be opened for another reason,
    // such as missing rights, gives 0.
    if (!there.open()) return errno == ENOENT || errno == ENOTDIR ? nothing : 0;
    const Identity identity = identityOf(there.number());
    return identity.isOwn ? identity.number : 0;
}

}  // namespace zar
