#include "platform/files/allocated_ranges.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "platform/errors.h"
#include "platform/files/descriptor.h"

namespace zar {

DWORD allocatedRanges(const ObjectRef& object, int descriptor, std::uint64_t offset, std::uint64_t length,
                      std::vector<AllocatedRange>& ranges, std::size_t most) {
    ranges.clear();
    struct statx facts;
    if (object.status(facts) != 0) return errorFromErrno(errno);
    const std::uint64_t end =
        std::min<std::uint64_t>(facts.stx_size, offset > UINT64_MAX - length ? UINT64_MAX : offset + length);

    // A file pointer of its own, so that the caller's stays where it is.
    char path[32];
    std::snprintf(path, sizeof path, "/proc/self/fd/%d", descriptor);
    const Descriptor file(::open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (!file.open()) return errorFromErrno(errno);
    while (offset < end && ranges.size() < most) {
        const off_t data = lseek(file.number(), static_cast<off_t>(offset), SEEK_DATA);
        if (data < 0 && errno == ENXIO) break;  // only a hole is left
        if (data < 0 && errno != EINVAL) return errorFromErrno(errno);
        const off_t hole = data < 0 ? -1 : lseek(file.number(), data, SEEK_HOLE);
        if (hole < 0) {
            // This file system does not tell: all of it counts as data.
            ranges.push_back({offset, end - offset});
            break;
        }
        const std::uint64_t from = static_cast<std::uint64_t>(data), to = std::min<std::uint64_t>(hole, end);
        if (from >= end) break;
        ranges.push_back({from, to - from});
        offset = to;
    }
    return 0;
}

}  // namespace zar
