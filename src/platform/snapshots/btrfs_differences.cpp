/*
 * Tells what differs between two read-only snapshots of one subvolume by the transaction numbers
 * that btrfs keeps, so objects not written since need no look of their own. After the checks in
 * subvolumeDifferences, run collects the inodes of the later snapshot that were written since the
 * earlier one was taken. A directory among them has its entries compared in both snapshots, while
 * another object is told as changed under its names. Both ways end in tell, which alone adds to
 * the caller's list and keeps to the wanted folder. After a failure no further object is looked
 * at, and errno makes the answer.
 */
#include "platform/snapshots/btrfs_differences.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <unordered_map>

#include "platform/errors.h"
#include "platform/snapshots/frozen_tree.h"
#include "platform/snapshots/snapshot_view.h"
#include "platform/volumes/disks/btrfs_tree.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

using What = Difference::What;

struct Changed {
    std::uint64_t id = 0;
    bool isDirectory = false;
};

struct Child {
    std::uint64_t id = 0;
    std::uint8_t idType = 0;  // another subvolume's top has a number of another kind
    bool isDirectory = false;
    // A file written anew and renamed over an old one keeps the name but has another number, so it
    // counts as replaced.
    bool isSameAs(const Child& other) const { return id == other.id && idType == other.idType; }
};
using Children = std::unordered_map<std::string, Child>;

class Comparison {
public:
    Comparison(int before, int after, std::string_view folder, std::string_view unseen,
               std::vector<Difference>& found)
        : before_(before), after_(after), folder_(folder), unseen_(unseen), found_(found) {}

    // `last`: the transaction in which the earlier snapshot was taken.
    DWORD run(std::uint64_t last);

private:
    bool children(int snapshot, std::uint64_t directory, Children& all);
    bool compareChildren(std::uint64_t directory);
    bool tellNames(std::uint64_t file);
    const std::string* pathOf(std::uint64_t directory);
    void tell(std::string path, What what, bool isDirectory);

    const int before_, after_;
    // Views of the caller's strings, which must outlive the comparison.
    const std::string_view folder_, unseen_;
    std::vector<Difference>& found_;
    std::map<std::uint64_t, std::string> paths_;
};

// With a slash at its end. Null with errno when it can't be told.
const std::string* Comparison::pathOf(std::uint64_t directory) {
    const auto [known, isNew] = paths_.try_emplace(directory);
    if (!isNew) return &known->second;
    // treeid stays 0, which the kernel takes as the subvolume of the descriptor, so paths are
    // those of the later snapshot.
    btrfs_ioctl_ino_lookup_args way = {};
    way.objectid = directory;
    // A failed lookup leaves an empty path in the map, which a second call would return as known:
    // callers must stop at the first null.
    if (ioctl(after_, BTRFS_IOC_INO_LOOKUP, &way) != 0) return nullptr;
    known->second = "/" + std::string(way.name);
    return &known->second;
}

// What happened above the folder concerns it when the folder itself came or went with it.
void Comparison::tell(std::string path, What what, bool isDirectory) {
    if (!unseen_.empty() && path != unseen_ && isBelow(path, unseen_)) return;
    // With the folder "/a/b", a new "/a" is told as "/a/b" replaced, while a mere change of "/a"
    // is dropped.
    const bool isTree = isDirectory && what != What::changed;
    if (isBelow(path, folder_))
        found_.push_back({std::move(path), what, isDirectory});
    else if (isTree && isBelow(folder_, path))
        found_.push_back({std::string(folder_), What::replaced, true});
}

bool Comparison::children(int snapshot, std::uint64_t directory, Children& all) {
    // An index item holds a single name, unlike the items keyed by a name's hash, where several
    // can share one.
    const BtrfsRange entries{.firstType = BTRFS_DIR_INDEX_KEY,
                             .lastType = BTRFS_DIR_INDEX_KEY,
                             .firstObject = directory,
                             .lastObject = directory};
    return forEachItem(snapshot, entries, [&](const BtrfsItem& item) {
        btrfs_dir_item entry;
        if (!item.read(entry) || item.size < sizeof entry + entry.name_len) return;
        all[{item.data + sizeof entry, entry.name_len}] = {entry.location.objectid, entry.location.type,
                                                           entry.type == BTRFS_FT_DIR};
    });
}

bool Comparison::compareChildren(std::uint64_t directory) {
    const std::string* const path = pathOf(directory);
    if (!path) return false;
    // "/home/" is told as "/home", and the "/" of the top as "".
    tell(path->size() > 1 ? path->substr(0, path->size() - 1) : "", What::changed, true);
    Children old, now;
    if (!children(before_, directory, old) || !children(after_, directory, now)) return false;
    for (const auto& [name, child] : now) {
        // This loop finds what came or was replaced; what went is missing here and shows only in
        // the loop over the earlier snapshot.
        const auto was = old.find(name);
        if (was == old.end())
            tell(*path + name, What::came, child.isDirectory);
        else if (!was->second.isSameAs(child))
            tell(*path + name, What::replaced, child.isDirectory || was->second.isDirectory);
    }
    for (const auto& [name, child] : old)
        if (!now.contains(name)) tell(*path + name, What::went, child.isDirectory);
    return true;
}

// A file has as many as it has links.
bool Comparison::tellNames(std::uint64_t file) {
    // The callback returns nothing that could end the walk, so this remembers a failure and take
    // does no more after it.
    bool good = true;
    const auto take = [&](std::uint64_t directory, const char* name, std::size_t length) {
        const std::string* const path = good ? pathOf(directory) : nullptr;
        good = path != nullptr;
        if (good) tell(*path + std::string(name, length), What::changed, false);
    };
    const BtrfsRange names{.firstType = BTRFS_INODE_REF_KEY,
                           .lastType = BTRFS_INODE_EXTREF_KEY,
                           .firstObject = file,
                           .lastObject = file};
    return forEachItem(
               after_, names,
               [&](const BtrfsItem& item) {
                   const bool far = item.type == BTRFS_INODE_EXTREF_KEY;
                   const std::size_t head = far ? sizeof(btrfs_inode_extref) : sizeof(btrfs_inode_ref);
                   // One item can hold several links, each a head with its name right behind it: a
                   // plain head of 10 bytes and "a.txt" put the next link at 15.
                   for (std::size_t at = 0; at + head <= item.size;) {
                       btrfs_inode_extref longer = {};
                       btrfs_inode_ref link = {};
                       if (far ? !item.read(longer, at) : !item.read(link, at)) return;
                       const std::size_t length = far ? longer.name_len : link.name_len;
                       if (at + head + length > item.size) return;
                       // A plain reference has its directory in the offset of its key, an extended
                       // one in its own head.
                       take(far ? longer.parent_objectid : item.offset, item.data + at + head, length);
                       at += head + length;
                   }
               }) &&
           good;
}

DWORD Comparison::run(std::uint64_t last) {
    std::vector<Changed> changed;
    // With 100 as `last`, an inode made in 90 and written in 105 is kept, one made in 103 is left
    // to its directory, and one last written in 100 is passed over.
    const BtrfsRange written{.lastType = BTRFS_INODE_ITEM_KEY, .since = last + 1};
    bool good = forEachItem(after_, written, [&](const BtrfsItem& item) {
        btrfs_inode_item object;
        // Who came since then is told by the directory that it is in now.
        if (item.type == BTRFS_INODE_ITEM_KEY && item.read(object) && object.transid > last &&
            object.generation <= last)
            changed.push_back({item.objectId, S_ISDIR(object.mode)});
    });
    for (const Changed& one : changed)
        good = good && (one.isDirectory ? compareChildren(one.id) : tellNames(one.id));
    return good ? 0 : errorFromErrno(errno);
}

// A writable snapshot is refused, since it could change while it is being compared.
bool factsOf(const Descriptor& snapshot, btrfs_ioctl_get_subvol_info_args& facts) {
    // Some kernels answer 1 when all is well.
    return ioctl(snapshot.number(), BTRFS_IOC_GET_SUBVOL_INFO, &facts) >= 0 &&
           (facts.flags & BTRFS_ROOT_SUBVOL_RDONLY) != 0;
}

}  // namespace

DWORD subvolumeDifferences(const Descriptor& before, const Descriptor& after, const std::string& folder,
                           bool ofTop, std::vector<Difference>& found) {
    btrfs_ioctl_get_subvol_info_args old = {}, now = {};
    if (!factsOf(before, old) || !factsOf(after, now)) return ERROR_NOT_SUPPORTED;
    // Only the top of a file system may have no name of its own.
    const bool isNamed = std::ranges::any_of(now.parent_uuid, [](std::uint8_t byte) { return byte != 0; });
    // Subvolumes that are no snapshots have all zeros as their parent, so equal parents prove
    // nothing then, unless the caller says with `ofTop` that both are of the top.
    const bool ofOne = std::ranges::equal(old.parent_uuid, now.parent_uuid) && (isNamed || ofTop);
    // Snapshots given in the wrong order are refused, too: the earlier one must not have the later
    // transaction.
    if (!ofOne || old.otransid > now.otransid || !isReachedDirectly(after, folder))
        return ERROR_NOT_SUPPORTED;
    const std::string_view unseen = ofTop ? snapshotStore : std::string_view();
    return Comparison(before.number(), after.number(), folder, unseen, found).run(old.otransid);
}

}  // namespace zar
