#include "platform/files/archive_bit.h"

#include <sys/xattr.h>

#include <cerrno>

#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"

namespace zar {

DWORD resetArchiveBit(std::u16string_view name, bool& isThere) {
    const LinuxPath path(name);
    DWORD attributes = 0;
    constexpr char where[] = "system.ntfs_attrib";
    isThere =
        !path.error() && lgetxattr(path.c_str(), where, &attributes, sizeof attributes) == sizeof attributes;
    if (!isThere || !(attributes & FILE_ATTRIBUTE_ARCHIVE)) return 0;
    attributes &= ~DWORD{FILE_ATTRIBUTE_ARCHIVE};
    const int rc = lsetxattr(path.c_str(), where, &attributes, sizeof attributes, XATTR_REPLACE);
    return rc == 0 ? 0 : errorFromErrno(errno);
}

}  // namespace zar
