/*
 * Copies a tree object by object, working from open descriptors instead of whole paths. add()
 * notes the disk it starts on, and copy() then chooses by type: folders go through copyFolder(),
 * which calls copy() for each thing inside, files through copyFile(), and links, pipes and devices
 * are made on the spot. describe() gives folders and these special objects their owner,
 * attributes, mode and dates once they are complete. names_ lasts as long as the object, so hard
 * links are found again across several calls of add().
 */
#include "platform/files/tree_copy.h"

#include <fcntl.h>
#include <limits.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <system_error>

#include "platform/files/data_copy.h"
#include "platform/files/names_in.h"
#include "platform/files/new_folder.h"
#include "platform/files/object_ref.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/places_of_disks.h"

namespace zar {
namespace {

constexpr int byName = O_PATH | O_NOFOLLOW | O_CLOEXEC;

const char* nameIn(const std::string& path) {
    // Without a slash rfind gives npos, and npos + 1 is 0: the whole path is the name.
    return path.c_str() + path.rfind('/') + 1;
}

// Comes last: a folder may forbid to write into it, and each change of a name dates it anew.
int describe(const Descriptor& object, const Descriptor& copy) {
    const ObjectRef from(object.number(), true), to(copy.number(), true);
    struct statx facts;
    if (from.status(facts) != 0) return errno;
    countAsOthers(facts, from);
    // Who may not give files away keeps the copy as their own. The owner comes before the mode,
    // because a change of owner can clear the set-user and set-group bits.
    if (to.setOwner(facts.stx_uid, facts.stx_gid) != 0 && errno != EPERM) return errno;
    if (const int failed = copyAttributes(from, to)) return failed;
    // A symbolic link has no mode of its own to set on Linux.
    if (!S_ISLNK(facts.stx_mode) && to.setMode(facts.stx_mode & 07777) != 0) return errno;
    const timespec times[2] = {{facts.stx_atime.tv_sec, facts.stx_atime.tv_nsec},
                               {facts.stx_mtime.tv_sec, facts.stx_mtime.tv_nsec}};
    return to.setTimes(times) == 0 ? 0 : errno;
}

}  // namespace

int TreeCopy::add(const Descriptor& object, const std::string& name, std::string_view without) {
    struct stat facts;
    if (fstat(object.number(), &facts) != 0) return errno;
    disk_ = facts.st_dev;
    return copy(object, to_, name, without);
}

int TreeCopy::copy(const Descriptor& object, const Descriptor& in, const std::string& path,
                   std::string_view without) {
    // Asked once for each object, before anything is made for it.
    if (goesOn_ && !goesOn_()) return ECANCELED;
    struct stat facts;
    if (fstat(object.number(), &facts) != 0) return errno;
    if (S_ISDIR(facts.st_mode)) return copyFolder(object, in, path, without);
    if (S_ISREG(facts.st_mode)) return copyFile(object, in, path);

    const char* const name = nameIn(path);
    if (S_ISLNK(facts.st_mode)) {
        char target[PATH_MAX];
        // The empty name reads the link that the descriptor itself stands for. readlinkat adds no
        // zero at the end, hence the byte kept free for it.
        const ssize_t length = readlinkat(object.number(), "", target, sizeof target - 1);
        if (length < 0) return errno;
        target[length] = 0;
        if (symlinkat(target, in.number(), name) != 0) return errno;
    } else {
        const bool isDevice = S_ISBLK(facts.st_mode) || S_ISCHR(facts.st_mode);
        // A device that is refused here is left out and does not end the copy.
        if (isDevice && !givesRights(ObjectRef(object.number(), true))) return 0;
        // Only the type and the owner's read and write bits for now; describe() sets the real
        // mode.
        if (mknodat(in.number(), name, (facts.st_mode & S_IFMT) | S_IRUSR | S_IWUSR, facts.st_rdev) != 0)
            return errno;
    }
    const Descriptor made(openat(in.number(), name, byName));
    return made.open() ? describe(object, made) : errno;
}

int TreeCopy::copyFolder(const Descriptor& object, const Descriptor& in, const std::string& path,
                         std::string_view without) {
    struct stat facts;
    // The copy must be open for writing while it is filled, even where the original has 0500. Its
    // real mode follows at the end.
    const Descriptor made = makeFolder(in.number(), nameIn(path), S_IRWXU);
    if (!made.open() || fstat(object.number(), &facts) != 0) return errno;
    std::error_code error;
    // With stayEmpty, a folder on another disk than the one add() began on is still made and
    // described, but nothing in it is copied.
    if (mounts_ == Mounts::comeAlong || facts.st_dev == disk_)
        for (const std::string& name : namesIn(object.path(), error)) {
            if (name == without || (areSomeLeftToUsers() && isLeftToUser(object.number(), name.c_str())))
                continue;
            const Descriptor inside(openat(object.number(), name.c_str(), byName));
            // The empty last argument makes the exception hold for the top folder alone: the same
            // name further down is copied.
            const int failed = inside.open() ? copy(inside, made, path + '/' + name, {}) : errno;
            if (failed && failed != ENOENT) return failed;
        }
    return error ? error.value() : describe(object, made);
}

int TreeCopy::copyFile(const Descriptor& object, const Descriptor& in, const std::string& path) {
    const char* const name = nameIn(path);
    constexpr int how = O_RDONLY | O_NONBLOCK | O_CLOEXEC;
    Descriptor source(::open(object.path().c_str(), how | O_NOATIME));
    // Reading should not change the date of last access, but only the owner or a privileged
    // process may ask for that. Others get EPERM and read in the usual way.
    if (!source.open() && errno == EPERM) source = Descriptor(::open(object.path().c_str(), how));
    struct stat facts {};
    if (!source.open() || fstat(source.number(), &facts) != 0) return errno;
    if (facts.st_nlink > 1) {
        // The first name of a file is remembered as a path below to_, and later names become links
        // to it: once "copy/open/a" is there, "copy/closed/c" is linked and its content not copied
        // again.
        const auto [known, isNew] = names_.try_emplace({facts.st_dev, facts.st_ino}, path);
        if (!isNew && linkat(to_.number(), known->second.c_str(), in.number(), name, 0) == 0) return 0;
        // When no link can be made, the content is copied once more, and the names that follow are
        // linked to this newer copy.
        known->second = path;  // the other one has as many names as a file can have
    }
    const std::string to = in.path() + '/' + name;
    return copyWithAll(source, to.c_str(), [&](std::uint64_t) { return !goesOn_ || goesOn_(); });
}

}  // namespace zar
