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
#include "platform/files/names_in.h"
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

// Where subvolumes, or parts of them, are mounted. What was unmounted is mounted again in the end: what has
// their names then.
class Mounts {
public:
    explicit Mounts(const Descriptor& top) : top_(top) {}
    ~Mounts() {
        for (auto one = gone_.rbegin(); one != gone_.rend(); ++one) (void)one->mountAgain();
    }
    Mounts(const Mounts&) = delete;
    Mounts& operator=(const Mounts&) = delete;

    DWORD unmountAll(const std::vector<SubvolumeRevert>& all);

private:
    const Descriptor& top_;
    std::vector<UnmountedFileSystem> gone_;
};

DWORD Mounts::unmountAll(const std::vector<SubvolumeRevert>& all) {
    std::vector<MountedFileSystem> mounts = mountsOf("");
    std::ranges::reverse(mounts);  // those on others come first
    for (const MountedFileSystem& mount : mounts) {
        const std::string directory = mount.directory.empty() ? "/" : mount.directory;
        const auto isIn = [&](const SubvolumeRevert& one) { return isBelow(mount.root, one.subvolume); };
        if (mount.type != "btrfs" || std::ranges::none_of(all, isIn) || !isSameFileSystem(top_, directory))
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

// A subvolume and its snapshot.
class Exchange {
public:
    Exchange(const Descriptor& top, const SubvolumeRevert& what) : top_(top), what_(what) {}

    // Nothing that people see has changed then.
    DWORD prepare() {
        std::vector<Subvolume> all;
        if (!listSubvolumes(top_, all) || !listNested(top_, what_.subvolume, nested_))
            return ERROR_NOT_SUPPORTED;
        isMissing_ = std::ranges::find(all, what_.subvolume, &Subvolume::path) == all.end();
        if (isMissing_) return 0;
        if (const DWORD error = snapshotSubvolume(top_, what_.snapshot, what_.spare, false)) return error;
        // An empty directory keeps the place of a subvolume.
        const bool hasPlaces = std::ranges::all_of(nested_, [&](const std::string& path) {
            std::error_code error;
            const Descriptor place = openIn(top_, inSpare(path));
            return place.open() &&
                   namesIn("/proc/self/fd/" + std::to_string(place.number()), error).empty() && !error;
        });
        return hasPlaces ? 0 : DWORD{ERROR_NOT_SUPPORTED};
    }
    DWORD run() {
        if (isMissing_) {
            // Somebody has removed it. What holds it has an empty directory in its place at most.
            const bool isTaken =
                unlinkat(top_.number(), nameOf(what_.subvolume), AT_REMOVEDIR) != 0 && errno != ENOENT;
            return isTaken ? DWORD{ERROR_NOT_SUPPORTED}
                           : snapshotSubvolume(top_, what_.snapshot, what_.subvolume, false);
        }
        if (const DWORD error = rename(what_.subvolume, what_.spare, RENAME_EXCHANGE)) return error;
        // They were left behind in what is the spare one now.
        DWORD error = 0;
        for (const std::string& path : nested_) {
            if (!error && unlinkat(top_.number(), nameOf(path), AT_REMOVEDIR) != 0)
                error = errorFromErrno(errno);
            if (!error) error = rename(inSpare(path), path, 0);
        }
        if (error) undo();
        return error;
    }
    void undo() {
        if (isMissing_) {
            (void)remove(what_.subvolume);
            return;
        }
        for (const std::string& path : nested_)
            if (!isThere(top_, inSpare(path))) (void)rename(path, inSpare(path), 0);
        isStuck_ = rename(what_.subvolume, what_.spare, RENAME_EXCHANGE) != 0;
    }
    // On a full disk it may be what people had, which found no way back.
    DWORD removeSpare() { return !isStuck_ && isThere(top_, what_.spare) ? remove(what_.spare) : 0; }

private:
    std::string inSpare(const std::string& path) const {
        return what_.spare + path.substr(what_.subvolume.size());
    }
    DWORD rename(const std::string& from, const std::string& to, unsigned how) const {
        return renameat2(top_.number(), nameOf(from), top_.number(), nameOf(to), how) == 0
                   ? 0
                   : errorFromErrno(errno);
    }
    DWORD remove(const std::string& path) const {
        const std::size_t slash = path.rfind('/');
        return removeSubvolume(openIn(top_, path.substr(0, slash)), path.substr(slash + 1));
    }

    const Descriptor& top_;
    const SubvolumeRevert& what_;
    std::vector<std::string> nested_;
    bool isMissing_ = false, isStuck_ = false;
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

DWORD revertSubvolumes(const Descriptor& top, const std::vector<SubvolumeRevert>& all) {
    for (const SubvolumeRevert& one : all)
        if (const DWORD error = endRevert(top, one.subvolume, one.spare)) return error;
    std::vector<Exchange> exchanges;
    DWORD error = 0;
    for (const SubvolumeRevert& one : all)
        if (!error) error = exchanges.emplace_back(top, one).prepare();
    Mounts mounts(top);
    if (!error) error = mounts.unmountAll(all);
    std::size_t done = 0;
    for (; !error && done < exchanges.size(); done += error == 0) error = exchanges[done].run();
    while (error && done > 0) exchanges[--done].undo();
    DWORD left = 0;
    for (Exchange& one : exchanges)
        if (const DWORD failed = one.removeSpare(); left == 0) left = failed;
    return error ? error : left;
}

}  // namespace zar
