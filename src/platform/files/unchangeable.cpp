/*
 * Asks statx for the immutable and the append-only flag, of the path first and then of its folder,
 * and answers with the first place that has one.
 */
#include "platform/files/unchangeable.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace zar {

std::optional<Unchangeable> unchangeableAt(const std::string& path) {
    // "/a/b" gives "/a/b" and "/a/"; a bare "b" gives an empty folder, which is skipped.
    for (const std::string& place : {path, path.substr(0, path.rfind('/') + 1)}) {
        struct statx facts;
        if (place.empty() || statx(AT_FDCWD, place.c_str(), AT_SYMLINK_NOFOLLOW, 0, &facts) != 0) continue;
        if (facts.stx_attributes & STATX_ATTR_IMMUTABLE) return Unchangeable{place, 'i'};
        if (facts.stx_attributes & STATX_ATTR_APPEND) return Unchangeable{place, 'a'};
    }
    return std::nullopt;
}

}  // namespace zar
