#include "platform/snapshots/btrfs_revert.h"

#include <fcntl.h>
#include <linux/btrfs.h>
#include <stdio.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>
#include <vector>

#include "platform/errors.h"
#include "platform/snapshots/btrfs_subvolumes.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/remount.h"

namespace zar {
namespace {

// Relative to the top.
const char* nameOf(const std::string& path) {
    return path.c_str() + path.starts_with('/');
}

bool isSameFileSystem(const Descriptor& top, const std::string& directory) {
    btrfs_ioctl_fs_info_args one = {}, other = {};
    const Descriptor opened(::open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    return opened.open() && ioctl(top.number(), BTRFS_IOC_FS_INFO, &one) == 0 &&
           ioctl(opened.number(), BTRFS_IOC_FS_INFO, &other) == 0 && std::ranges::equal(one.fsid, other.fsid);
}

// Where the subvolume, or a part of it, is mounted. What was unmounted is mounted again in the end: what
// has its name then.
class Mounts {
public:
    Mounts(const Descriptor& top, std::string subvolume) : top_(top), subvolume_(std::move(subvolume)) {}
    ~Mounts() {
        for (auto one = gone_.rbegin(); one != gone_.rend(); ++one) (void)one->mountAgain();
    }
    Mounts(const Mounts&) = delete;
    Mounts& operator=(const Mounts&) = delete;

    DWORD unmountAll();

private:
    const Descriptor& top_;
    const std::string subvolume_;
    std::vector<UnmountedFileSystem> gone_;
};

DWORD Mounts::unmountAll() {
    std::vector<MountedFileSystem> mounts = mountsOf("");
    std::ranges::reverse(mounts);  // those on others come first
    for (const MountedFileSystem& mount : mounts) {
        const std::string directory = mount.directory.empty() ? "/" : mount.directory;
        if (mount.type != "btrfs" || !isBelow(mount.root, subvolume_) || !isSameFileSystem(top_, directory))
            continue;
        if (mount.root.find(',') != mount.root.npos) return ERROR_NOT_SUPPORTED;  // no option can name it
        UnmountedFileSystem gone;
        if (const DWORD error = gone.unmount(mount)) return error;
        gone_.push_back(std::move(gone));
    }
    return 0;
}

bool isThere(const Descriptor& top, const std::string& path) {
    return faccessat(top.number(), nameOf(path), F_OK, AT_SYMLINK_NOFOLLOW) == 0;
}

// The subvolumes in another one. Those in them move with them.
bool listNested(const Descriptor& top, const std::string& subvolume, std::vector<std::string>& nested) {
    std::vector<Subvolume> all;
    if (!listSubvolumes(top, all)) return false;
    std::ranges::sort(all, {}, &Subvolume::path);
    for (const Subvolume& one : all)
        if (one.path != subvolume && isBelow(one.path, subvolume) &&
            (nested.empty() || !isBelow(one.path, nested.back())))
            nested.push_back(one.path);
    return true;
}

class Exchange {
public:
    Exchange(const Descriptor& top, const std::string& subvolume, const std::string& spare,
             const std::vector<std::string>& nested)
        : top_(top), subvolume_(subvolume), spare_(spare), nested_(nested) {}

    bool hasPlaces() const {
        return std::ranges::all_of(nested_, [&](const auto& path) { return isThere(top_, inSpare(path)); });
    }
    DWORD run() {
        if (const DWORD error = rename(subvolume_, spare_, RENAME_EXCHANGE)) return error;
        // They were left behind in what is the spare one now; an empty directory keeps their place.
        DWORD error = 0;
        for (const std::string& path : nested_) {
            if (!error && unlinkat(top_.number(), nameOf(path), AT_REMOVEDIR) != 0)
                error = errorFromErrno(errno);
            if (!error) error = rename(inSpare(path), path, 0);
        }
        if (!error) return 0;
        for (const std::string& path : nested_)
            if (!isThere(top_, inSpare(path))) (void)rename(path, inSpare(path), 0);
        (void)rename(subvolume_, spare_, RENAME_EXCHANGE);
        return error;
    }

private:
    std::string inSpare(const std::string& path) const { return spare_ + path.substr(subvolume_.size()); }
    DWORD rename(const std::string& from, const std::string& to, unsigned how) const {
        return renameat2(top_.number(), nameOf(from), top_.number(), nameOf(to), how) == 0
                   ? 0
                   : errorFromErrno(errno);
    }

    const Descriptor& top_;
    const std::string &subvolume_, &spare_;
    const std::vector<std::string>& nested_;
};

}  // namespace

DWORD endRevert(const Descriptor& top, const std::string& subvolume, const std::string& spare) {
    if (!isThere(top, spare)) return 0;
    const std::string holder = (spare.starts_with('/') ? "" : "/") + spare;  // as subvolumes are listed
    std::vector<std::string> nested;
    if (!listNested(top, holder, nested)) return ERROR_NOT_SUPPORTED;
    for (const std::string& path : nested) {
        const std::string place = subvolume + path.substr(holder.size());
        (void)unlinkat(top.number(), nameOf(place), AT_REMOVEDIR);
        if (renameat2(top.number(), nameOf(path), top.number(), nameOf(place), RENAME_NOREPLACE) != 0)
            return errorFromErrno(errno);
    }
    const std::size_t slash = spare.rfind('/');
    return removeSubvolume(openIn(top, spare.substr(0, slash)), spare.substr(slash + 1));
}

DWORD revertSubvolume(const Descriptor& top, const std::string& subvolume, const std::string& snapshot,
                      const std::string& spare) {
    if (const DWORD error = endRevert(top, subvolume, spare)) return error;
    std::vector<Subvolume> all;
    if (!listSubvolumes(top, all)) return ERROR_NOT_SUPPORTED;
    if (std::ranges::find(all, subvolume, &Subvolume::path) == all.end()) {
        // Somebody has removed it. What holds it has an empty directory in its place at most.
        const bool isTaken = unlinkat(top.number(), nameOf(subvolume), AT_REMOVEDIR) != 0 && errno != ENOENT;
        return isTaken ? DWORD{ERROR_NOT_SUPPORTED} : snapshotSubvolume(top, snapshot, subvolume, false);
    }
    std::vector<std::string> nested;
    if (!listNested(top, subvolume, nested)) return ERROR_NOT_SUPPORTED;
    const std::size_t slash = spare.rfind('/');
    const Descriptor folder = openIn(top, spare.substr(0, slash));
    const auto removeSpare = [&] { return removeSubvolume(folder, spare.substr(slash + 1)); };
    if (const DWORD error = snapshotSubvolume(top, snapshot, spare, false)) return error;
    Exchange exchange(top, subvolume, spare, nested);
    Mounts mounts(top, subvolume);
    DWORD error = exchange.hasPlaces() ? mounts.unmountAll() : DWORD{ERROR_NOT_SUPPORTED};
    if (!error) error = exchange.run();
    const DWORD left = removeSpare();
    return error ? error : left;
}

}  // namespace zar
