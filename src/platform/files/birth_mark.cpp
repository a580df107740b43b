#include "platform/files/birth_mark.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "platform/files/descriptor.h"
#include "platform/volumes/volume_identity.h"

namespace zar {

std::string birthMarkOf(const std::string& path) {
    struct statx found {};
    if (statx(AT_FDCWD, path.c_str(), AT_NO_AUTOMOUNT, STATX_INO | STATX_BTIME, &found) != 0 ||
        !(found.stx_mask & STATX_BTIME))
        return {};
    const std::string mark = std::to_string(found.stx_ino) + '-' + std::to_string(found.stx_btime.tv_sec) +
                             '.' + std::to_string(found.stx_btime.tv_nsec);
    if (found.stx_btime.tv_nsec != 0) return mark;
    // A disk's own folder has only the second in which it was formatted, and others may have the same.
    return mark + '-' +
           std::to_string(volumeIdentity(Descriptor(open(path.c_str(), O_PATH | O_CLOEXEC)).number()));
}

}  // namespace zar
