/*
 * Swaps two names in one kernel call, and gives one folder the permission bits of another. Links
 * in the swapped names are refused, while the folder that serves as the model may be reached
 * through one.
 */
#include "platform/files/exchange.h"

#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>

#include <cerrno>

#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/files/object_ref.h"
#include "platform/names/path_map.h"

namespace zar {

DWORD exchangeNames(std::u16string_view one, std::u16string_view other) {
    const LinuxPath first(one, Folder::Links::refuse), second(other, Folder::Links::refuse);
    if (first.error() || second.error()) return first.error() ? first.error() : second.error();
    if (renameat2(AT_FDCWD, first.c_str(), AT_FDCWD, second.c_str(), RENAME_EXCHANGE) == 0) return 0;
    // A file system without RENAME_EXCHANGE answers EINVAL, a kernel without the call ENOSYS.
    return errno == EINVAL || errno == ENOSYS ? ERROR_NOT_SUPPORTED : errorFromErrno(errno);
}

DWORD letInLike(std::u16string_view folder, std::u16string_view other) {
    struct stat facts {};
    const LinuxPath like(other), path(folder, Folder::Links::refuse);
    const Descriptor opened = path.openFolder();
    if (like.error() || path.error()) return like.error() ? like.error() : path.error();
    // The owner's bits are added on top: a model of 0550 gives 0750.
    if (!opened.open() || stat(like.c_str(), &facts) != 0 ||
        ObjectRef(opened.number(), true).setMode((facts.st_mode & 07777) | S_IRWXU) != 0)
        return errorFromErrno(errno);
    return 0;
}

}  // namespace zar
