// Moving and copying files, at once or when the engine starts next time.
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <filesystem>
#include <vector>

#include "platform/files/data_copy.h"
#include "platform/files/descriptor.h"
#include "platform/files/disk_sync.h"
#include "platform/files/extras.h"
#include "platform/files/files.h"
#include "platform/files/object_ref.h"
#include "platform/files/unfinished_files.h"
#include "platform/machine.h"
#include "platform/names/fences.h"
#include "platform/names/name_errors.h"
#include "platform/names/path_map.h"
#include "platform/streams/named_streams.h"
#include "platform/text/parts.h"
#include "platform/volumes/places_of_disks.h"

using namespace zar;

namespace {

// Lies in the machine's own files. keepForNextStart() adds entries to it, and
// applyPendingRenames() carries them out and leaves those that failed.
constexpr char pendingFile[] = "pending-renames";

// Asks for the name itself, so a link that leads nowhere exists, too. Any failure counts as not
// there.
bool exists(const char* path) {
    struct stat ignored;
    return lstat(path, &ignored) == 0;
}

// Streams and attributes; ACLs too when the copy takes the place of the original.
int copyAttributes(const ObjectRef& from, const ObjectRef& to, bool all) {
    std::string names;
    // A source without support for attributes has none to lose, so that is a success.
    if (const int failed = readAttributeNames(from, names)) return failed == ENOTSUP ? 0 : failed;
    // Linux allows no larger value of an attribute than this.
    std::vector<char> value(65536);
    for (std::string_view rest = names; !rest.empty();) {
        const std::string name(takePart(rest, '\0'));
        const bool protection = name.starts_with("system.") || name == securityAttribute;
        // Access lists and the security attribute go along only when everything is to be kept.
        // Capabilities need more: the file must be one for which givesRights() holds, else a copy
        // could hand out rights that nobody trusted has given.
        if ((protection && !all) || (name == "security.capability" && !givesRights(from))) continue;
        const ssize_t size = from.attribute(name.c_str(), value.data(), value.size());
        // An attribute that can't be read, perhaps because it has gone since the names were
        // listed, is left out and doesn't fail the copy.
        if (size < 0 || to.setAttribute(name.c_str(), value.data(), static_cast<std::size_t>(size)) == 0)
            continue;
        if (errno == ENOTSUP) {
            noticeNoAttributes();
            return 0;
        }
        // Labels of a security module belong to the place, not to the file.
        if (!name.starts_with("security.")) return errno;
    }
    return 0;
}

int renameToFree(const char* from, const char* to) {
    // The kernel looks and renames in one step, so a file that appears in between isn't
    // overwritten.
    if (renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) == 0) return 0;
    if (errno != EINVAL && errno != ENOSYS) return errno;
    // This file system can't promise it; look first.
    if (exists(to)) return EEXIST;
    if (rename(from, to) == 0) return 0;
    // Some disks, such as exFAT, say so of a name that they don't take.
    const std::string around = std::string(to).substr(0, std::string_view(to).rfind('/') + 1);
    // If the source is there and the folder of the target as well, ENOENT can only be about the
    // new name, and EINVAL says so. For /mnt/new the folder is asked for as "/mnt/.", for a bare
    // name as ".".
    return errno == ENOENT && exists(from) && exists((around + '.').c_str()) ? EINVAL : errno;
}

// Whether both paths end in the same entry of the same directory.
bool isSameName(std::string_view one, std::string_view other) {
    // Makes "/a/." and "b" of /a/b, and "." and "b" of a bare b. The dot gives stat() something to
    // ask where there is no folder in the path, and leads through a folder that is a link.
    const auto split = [](std::string_view path) {
        const std::size_t slash = path.rfind('/') + 1;
        return std::pair(std::string(path.substr(0, slash)) + ".", path.substr(slash));
    };
    const auto [oneParent, oneName] = split(one);
    const auto [otherParent, otherName] = split(other);
    struct stat a, b;
    return oneName == otherName && stat(oneParent.c_str(), &a) == 0 && stat(otherParent.c_str(), &b) == 0 &&
           a.st_dev == b.st_dev && a.st_ino == b.st_ino;
}

int renameOver(const char* from, const char* to) {
    // For two hard links of one file rename() does nothing and reports success, so the old name
    // has to be removed here. When both paths mean the very same entry it must stay, or renaming a
    // file to itself would delete it.
    if (rename(from, to) != 0) return errno;
    // The kernel leaves both names when they mean one file.
    if (!exists(from) || isSameName(from, to)) return 0;
    return unlink(from) == 0 ? 0 : errno;
}

// A copy that is finished or not there. Answers 0 or an errno. `lasts`: the original may go then.
int copyOpened(const Descriptor& source, const char* to, bool replace, bool all, bool lasts,
               const CopyNews& copied = {}) {
    struct stat facts;
    if (fstat(source.number(), &facts) != 0) return errno;
    // Folders, pipes and devices have no content to be copied this way.
    if (!S_ISREG(facts.st_mode)) return EACCES;

    // The copy gets its name when it is whole.
    std::string beside(to);
    beside.resize(beside.rfind('/') + 1);  // 0 when there is none
    beside += unfinishedFileName();
    // New and readable by its owner alone, until the rights of the original are set below. O_EXCL
    // refuses a name that is already there, even as a link.
    Descriptor target(::open(beside.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!target.open()) return errno;
    flock(target.number(), LOCK_EX | LOCK_NB);  // see holdUnfinishedFile()
    const ObjectRef old(source.number(), false), copy(target.number(), false);
    int failed =
        copyData(source.number(), target.number(), static_cast<std::uint64_t>(facts.st_size), copied);
    // The owner comes before attributes and mode, because Linux clears capabilities and set-ID
    // bits when a file changes hands. Who isn't root may not give files away, and EPERM is then no
    // failure.
    if (!failed && all && copy.setOwner(facts.st_uid, facts.st_gid) != 0 && errno != EPERM) failed = errno;
    if (!failed) failed = copyAttributes(old, copy, all);
    // Set-user-ID and set-group-ID go along only if the original really gives rights. With all,
    // 04755 stays so if it does and becomes 0755 if not; without all it becomes 0755 in both
    // cases.
    const mode_t counts = givesRights(old) ? 07777 : 01777;
    if (!failed && copy.setMode(facts.st_mode & (all ? counts : 0777)) != 0) failed = errno;
    // Set after the data is written, since writing would change the date again.
    const timespec times[2] = {facts.st_atim, facts.st_mtim};
    if (!failed && copy.setTimes(times) != 0) failed = errno;
    // Where the original is deleted afterwards, the data must be on the disk before, or a power
    // failure could take both.
    if (!failed && lasts && fsync(target.number()) != 0) failed = errno;
    // Some file systems report a failed write no sooner than at closing, so the copy gets its name
    // only after this.
    if (!target.close() && !failed) failed = EIO;
    if (!failed) failed = replace ? renameOver(beside.c_str(), to) : renameToFree(beside.c_str(), to);
    if (failed) unlink(beside.c_str());
    return failed;
}

int copyFile(const char* from, const char* to, bool replace, bool all) {
    struct stat facts;
    // O_NOFOLLOW makes a link fail with ELOOP, and it is then copied as a link. O_NONBLOCK keeps
    // the opening of a pipe from waiting for a writer; copyOpened() refuses it afterwards.
    const Descriptor source(::open(from, O_RDONLY | O_NOFOLLOW | O_CLOEXEC | O_NONBLOCK));
    if (!source.open() && errno != ELOOP) return errno;
    if (!source.open()) {
        char target[PATH_MAX];
        // readlink() writes no NUL at the end, so one byte is kept back for it.
        const ssize_t length = readlink(from, target, sizeof target - 1);
        if (length < 0) return errno;
        target[length] = 0;
        // symlink() replaces nothing, so the old name has to go first. If it can't be removed, the
        // next call fails with EEXIST.
        if (replace) unlink(to);
        if (symlink(target, to) != 0) return errno;
        if (!all || lstat(from, &facts) != 0) return 0;
        // Whoever may change names there can put a file in its place, to get that.
        const Descriptor made(::open(to, O_PATH | O_NOFOLLOW | O_CLOEXEC));
        struct stat there {};
        if (!made.open() || fstat(made.number(), &there) != 0) return errno;
        if (!S_ISLNK(there.st_mode)) return EBUSY;
        const bool isGiven = ObjectRef(made.number(), true).setOwner(facts.st_uid, facts.st_gid) == 0;
        return isGiven || errno == EPERM ? 0 : errno;
    }
    // Who asks for everything may delete the original next, as move() does, so the copy is then
    // brought to the disk, too.
    return copyOpened(source, to, replace, all, all);
}

// Answers 0 or a Win32 code.
DWORD move(const LinuxPath& from, const LinuxPath& to, DWORD flags) {
    const bool replace = flags & MOVEFILE_REPLACE_EXISTING;
    if (const DWORD refused = refuseRename(from.c_str())) return refused;
    if (replace)
        if (const DWORD refused = refuseRemoval(to.c_str())) return refused;
    int failed = replace ? renameOver(from.c_str(), to.c_str()) : renameToFree(from.c_str(), to.c_str());
    // rename() can't cross from one file system to another. Then a full copy takes the place of
    // the move, if the caller allows it.
    if (failed == EXDEV && flags & MOVEFILE_COPY_ALLOWED) {
        failed = copyFile(from.c_str(), to.c_str(), replace, true);
        // The new name has to be on the disk before the old one is removed.
        if (!failed) syncNames(std::filesystem::path(to.c_str()).parent_path());
        // If the original can't be removed, the copy is taken away again, so that a failed move
        // doesn't leave two files.
        if (!failed && unlink(from.c_str()) != 0) {
            failed = errno;
            unlink(to.c_str());
        }
    }
    if (failed == ENOTEMPTY && !replace) return ERROR_ALREADY_EXISTS;
    if (failed == EISDIR || failed == EXDEV) return ERROR_ACCESS_DENIED;
    // If the source is there, the folder of the target must be what is missing. Otherwise
    // nameError() finds the code that fits the source.
    if (failed == ENOENT) return exists(from.c_str()) ? ERROR_PATH_NOT_FOUND : nameError(from, ENOENT);
    return errorFromErrno(failed);
}

// One entry: two absolute paths and the flags, each ended by NUL. An empty second
// path means deletion.
DWORD keepForNextStart(std::string_view from, std::string_view to, DWORD flags) {
    const Machine* machine = current<Machine>();
    if (!machine) return ERROR_NOT_SUPPORTED;
    std::string record;
    // The next start may happen in another folder, so a relative path gets the present one in
    // front. An empty second path stays empty, since that means deletion. Moving /a to /b gives
    // /a, NUL, /b, NUL, the flags as a decimal number, NUL.
    for (const std::string_view path : {from, to}) {
        if (!path.empty() && path.front() != '/') {
            char here[PATH_MAX];
            if (!getcwd(here, sizeof here)) return errorFromErrno(errno);
            record += std::string(here) + "/";
        }
        (record += path) += '\0';
    }
    (record += std::to_string(flags & ~MOVEFILE_DELAY_UNTIL_REBOOT)) += '\0';
    // Taken before the file is opened. applyPendingRenames() reads and replaces the file under the
    // same lock, and an entry added in between would be lost.
    const Descriptor others = lockOf(machine->file(pendingFile));
    // O_DSYNC has the entry on the disk when the write returns, so a success that is reported
    // outlasts a crash. O_APPEND puts it after the entries of others.
    const Descriptor file(::open(machine->file(pendingFile).c_str(),
                                 O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | O_NOFOLLOW | O_DSYNC, 0600));
    DWORD count = 0;
    if (!file.open()) return errorFromErrno(errno);
    return file.write({reinterpret_cast<const BYTE*>(record.data()), record.size()}, count) ? 0
                                                                                            : GetLastError();
}

// What is gone already counts as done. A folder is removed only if it is empty, since rmdir()
// refuses others.
int removeNow(const char* path) {
    if (unlink(path) == 0 || errno == ENOENT) return 0;
    return errno == EISDIR && rmdir(path) == 0 ? 0 : errno;
}

// What is to be done, and where, may have been changed since by whoever the folders belong to.
int carryOut(const std::string& from, const std::string& to, bool replace) {
    // The kept paths go through the path map again and are opened with links refused, as for a
    // move that is done at once. A path that has vanished gives ENOENT, which lets the caller
    // forget the entry; any other refusal gives EACCES, and it is kept.
    const LinuxPath source(pathMap().toWindows(from), Folder::Links::refuse);
    if (source.error()) return source.error() == ERROR_PATH_NOT_FOUND ? ENOENT : EACCES;
    if (to.empty()) return removeNow(source.c_str());
    const LinuxPath target(pathMap().toWindows(to), Folder::Links::refuse);
    if (target.error()) return target.error() == ERROR_PATH_NOT_FOUND ? ENOENT : EACCES;
    return replace ? renameOver(source.c_str(), target.c_str())
                   : renameToFree(source.c_str(), target.c_str());
}

}  // namespace

BOOL MoveFileW(const WCHAR* from, const WCHAR* to) {
    return MoveFileExW(from, to, MOVEFILE_COPY_ALLOWED);
}

BOOL MoveFileExW(const WCHAR* from, const WCHAR* to, DWORD flags) {
    const bool later = flags & MOVEFILE_DELAY_UNTIL_REBOOT;
    // For later, nothing is moved yet and links may be followed. carryOut() refuses them when the
    // time comes.
    const Folder::Links links = later ? Folder::Links::follow : Folder::Links::refuse;
    const LinuxPath source(from, links);
    if (source.error()) return failWith(source.error());
    // Without a target the file is to be deleted, which is possible only at the next start.
    if (!to) {
        const DWORD error = later ? keepForNextStart(source.view(), "", flags) : ERROR_INVALID_PARAMETER;
        return error == 0 || failWith(error);
    }
    const LinuxPath target(to, links);
    if (target.error()) return failWith(target.error());
    if (later && (source.isShortened() || target.isShortened())) return failWith(ERROR_FILENAME_EXCED_RANGE);
    const DWORD error =
        later ? keepForNextStart(source.view(), target.view(), flags) : move(source, target, flags);
    return error == 0 || failWith(error);
}

BOOL CopyFileW(const WCHAR* from, const WCHAR* to, BOOL failIfExists) {
    // The source may be reached through links, but the copy is not written through one that is
    // refused.
    const LinuxPath source(from), target(to, Folder::Links::refuse);
    if (source.error() || target.error()) return failWith(source.error() ? source.error() : target.error());
    if (!failIfExists && exists(target.c_str()))
        if (const DWORD refused = refuseRemoval(target.c_str())) return failWith(refused);
    // A plain copy takes streams and permission bits along, but not the owner or the access lists,
    // and isn't forced to the disk.
    const int failed = copyFile(source.c_str(), target.c_str(), !failIfExists, false);
    // ENOENT may come from either side: if the source is there, the target's path is at fault.
    if (failed == ENOENT) return failWith(nameError(exists(source.c_str()) ? target : source, ENOENT));
    if (failed == EEXIST) return failWith(ERROR_FILE_EXISTS);
    return failed == 0 || failWith(errorFromErrno(failed));
}

namespace zar {

int copyWithAll(const char* from, const char* to) {
    return copyFile(from, to, false, true);
}
int copyWithAll(const Descriptor& from, const char* to, const CopyNews& copied) {
    // The original stays in this case, so the copy is complete in its attributes but isn't waited
    // for on the disk.
    return copyOpened(from, to, false, true, false, copied);
}
int copyAttributes(const ObjectRef& from, const ObjectRef& to) {
    // The :: is needed: inside zar the plain name would find only the functions of this namespace,
    // and none of them takes three arguments.
    return ::copyAttributes(from, to, true);
}

unsigned applyPendingRenames() {
    const Machine* machine = current<Machine>();
    std::string text;
    struct stat facts;
    // The entries are carried out with the rights of this process, so a file that belongs to
    // somebody who isn't trusted is ignored. A link is judged by its own owner, not by that of its
    // target.
    if (!machine || lstat(machine->file(pendingFile).c_str(), &facts) != 0 || !isTrusted(facts.st_uid))
        return 0;
    // Held until the end, so that nothing is added between reading the entries and writing back
    // the rest.
    const Descriptor others = lockOf(machine->file(pendingFile));
    if (readWholeFile(machine->file(pendingFile), text) != 0) return 0;
    std::string kept;
    unsigned failures = 0;
    for (std::size_t at = 0; at < text.size();) {
        std::string fields[3];
        const std::size_t start = at;
        for (std::string& field : fields) {
            const std::size_t end = std::min(text.find('\0', at), text.size());
            field = text.substr(at, end - at);
            at = end + 1;
        }
        if (at > text.size()) break;  // cut off by a kill: nobody was told that it was kept
        const bool replace = std::strtoul(fields[2].c_str(), nullptr, 10) & MOVEFILE_REPLACE_EXISTING;
        const int failed = carryOut(fields[0], fields[1], replace);
        // If what was to be moved is gone, or a folder on the way, trying again at each start
        // would not help, so the entry is dropped.
        if (failed == 0 || failed == ENOENT) continue;
        ++failures;
        // Kept byte for byte, with its NULs, so the next start reads it as this one did.
        kept += text.substr(start, at - start);
    }
    // With nothing left the file goes, and the next start finds no work. Otherwise the failed
    // entries replace the old list, without those that are done.
    if (kept.empty()) {
        unlink(machine->file(pendingFile).c_str());
    } else {
        replaceFile(machine->file(pendingFile), kept, 0600);
    }
    return failures;
}

}  // namespace zar
