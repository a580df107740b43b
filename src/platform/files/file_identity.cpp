/*
 * Tells files apart by device and inode number, asked of the kernel anew at each call.
 */
#include "platform/files/file_identity.h"

#include <sys/stat.h>

#include <cerrno>

namespace zar {

FileIdentity identityOf(const char* path) {
    struct stat facts;
    return stat(path, &facts) == 0 ? FileIdentity{facts.st_dev, facts.st_ino} : FileIdentity();
}

bool FileIdentity::hasLeft(const char* path) const {
    // identityOf answers "unknown" for every failure of stat, so errno alone tells a missing path
    // from one that can't be asked.
    errno = 0;
    return identityOf(path).isSurelyNot(*this) || errno == ENOENT || errno == ENOTDIR;
}

}  // namespace zar
