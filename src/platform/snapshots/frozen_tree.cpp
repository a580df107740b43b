#include "platform/snapshots/frozen_tree.h"

#include <fcntl.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <new>
#include <ranges>
#include <thread>

#include "platform/errors.h"
#include "platform/names/guarded_open.h"
#include "platform/names/path_map.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/private_mounts.h"

namespace zar {
namespace {

DWORD failed() {
    return errno == EPERM ? ERROR_PRIVILEGE_NOT_HELD : errorFromErrno(errno);
}

// What is shown gives nobody rights that he had not: whoever made it may have put programs of root's there.
constexpr unsigned toBeSeen = MOUNT_ATTR_RDONLY | MOUNT_ATTR_NOSUID | MOUNT_ATTR_NODEV;

DWORD attach(const Descriptor& mount, const std::string& at) {
    const Descriptor spot = LinuxPath(at, Folder::Links::refuse).openFolder();
    constexpr unsigned both = MOVE_MOUNT_F_EMPTY_PATH | MOVE_MOUNT_T_EMPTY_PATH;
    return spot.open() && move_mount(mount.number(), "", spot.number(), "", both) == 0 ? 0 : failed();
}

// A mount table belongs to a thread, so a thread is made for it. It answers for what `work` did.
DWORD withOwnMounts(const std::function<DWORD()>& work) {
    DWORD result = 0;
    std::thread([&] {
        try {
            // What others unmount shall not stay busy because of this copy of their table.
            const bool left =
                unshare(CLONE_NEWNS) == 0 && mount("", "/", "", MS_REC | MS_SLAVE, nullptr) == 0;
            result = left ? work() : failed();
        } catch (const std::bad_alloc&) {
            result = ERROR_NOT_ENOUGH_MEMORY;
        }
    }).join();
    return result;
}

}  // namespace

// What this copy of the table has of disks would keep them busy where nobody tells it that they were
// unmounted: in containers, and on machines without systemd. The tree, and what it hangs on, stays.
static void letGoOfPrivateMounts(const std::string& spot) {
    for (const std::string& at : privateMountsOfDisks())
        if (!isBelow(spot, at) && !isBelow(at, spot))
            static_cast<void>(umount2(at.c_str(), MNT_DETACH | UMOUNT_NOFOLLOW));
}

DWORD FrozenTree::make(const std::string& spot, const std::function<DWORD()>& build) {
    return withOwnMounts([&]() -> DWORD {
        if (const DWORD error = build()) return error;
        letGoOfPrivateMounts(spot);
        root_ = Descriptor(::open(spot.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (!root_.open()) return failed();
        table_ = Descriptor(::open("/proc/thread-self/ns/mnt", O_RDONLY | O_CLOEXEC));
        if (!table_.open()) return failed();
        return 0;
    });
}

std::string FrozenTree::directory() const {
    return root_.path() + "/.";  // the tree, and not the link to it
}

DWORD mountLive(const std::string& from, const std::string& at) {
    // A snapshot may have been taken while somebody had put a link in a folder's place.
    const LinuxPath place(from.empty() ? "/" : std::string_view(from), Folder::Links::refuse);
    if (place.error()) return place.error();
    constexpr unsigned how = OPEN_TREE_CLONE | OPEN_TREE_CLOEXEC | AT_NO_AUTOMOUNT | AT_SYMLINK_NOFOLLOW;
    const Descriptor copy(open_tree(place.folder(), place.name(), how));
    if (!copy.open()) return failed();
    mount_attr attributes = {};
    attributes.attr_set = toBeSeen;
    if (mount_setattr(copy.number(), "", AT_EMPTY_PATH, &attributes, sizeof attributes) != 0) return failed();
    return attach(copy, at);
}

Descriptor newMount(const NewMount& mount) {
    const Descriptor context(fsopen(mount.type.c_str(), FSOPEN_CLOEXEC));
    const auto set = [&](const std::string& key, const std::string& value) {
        return fsconfig(context.number(), FSCONFIG_SET_STRING, key.c_str(), value.c_str(), 0) == 0;
    };
    const auto setFlag = [&](const char* flag) {
        return fsconfig(context.number(), FSCONFIG_SET_FLAG, flag, nullptr, 0) == 0;
    };
    if (!context.open()) return {};
    const bool good =
        set("source", mount.source) && (!mount.isQuiet || setFlag("ro")) &&
        std::ranges::all_of(mount.options, [&](const auto& one) { return set(one.first, one.second); }) &&
        // Its superblock may want this computer to halt at an error.
        (mount.type != "ext4" || set("errors", mount.readOnly ? "continue" : "remount-ro")) &&
        // The volume that it is a copy of may be mounted, too.
        (mount.type != "xfs" || setFlag("nouuid")) &&
        fsconfig(context.number(), FSCONFIG_CMD_CREATE, nullptr, nullptr, 0) == 0;
    if (!good && errno == ENODEV) errno = ENXIO;  // the device is missing: this kind of file system is known
    if (!good) return {};
    const unsigned how = mount.readOnly ? toBeSeen : toBeSeen & ~unsigned{MOUNT_ATTR_RDONLY};
    return Descriptor(fsmount(context.number(), FSMOUNT_CLOEXEC, how));
}

Descriptor openNewMount(const NewMount& mount) {
    const Descriptor made = newMount(mount);  // a mere place, good for no request
    return Descriptor(openat(made.number(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}

DWORD mountNew(const NewMount& mount, const std::string& at) {
    const Descriptor made = newMount(mount);
    return made.open() ? attach(made, at) : failed();
}

DWORD showOnly(const std::string& at) {
    const Descriptor top = LinuxPath(at, Folder::Links::refuse).openFolder();
    mount_attr attributes = {};
    attributes.attr_set = toBeSeen;
    constexpr unsigned all = AT_EMPTY_PATH | AT_RECURSIVE;
    return top.open() && mount_setattr(top.number(), "", all, &attributes, sizeof attributes) == 0 ? 0
                                                                                                   : failed();
}

Descriptor copyOfTree(const std::string& at, unsigned how) {
    const Descriptor top = LinuxPath(at, Folder::Links::refuse).openFolder();
    return Descriptor(open_tree(top.number(), "", OPEN_TREE_CLONE | OPEN_TREE_CLOEXEC | AT_EMPTY_PATH | how));
}

DWORD closeToOthers(const std::string& at) {
    const Descriptor shown = copyOfTree(at);
    if (!shown.open()) return failed();
    Descriptor joined;
    const DWORD error = withOwnMounts([&]() -> DWORD {
        // Relative names, which can't be taken for more: the folder may be called "a:b".
        const DWORD failure = mountNew({"tmpfs", "tmpfs", {{"mode", "0700"}}, false}, at);
        if (failure || fchdir(LinuxPath(at, Folder::Links::refuse).openFolder().number()) != 0 ||
            mkdir("top", 0700) != 0 || mkdir("shown", 0700) != 0 ||
            move_mount(shown.number(), "", AT_FDCWD, "shown", MOVE_MOUNT_F_EMPTY_PATH) != 0)
            return failure ? failure : failed();
        joined = newMount({"overlay", "then", {{"lowerdir", "top:shown"}}});
        return joined.open() ? 0 : ERROR_NOT_SUPPORTED;
    });
    return error ? error : attach(joined, at);
}

DWORD unmount(const std::string& at) {
    const LinuxPath place(at, Folder::Links::refuse);
    return !place.error() && umount2(place.c_str(), MNT_DETACH | UMOUNT_NOFOLLOW) == 0 ? 0 : failed();
}

DWORD unmountAll(const std::string& at) {
    const DWORD error = unmount(at);
    while (!error && unmount(at) == 0) continue;
    return error;
}

bool isReachedDirectly(const Descriptor& top, const std::string& folder) {
    return openGuarded(top.number(), folder.empty() ? "." : folder.substr(1), O_PATH | O_DIRECTORY,
                       RESOLVE_NO_SYMLINKS | RESOLVE_BENEATH)
        .open();
}

}  // namespace zar
