/*
 * Reads and raises the soft limit on open descriptors: raising stops at the hard limit and never
 * lowers the present one, and 1024 is the answer when asking fails.
 */
#include "platform/files/open_file_limit.h"

#include <sys/resource.h>

#include <algorithm>

namespace zar {

std::size_t openFileLimit() {
    rlimit limit{};
    return getrlimit(RLIMIT_NOFILE, &limit) == 0 ? static_cast<std::size_t>(limit.rlim_cur) : 1024;
}

void raiseOpenFileLimit(std::size_t enough) {
    rlimit limit{};
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
    limit.rlim_cur = std::max(limit.rlim_cur, std::min<rlim_t>(limit.rlim_max, enough));
    (void)setrlimit(RLIMIT_NOFILE, &limit);
}

}  // namespace zar
