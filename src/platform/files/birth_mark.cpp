#include "platform/files/birth_mark.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace zar {

std::string birthMarkOf(const std::string& path) {
    struct statx found {};
    if (statx(AT_FDCWD, path.c_str(), AT_NO_AUTOMOUNT, STATX_INO | STATX_BTIME, &found) != 0 ||
        !(found.stx_mask & STATX_BTIME))
        return {};
    return std::to_string(found.stx_ino) + '-' + std::to_string(found.stx_btime.tv_sec) + '.' +
           std::to_string(found.stx_btime.tv_nsec);
}

}  // namespace zar
