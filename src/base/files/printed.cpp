#include "base/files/printed.h"

#include <sys/statvfs.h>

#include <cerrno>
#include <cstring>

namespace zar {

std::string lossOf(std::FILE* stream) {
    const bool failedBefore = std::ferror(stream);
    if (std::fflush(stream) == 0 && !failedBefore) return {};
    int reason = errno;
    if (failedBefore) {  // nobody has kept the reason
        struct statvfs disk;
        const bool isFull = fstatvfs(fileno(stream), &disk) == 0 && disk.f_blocks > 0 && disk.f_bavail == 0;
        reason = isFull ? ENOSPC : EIO;
    }
    std::clearerr(stream);
    return std::strerror(reason);
}

}  // namespace zar
