/*
 * Holds the folder by a descriptor around the change, so that its old time goes back to the same
 * folder even if its name moves meanwhile.
 */
#include "platform/snapshots/quiet_change.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "platform/files/descriptor.h"
#include "platform/files/object_ref.h"

namespace zar {

bool changeQuietly(const std::string& folder, const std::function<bool()>& change) {
    const Descriptor held(::open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    struct stat before;
    const bool isKnown = held.open() && fstat(held.number(), &before) == 0;
    if (!change()) return false;
    // Leaves the access time alone and sets only the modification time.
    const timespec times[] = {{0, UTIME_OMIT}, before.st_mtim};
    if (isKnown) static_cast<void>(ObjectRef(held.number(), true).setTimes(times));
    return true;
}

}  // namespace zar
