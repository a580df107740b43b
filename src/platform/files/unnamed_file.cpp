#include "platform/files/unnamed_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "platform/files/files.h"
#include "platform/files/open_file.h"
#include "platform/names/name_errors.h"
#include "platform/names/path_map.h"

namespace zar {

HANDLE createUnnamedFile(std::u16string_view directory, DWORD access) {
    const auto fail = [](DWORD code) {
        SetLastError(code);
        return INVALID_HANDLE_VALUE;
    };
    const LinuxPath path(directory, LinuxPath::For::makingInside);
    if (path.error()) return fail(path.error());
    const mode_t mode = access & WRITE_DAC ? 0600 : 0666;
    Descriptor file(::open(path.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC | O_NOFOLLOW, mode));
    if (!file.open()) {
        const bool unknown = errno == EOPNOTSUPP || errno == EISDIR || errno == EINVAL;
        if (unknown) return fail(ERROR_NOT_SUPPORTED);
        return fail(errno == ENOENT || errno == ENOTDIR ? ERROR_PATH_NOT_FOUND : errorFromErrno(errno));
    }
    const HANDLE handle = openHandle(std::make_shared<DiskFile>(std::move(file), false, S_IFREG));
    return handle ? handle : INVALID_HANDLE_VALUE;
}

DWORD giveName(HANDLE file, std::u16string_view name) {
    const OpenFile* object = openFile(file);
    if (!object) return GetLastError();
    const LinuxPath path(name, LinuxPath::For::changing);
    if (path.error()) return path.error();
    // Not every kernel lets everybody do it the short way.
    if (linkat(object->descriptor(), "", AT_FDCWD, path.c_str(), AT_EMPTY_PATH) == 0) return 0;
    if (errno == EEXIST) return ERROR_ALREADY_EXISTS;
    char opened[32];
    std::snprintf(opened, sizeof opened, "/proc/self/fd/%d", object->descriptor());
    if (linkat(AT_FDCWD, opened, AT_FDCWD, path.c_str(), AT_SYMLINK_FOLLOW) == 0) return 0;
    return errno == ENOENT ? nameError(path, errno) : errorFromErrno(errno);
}

}  // namespace zar
