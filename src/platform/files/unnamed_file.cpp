/*
 * Makes files that have no name at first, with O_TMPFILE, and links them into a folder later.
 * createUnnamedFile marks its object as new, and giveName takes the mark away once the link has
 * worked. scratchFileIn goes its own way: it gives a bare descriptor, not a handle that giveName
 * could take.
 */
#include "platform/files/unnamed_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <utility>

#include "platform/files/files.h"
#include "platform/files/folder.h"
#include "platform/files/open_file.h"
#include "platform/names/name_errors.h"
#include "platform/names/path_map.h"

namespace zar {

HANDLE createUnnamedFile(const Folder& folder, DWORD access) {
    const auto fail = [](DWORD code) {
        SetLastError(code);
        return INVALID_HANDLE_VALUE;
    };
    const mode_t mode = access & WRITE_DAC ? 0600 : 0666;
    Descriptor file(openat(folder.number(), ".", O_TMPFILE | O_RDWR | O_CLOEXEC, mode));
    if (!file.open()) {
        const int reason = errno;
        // A folder that was removed while it is open has no links left, which tells it from other
        // failures. fstat may change errno, so the first reason is put back before it is judged.
        struct stat facts {};
        if (fstat(folder.number(), &facts) == 0 && facts.st_nlink == 0) return fail(ERROR_PATH_NOT_FOUND);
        errno = reason;
        const bool unknown = errno == EOPNOTSUPP || errno == EISDIR || errno == EINVAL;
        if (unknown) return fail(ERROR_NOT_SUPPORTED);
        return fail(errorFromErrno(errno));
    }
    auto made = std::make_shared<DiskFile>(std::move(file), false, S_IFREG);
    made->isNew(true);
    const HANDLE handle = openHandle(std::move(made));
    return handle ? handle : INVALID_HANDLE_VALUE;
}

Descriptor scratchFileIn(const std::string& folder) {
    Descriptor file(::open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600));
    // Where O_TMPFILE is not known, a named file is made and unlinked at once; its descriptor
    // keeps it alive. Other errors go to the caller as they are.
    if (file.open() || (errno != EOPNOTSUPP && errno != EISDIR)) return file;
    std::string name = folder + "/.XXXXXX";  // sticks and shares
    file = Descriptor(mkostemp(name.data(), O_CLOEXEC));
    if (file.open()) (void)unlink(name.c_str());
    return file;
}

DWORD giveName(HANDLE file, std::u16string_view name) {
    DiskFile* const object = objectOf<DiskFile>(file);
    if (!object) return GetLastError();
    const LinuxPath path(name, Folder::Links::refuse);
    if (path.error()) return path.error();
    // 14 characters, at most 11 of a number and the terminator need 26.
    char opened[32];
    std::snprintf(opened, sizeof opened, "/proc/self/fd/%d", object->descriptor());
    // Not every kernel lets everybody do it the short way.
    const bool isNamed =
        linkat(object->descriptor(), "", AT_FDCWD, path.c_str(), AT_EMPTY_PATH) == 0 ||
        (errno != EEXIST && linkat(AT_FDCWD, opened, AT_FDCWD, path.c_str(), AT_SYMLINK_FOLLOW) == 0);
    if (isNamed) object->isNew(false);
    if (isNamed) return 0;
    // linkat does not replace what is there, so the file that has the name stays as it was.
    return errno == EEXIST   ? ERROR_ALREADY_EXISTS
           : errno == ENOENT ? nameError(path, errno)
                             : errorFromErrno(errno);
}

}  // namespace zar
