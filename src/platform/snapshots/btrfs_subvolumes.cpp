/*
 * Finds, opens, snapshots and deletes btrfs subvolumes through the kernel's calls. listSubvolumes
 * first collects where each subvolume hangs in its parent, and only then can findPath climb from
 * any of them to the top and put its path together. The other functions work on open descriptors,
 * and openIn turns a path into one without leaving the top.
 */
#include "platform/snapshots/btrfs_subvolumes.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <map>

#include "platform/errors.h"
#include "platform/names/guarded_open.h"
#include "platform/volumes/disks/btrfs_tree.h"

namespace zar {
namespace {

// One that can't be opened or asked counts as writable.
bool isReadOnly(const Descriptor& top, const std::string& path) {
    std::uint64_t flags = 0;
    const Descriptor subvolume = openIn(top, path);
    return subvolume.open() && ioctl(subvolume.number(), BTRFS_IOC_SUBVOL_GETFLAGS, &flags) == 0 &&
           flags & BTRFS_SUBVOL_RDONLY;
}

// Where a subvolume lies in the one that holds it.
struct Place {
    // The number of the holding subvolume, and of the directory in it that has the name.
    std::uint64_t parent, directory;
    std::string name;
};
using Places = std::map<std::uint64_t, Place>;  // by the numbers of the subvolumes

// Parents are resolved first, so the path grows from the top down: "c" in the directory "a/b" of
// the top gets "/", "a/b/" and "c". The depth ends a chain that never reaches the top.
bool findPath(const Descriptor& top, const Places& places, std::uint64_t id, std::string& path, int depth) {
    if (id == BTRFS_FS_TREE_OBJECTID) return true;
    const auto found = places.find(id);
    if (found == places.end() || depth > 100) return false;
    const Place& place = found->second;
    if (!findPath(top, places, place.parent, path, depth + 1)) return false;
    btrfs_ioctl_ino_lookup_args way = {};
    way.treeid = place.parent;
    way.objectid = place.directory;
    if (ioctl(top.number(), BTRFS_IOC_INO_LOOKUP, &way) != 0) return false;
    path += '/';
    path += way.name;  // with a slash at its end, unless it is the top
    path += place.name;
    return true;
}

}  // namespace

bool listSubvolumes(const Descriptor& top, std::vector<Subvolume>& found) {
    Places places;
    const BtrfsRange range{BTRFS_ROOT_TREE_OBJECTID, BTRFS_ROOT_BACKREF_KEY, BTRFS_ROOT_BACKREF_KEY};
    const bool good = forEachItem(top.number(), range, [&](const BtrfsItem& item) {
        btrfs_root_ref place;
        if (!item.read(place)) return;
        // The key of a back reference has the subvolume as its object and the parent as its
        // offset; the name fills the item behind the struct.
        places[item.objectId] = {
            item.offset, place.dirid, {item.data + sizeof place, item.size - sizeof place}};
    });
    if (!good) return false;
    // The top has no back reference, so it is added by hand; its empty path sorts first.
    found = {Subvolume()};
    // A subvolume whose path can't be found is left out, without failing the list.
    for (const auto& [id, place] : places)
        if (std::string path; findPath(top, places, id, path, 0))
            found.push_back({path, isReadOnly(top, path)});
    std::ranges::sort(found, {}, &Subvolume::path);
    return true;
}

Descriptor openIn(const Descriptor& top, std::string_view path) {
    // RESOLVE_BENEATH refuses absolute paths, so "/home" becomes "home".
    const std::string name = path.empty() ? "." : std::string(path.substr(path.front() == '/'));
    return openGuarded(top.number(), name, O_RDONLY | O_DIRECTORY, RESOLVE_BENEATH | RESOLVE_NO_SYMLINKS);
}

DWORD snapshotSubvolume(const Descriptor& source, const Descriptor& top, std::string_view to, bool readOnly) {
    if (!source.open()) return errorFromErrno(errno);
    const std::size_t slash = to.rfind('/');
    // For "/a/b" this opens "/a", and "b" becomes the name of the snapshot.
    const Descriptor target = openIn(top, to.substr(0, slash));
    if (!target.open()) return errorFromErrno(errno);
    btrfs_ioctl_vol_args_v2 wanted = {};
    wanted.fd = source.number();
    wanted.flags = readOnly ? BTRFS_SUBVOL_RDONLY : 0;
    to.copy(wanted.name, sizeof wanted.name - 1, slash + 1);
    return ioctl(target.number(), BTRFS_IOC_SNAP_CREATE_V2, &wanted) == 0 ? 0 : errorFromErrno(errno);
}

DWORD removeSubvolume(const Descriptor& folder, std::string_view name) {
    btrfs_ioctl_vol_args wanted = {};
    // The struct is zeroed and its last byte left alone, so the name stays terminated.
    name.copy(wanted.name, sizeof wanted.name - 1);
    const bool gone = ioctl(folder.number(), BTRFS_IOC_SNAP_DESTROY, &wanted) == 0 || errno == ENOENT;
    return gone ? 0 : errorFromErrno(errno);
}

}  // namespace zar
