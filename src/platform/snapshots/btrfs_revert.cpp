#include "platform/snapshots/btrfs_revert.h"

#include <fcntl.h>
#include <linux/btrfs.h>
#include <stdio.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <iterator>
#include <map>
#include <set>
#include <string>
#include <utility>

#include "platform/errors.h"
#include "platform/files/names_in.h"
#include "platform/snapshots/btrfs_subvolumes.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/remount.h"

namespace zar {
namespace {

// A name in the folder that holds it, which stays open. Whoever has a folder on the way there may have put a
// link in its place: none leads on.
class Place {
public:
    Place(const Descriptor& top, const std::string& path)
        : folder_(openIn(top, path.substr(0, path.rfind('/')))),
          error_(folder_.open() ? 0 : errorFromErrno(errno)),
          name_(path.substr(path.rfind('/') + 1)) {}

    bool isThere() const { return faccessat(folder_.number(), name(), F_OK, AT_SYMLINK_NOFOLLOW) == 0; }
    DWORD removeEmpty() const {
        if (error_) return error_;
        return unlinkat(folder_.number(), name(), AT_REMOVEDIR) == 0 ? 0 : errorFromErrno(errno);
    }
    DWORD rename(const Place& to, unsigned how) const {
        if (error_ || to.error_) return error_ ? error_ : to.error_;
        return renameat2(folder_.number(), name(), to.folder_.number(), to.name(), how) == 0
                   ? 0
                   : errorFromErrno(errno);
    }

private:
    const char* name() const { return name_.c_str(); }

    Descriptor folder_;
    DWORD error_;
    std::string name_;
};

bool isSameFileSystem(const Descriptor& top, const std::string& directory) {
    btrfs_ioctl_fs_info_args one = {}, other = {};
    const Descriptor opened(::open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    return opened.open() && ioctl(top.number(), BTRFS_IOC_FS_INFO, &one) == 0 &&
           ioctl(opened.number(), BTRFS_IOC_FS_INFO, &other) == 0 && std::ranges::equal(one.fsid, other.fsid);
}

// Where subvolumes, or parts of them, are mounted. What was unmounted is mounted again in the end: what has
// their names then.
class Mounts : NoCopy {
public:
    explicit Mounts(const Descriptor& top) : top_(top) {}
    ~Mounts() {
        for (auto one = gone_.rbegin(); one != gone_.rend(); ++one) (void)one->mountAgain();
    }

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

bool ask(const Descriptor& top, const std::string& path, btrfs_ioctl_get_subvol_info_args& facts) {
    facts = {};
    const Descriptor opened = openIn(top, path);
    return opened.open() && ioctl(opened.number(), BTRFS_IOC_GET_SUBVOL_INFO, &facts) >= 0;  // 1, too
}

// 0 when there is none.
std::uint64_t numberOf(const Descriptor& top, const std::string& path) {
    btrfs_ioctl_get_subvol_info_args facts;
    return ask(top, path, facts) ? facts.treeid : 0;
}

// Which subvolumes come of the same one. What has the name of the one that goes back may be another by now,
// and would be deleted.
class Descent {
public:
    Descent(const Descriptor& top, const std::vector<Subvolume>& all) : top_(top) {
        for (const Subvolume& one : all)
            if (btrfs_ioctl_get_subvol_info_args facts; ask(top, one.path, facts))
                parents_[textOf(facts.uuid)] = textOf(facts.parent_uuid);
    }
    bool areOfOne(const std::string& one, const std::string& other) const {
        const std::set<std::string> its = lineOf(one), others = lineOf(other);
        return std::ranges::any_of(its, [&](const std::string& id) { return others.contains(id); });
    }

private:
    static std::string textOf(const __u8 (&id)[BTRFS_UUID_SIZE]) {
        return std::ranges::all_of(id, [](__u8 byte) { return byte == 0; })
                   ? std::string()
                   : std::string(std::begin(id), std::end(id));
    }
    std::set<std::string> lineOf(const std::string& path) const {
        std::set<std::string> line;
        btrfs_ioctl_get_subvol_info_args facts;
        std::string id = ask(top_, path, facts) ? textOf(facts.uuid) : "";
        while (!id.empty() && line.insert(id).second) {
            const auto known = parents_.find(id);
            id = known == parents_.end() ? "" : known->second;
        }
        return line;
    }

    const Descriptor& top_;
    std::map<std::string, std::string> parents_;
};

// The spare name as subvolumes are listed.
std::string listed(const std::string& spare) {
    return (spare.starts_with('/') ? "" : "/") + spare;
}

// Those in another one, each right before those in it: "/a", "/a/b", "/a-b".
bool listNested(const Descriptor& top, const std::string& subvolume, std::vector<Subvolume>& nested) {
    std::vector<Subvolume> all;
    if (!listSubvolumes(top, all)) return false;
    std::ranges::sort(all, {}, [](const Subvolume& one) { return std::filesystem::path(one.path); });
    for (const Subvolume& one : all)
        if (one.path != subvolume && isBelow(one.path, subvolume)) nested.push_back(one);
    return true;
}

bool isPart(const std::vector<SubvolumeRevert>& parts, const std::string& subvolume) {
    return std::ranges::find(parts, subvolume, &SubvolumeRevert::subvolume) != parts.end();
}

DWORD remove(const Descriptor& top, const std::string& path) {
    const std::size_t slash = path.rfind('/');
    return removeSubvolume(openIn(top, path.substr(0, slash)), path.substr(slash + 1));
}

// A subvolume and its snapshot, with those in it that go back, too: all of it is built under the spare name,
// and takes its place at once.
class Exchange {
public:
    Exchange(const Descriptor& top, const std::vector<SubvolumeRevert>& parts)
        : top_(top), parts_(parts), own_(parts.front().subvolume), spare_(parts.front().spare) {}

    // Nothing that people see has changed then.
    DWORD prepare() {
        std::vector<Subvolume> all;
        if (!listSubvolumes(top_, all)) return ERROR_NOT_SUPPORTED;
        isMissing_ = std::ranges::find(all, own_, &Subvolume::path) == all.end();
        const Descent descent(top_, all);
        for (const SubvolumeRevert& part : parts_) {
            numbers_.push_back(numberOf(top_, part.subvolume));
            if (std::ranges::find(all, part.subvolume, &Subvolume::path) != all.end() &&
                !descent.areOfOne(part.subvolume, part.snapshot))
                return ERROR_NOT_SUPPORTED;
        }
        for (const SubvolumeRevert& part : parts_) {
            // An empty directory keeps the place of a subvolume.
            const std::string place = inSpare(part.subvolume);
            if (place != spare_ && Place(top_, place).removeEmpty() != 0) return ERROR_NOT_SUPPORTED;
            if (const DWORD error = snapshotSubvolume(openIn(top_, part.snapshot), top_, place, false))
                return error;
        }
        std::vector<Subvolume> nested;
        if (!listNested(top_, own_, nested)) return ERROR_NOT_SUPPORTED;
        for (const Subvolume& one : nested) {
            if (isPart(parts_, one.path)) continue;
            if (!others_.empty() && isBelow(one.path, others_.back().path)) continue;  // moves with it
            if (one.readOnly) return ERROR_NOT_SUPPORTED;                              // nobody can move it
            // Whoever owns a folder there exchanges it as soon as people see it: it is held from here on.
            others_.push_back({one.path, Place(top_, inSpare(one.path))});
        }
        const bool hasPlaces = std::ranges::all_of(others_, [&](const Other& other) {
            std::error_code error;
            const Descriptor place = openIn(top_, inSpare(other.path));
            return place.open() && namesIn(place.path(), error).empty() && !error;
        });
        return hasPlaces ? 0 : DWORD{ERROR_NOT_SUPPORTED};
    }
    DWORD run() {
        const Place own(top_, own_), spare(top_, spare_);
        if (isMissing_) {
            // Somebody has removed it. What holds it has an empty directory in its place at most.
            const DWORD error = own.removeEmpty();
            const bool isTaken = error && error != ERROR_FILE_NOT_FOUND;
            return isTaken ? DWORD{ERROR_NOT_SUPPORTED} : spare.rename(own, RENAME_NOREPLACE);
        }
        if (const DWORD error = own.rename(spare, RENAME_EXCHANGE)) return error;
        DWORD error = areThoseSeen() ? 0 : ERROR_NOT_SUPPORTED;
        // They were left behind in what is the spare one now.
        for (const Other& other : others_) {
            if (!error) error = other.place.removeEmpty();
            if (!error) error = Place(top_, inSpare(other.path)).rename(other.place, 0);
        }
        if (error) undo();
        return error;
    }
    void undo() {
        for (const Other& other : others_)
            if (const Place before(top_, inSpare(other.path)); !before.isThere())
                (void)other.place.rename(before, 0);
        isStuck_ =
            Place(top_, own_).rename(Place(top_, spare_), isMissing_ ? RENAME_NOREPLACE : RENAME_EXCHANGE) !=
            0;
    }
    // On a full disk it may be what people had, which found no way back.
    DWORD removeSpare() { return isStuck_ ? 0 : endRevert(top_, parts_); }

private:
    struct Other {
        std::string path;
        Place place;  // in the snapshot that takes the place of all
    };

    std::string inSpare(const std::string& path) const { return spare_ + path.substr(own_.size()); }
    // What goes will be deleted: another one may have got its name since.
    bool areThoseSeen() const {
        for (std::size_t i = 0; i < parts_.size(); ++i)
            if (numberOf(top_, inSpare(parts_[i].subvolume)) != numbers_[i]) return false;
        return true;
    }

    const Descriptor& top_;
    const std::vector<SubvolumeRevert>& parts_;
    const std::string &own_, &spare_;
    std::vector<std::uint64_t> numbers_;  // of the subvolumes that go
    std::vector<Other> others_;
    bool isMissing_ = false, isStuck_ = false;
};

// Each begins with its outermost subvolume.
using Tree = std::vector<SubvolumeRevert>;

std::vector<Tree> treesOf(const std::vector<SubvolumeRevert>& all) {
    std::vector<Tree> trees;
    for (const SubvolumeRevert& one : all) {
        const auto holder = std::ranges::find_if(
            trees, [&](const Tree& tree) { return isBelow(one.subvolume, tree.front().subvolume); });
        (holder == trees.end() ? trees.emplace_back() : *holder).push_back(one);
    }
    return trees;
}

}  // namespace

DWORD endRevert(const Descriptor& top, const std::vector<SubvolumeRevert>& parts) {
    const SubvolumeRevert& outer = parts.front();
    if (!Place(top, outer.spare).isThere()) return 0;
    const std::string holder = listed(outer.spare);
    std::vector<Subvolume> nested;
    if (!listNested(top, holder, nested)) return ERROR_NOT_SUPPORTED;
    std::vector<std::string> old = {outer.spare};
    std::string moved;
    for (const auto& [path, readOnly] : nested) {
        const std::string place = outer.subvolume + path.substr(holder.size());
        if (!moved.empty() && isBelow(path, moved)) continue;
        if (isPart(parts, place)) {
            old.push_back(path);
            continue;
        }
        const Place to(top, place);
        (void)to.removeEmpty();
        if (const DWORD error = Place(top, path).rename(to, RENAME_NOREPLACE)) return error;
        moved = path;
    }
    for (; !old.empty(); old.pop_back())
        if (const DWORD error = remove(top, old.back())) return error;
    return 0;
}

DWORD revertSubvolumes(const Descriptor& top, const std::vector<SubvolumeRevert>& all) {
    const std::vector<Tree> trees = treesOf(all);
    for (const Tree& tree : trees)
        if (const DWORD error = endRevert(top, tree)) return error;
    std::vector<Exchange> exchanges;
    DWORD error = 0;
    for (const Tree& tree : trees)
        if (!error) error = exchanges.emplace_back(top, tree).prepare();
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
