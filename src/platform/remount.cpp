#include "platform/remount.h"

#include <fcntl.h>
#include <sys/mount.h>
#include <sys/statvfs.h>

#include <cerrno>
#include <utility>

#include "platform/errors.h"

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

}  // namespace

DWORD UnmountedFileSystem::unmount(const MountedFileSystem& mount) {
    mount_ = mount;
    if (mount_.directory.empty()) mount_.directory = "/";
    flags_ = flagsOf(mount_.directory);
    device_ = Descriptor(::open(mount_.source.c_str(), O_RDONLY | O_CLOEXEC));
    gone_ = umount2(mount_.directory.c_str(), UMOUNT_NOFOLLOW) == 0;
    return gone_ ? 0 : errno == EBUSY ? ERROR_BUSY : errorFromErrno(errno);
}

DWORD UnmountedFileSystem::mountAgain() {
    if (!std::exchange(gone_, false)) return 0;
    const Descriptor device = std::move(device_);
    const std::string part = mount_.type == "btrfs" ? "subvol=/" + mount_.root : "";  // slashes may repeat
    return ::mount(mount_.source.c_str(), mount_.directory.c_str(), mount_.type.c_str(), flags_,
                   part.c_str()) == 0
               ? 0
               : errorFromErrno(errno);
}

}  // namespace zar
