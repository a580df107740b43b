#include "platform/files/new_folder.h"

#include <fcntl.h>
#include <stdio.h>
#include <sys/file.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <time.h>
#include <unistd.h>

#include <cerrno>
#include <string>

#include "platform/errors.h"
#include "platform/files/file_facts.h"
#include "platform/files/files.h"
#include "platform/files/unfinished_files.h"
#include "platform/files/unnamed_file.h"
#include "platform/names/path_map.h"
#include "platform/security/changed_security.h"
#include "platform/security/posix_security.h"
#include "platform/volumes/mounts.h"

namespace zar {
namespace {

Descriptor openIn(int folder, const char* name) {
    return Descriptor(openat(folder, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

bool isOwn(const struct statx& facts) {
    return facts.stx_uid == static_cast<uid_t>(setfsuid(static_cast<uid_t>(-1)));  // asks, and sets nothing
}

// One that is older, or somebody else's, is not the one that was made. Another restore may have made its own
// at the same moment: that is locked, or has its first mode no more.
bool isNew(const Descriptor& folder, const timespec& begun, mode_t first) {
    struct statx facts {};
    if (flock(folder.number(), LOCK_EX | LOCK_NB) != 0 ||
        statx(folder.number(), "", AT_EMPTY_PATH, STATX_BASIC_STATS | STATX_BTIME, &facts) != 0)
        return false;
    const timespec made{facts.stx_btime.tv_sec, facts.stx_btime.tv_nsec};
    const mode_t mode = facts.stx_mode & 07777;
    return isOwn(facts) && facts.stx_mask & STATX_BTIME && !isLater(begun, made) &&
           ((first & S_IWUSR) != 0 ||
            ((mode & S_IWUSR) == 0 && fchmod(folder.number(), mode | S_IWUSR) == 0));
}

// Not every disk tells when something was made, or by our clock. Inside a closed folder nobody exchanges
// names, whichever closed one it is: the new one gets its place from there.
Descriptor makeByClosed(int in, const char* name, mode_t mode) {
    const std::string aside = unfinishedFileName();
    if (mkdirat(in, aside.c_str(), S_IRWXU) != 0) return {};
    const Descriptor closed = openIn(in, aside.c_str());
    struct statx facts {};
    Descriptor made;
    errno = EBUSY;
    if (closed.open() && statx(closed.number(), "", AT_EMPTY_PATH, STATX_BASIC_STATS, &facts) == 0 &&
        isOwn(facts) && (facts.stx_mode & (S_IRWXG | S_IRWXO)) == 0 &&
        mkdirat(closed.number(), aside.c_str(), mode) == 0) {
        made = openIn(closed.number(), aside.c_str());
        const auto moves = [&](unsigned how) {
            return renameat2(closed.number(), aside.c_str(), in, name, how) == 0;
        };
        // Programs that serve file systems may know no such rule. What goes for it is empty, at most.
        if (made.open() && !moves(RENAME_NOREPLACE) && (errno != EINVAL || !moves(0))) {
            const int reason = errno;
            unlinkat(closed.number(), aside.c_str(), AT_REMOVEDIR);
            made.close();
            errno = reason;
        }
    }
    const int reason = errno;
    unlinkat(in, aside.c_str(), AT_REMOVEDIR);
    errno = reason;
    return made;
}

}  // namespace

bool keepsRights(int folder) {
    const Descriptor tried =
        scratchFileIn(folder == AT_FDCWD ? "." : "/proc/self/fd/" + std::to_string(folder));
    struct statx facts {};
    return !tried.open() || statx(tried.number(), "", AT_EMPTY_PATH, STATX_UID | STATX_MODE, &facts) != 0 ||
           (isOwn(facts) && (facts.stx_mode & (S_IRWXG | S_IRWXO)) == 0);
}

Descriptor makeFolder(int in, const char* name, mode_t mode) {
    timespec begun{};
    clock_gettime(CLOCK_REALTIME_COARSE, &begun);  // as the kernel dates what it makes
    // It can be written to once it is known to be the new one: by that others differ from it. Who isn't root
    // could lose the folder's group by a change of its mode.
    const mode_t first = geteuid() == 0 ? mode & ~mode_t{S_IWUSR} : mode;
    if (mkdirat(in, name, first) != 0) {
        struct stat around {};
        // Some disks, such as exFAT, say so of a name that they don't take.
        if (errno == ENOENT && in != AT_FDCWD && fstat(in, &around) == 0 && around.st_nlink > 0)
            errno = fileSystemKind(in) == FileSystemKind::pseudo ? ENOENT : EINVAL;
        return {};
    }
    Descriptor made = openIn(in, name);
    if (made.open() && (isNew(made, begun, first) || !keepsRights(in))) return made;
    unlinkat(in, name, AT_REMOVEDIR);
    return makeByClosed(in, name, mode);
}

Descriptor makeFolder(int in, const char* name, SecurityBytes protection, DWORD& error) {
    // Sticky from its first moment on, if it is to be: that tells a restore's unfinished folder.
    const bool isGuarded = !protection.empty();
    const mode_t mode = isGuarded ? S_IRWXU | (modeOfSecurity(protection) & S_ISVTX) : 0777;
    Descriptor made = makeFolder(in, name, mode);
    error = made.open() ? 0 : errorFromErrno(errno);
    if (!error && isGuarded) error = protectNew(ObjectRef(made.number(), false), protection);
    if (!error) return made;
    if (made.open()) unlinkat(in, name, AT_REMOVEDIR);
    return {};
}

FolderPtr makeFolder(const Folder& in, std::u16string_view name, SecurityBytes protection, DWORD& error) {
    std::string own;
    error = appendLinuxName(own, name) ? 0 : ERROR_INVALID_NAME;
    const Descriptor made = error ? Descriptor() : makeFolder(in.number(), own.c_str(), protection, error);
    if (error == ERROR_FILE_NOT_FOUND) error = ERROR_PATH_NOT_FOUND;  // the one around it was removed
    if (error) return nullptr;
    struct stat facts {};
    FolderPtr folder = in.enter(name, {}, error);
    const bool isIt = folder && fstat(made.number(), &facts) == 0 && folder->facts().stx_ino == facts.st_ino;
    if (folder && !isIt) error = ERROR_FILE_INVALID;
    return isIt ? folder : nullptr;
}

}  // namespace zar
