#include "platform/snapshots/quiet_change.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace zar {

bool changeQuietly(const std::string& folder, const std::function<bool()>& change) {
    struct stat before;
    const bool isKnown = stat(folder.c_str(), &before) == 0;
    if (!change()) return false;
    const timespec times[] = {{0, UTIME_OMIT}, before.st_mtim};
    if (isKnown) utimensat(AT_FDCWD, folder.c_str(), times, 0);
    return true;
}

}  // namespace zar
