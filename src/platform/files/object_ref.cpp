/*
 * Reads and sets the owner, mode, times and extended attributes of one object through whichever
 * way in it has: a path, an ordinary descriptor, or an O_PATH one. Calls that the kernel refuses
 * on an O_PATH descriptor go through its entry in /proc/self/fd instead. The setters work on the
 * descriptor alone and never look at path_. While a WithoutSpecialRights stands, they leave out
 * what would give a program rights of its own.
 */
#include "platform/files/object_ref.h"

#include <fcntl.h>
#include <limits.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <mutex>
#include <string_view>
#include <utility>

namespace zar {

static std::mutex losing;
static WithoutSpecialRights::Lost lost;  // under it

ObjectRef::Door ObjectRef::door() const {
    Door door;
    std::snprintf(door.path, sizeof door.path, "/proc/self/fd/%d", descriptor_);
    return door;
}

int ObjectRef::status(struct statx& facts, unsigned more) const {
    const unsigned wanted = STATX_BASIC_STATS | STATX_BTIME | more;
    if (path_) return statx(AT_FDCWD, path_, AT_SYMLINK_NOFOLLOW | AT_NO_AUTOMOUNT, wanted, &facts);
    return statx(descriptor_, "", AT_EMPTY_PATH | AT_SYMLINK_NOFOLLOW, wanted, &facts);
}

ssize_t ObjectRef::attribute(const char* name, void* value, std::size_t size) const {
    if (path_) return lgetxattr(path_, name, value, size);
    if (pathOnly_) return getxattr(door().path, name, value, size);
    return fgetxattr(descriptor_, name, value, size);
}

ssize_t ObjectRef::attributeNames(char* names, std::size_t size) const {
    if (path_) return llistxattr(path_, names, size);
    if (pathOnly_) return listxattr(door().path, names, size);
    return flistxattr(descriptor_, names, size);
}

// The kernel wants leave to write for a "user." attribute. An owner can give it to
// himself, and takes it back.
int ObjectRef::asOwner(auto&& change) const {
    struct statx facts;
    if (change() == 0) return 0;
    // With the owner's write bit already set the refusal has another cause, and changing the mode
    // would not help.
    if (errno != EACCES || status(facts) != 0 || facts.stx_mode & S_IWUSR) return -1;
    if (setMode((facts.stx_mode & 07777) | S_IWUSR) != 0) return -1;
    const int result = change();
    // Putting the mode back may overwrite errno, and the caller wants the reason of the change
    // itself.
    const int reason = errno;
    setMode(facts.stx_mode & 07777);
    errno = reason;
    return result;
}

int ObjectRef::setAttribute(const char* name, const void* value, std::size_t size) const {
    // Answers success though nothing is set, so the caller goes on as if it were.
    if (WithoutSpecialRights::stands() && name == std::string_view("security.capability")) return 0;
    return asOwner([&] {
        if (pathOnly_) return setxattr(door().path, name, value, size, 0);
        return fsetxattr(descriptor_, name, value, size, 0);
    });
}

int ObjectRef::removeAttribute(const char* name) const {
    return asOwner([&] {
        if (pathOnly_) return removexattr(door().path, name);
        return fremovexattr(descriptor_, name);
    });
}

int ObjectRef::setOwner(uid_t owner, gid_t group) const {
    return fchownat(descriptor_, "", owner, group, AT_EMPTY_PATH | AT_SYMLINK_NOFOLLOW);
}

int ObjectRef::setMode(mode_t mode) const {
    if (mode & (S_ISUID | S_ISGID) && WithoutSpecialRights::stands()) {
        struct statx facts;  // a folder only gives its group to what is made there
        // Mode 06755 becomes 0755 on a file and 02755 on a folder; when the status can't be had,
        // it counts as a file and loses both bits.
        const bool isFolder = status(facts) == 0 && S_ISDIR(facts.stx_mode);
        mode &= ~static_cast<mode_t>(isFolder ? S_ISUID : S_ISUID | S_ISGID);
    }
    return pathOnly_ ? chmod(door().path, mode) : fchmod(descriptor_, mode);
}

int ObjectRef::setTimes(const timespec* times) const {
    if (!pathOnly_) return futimens(descriptor_, times);
    if (utimensat(descriptor_, "", times, AT_EMPTY_PATH) == 0) return 0;
    // Kernels that don't take AT_EMPTY_PATH here answer EINVAL; the way through /proc does the
    // same there.
    return errno == EINVAL ? utimensat(AT_FDCWD, door().path, times, 0) : -1;
}

std::string ObjectRef::currentPath() const {
    if (path_) return path_;
    char path[PATH_MAX + 16];
    const ssize_t length = readlink(door().path, path, sizeof path);
    if (length <= 0 || length >= PATH_MAX) return {};
    std::string found(path, static_cast<std::size_t>(length));
    // The kernel marks a removed name in words; a file may really be called so.
    struct stat there, here;
    // Device and inode must both agree: the name may be gone, or belong to a newer object by now.
    const bool same = lstat(found.c_str(), &there) == 0 && fstat(descriptor_, &here) == 0 &&
                      there.st_dev == here.st_dev && there.st_ino == here.st_ino;
    return same ? found : std::string();
}

Descriptor ObjectRef::open() const {
    // O_NOFOLLOW is left out for the entry in /proc, which is itself a link that has to be
    // followed to reach the object.
    return Descriptor(path_ ? ::open(path_, O_PATH | O_NOFOLLOW | O_CLOEXEC)
                            : ::open(door().path, O_PATH | O_CLOEXEC));
}

void WithoutSpecialRights::lose(std::u16string_view program) {
    const std::lock_guard lock(losing);
    if (lost.count++ == 0) lost.first = program;
}

WithoutSpecialRights::Lost WithoutSpecialRights::takeLost() {
    const std::lock_guard lock(losing);
    return std::exchange(lost, {});
}

}  // namespace zar
