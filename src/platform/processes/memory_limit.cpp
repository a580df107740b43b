#include "platform/processes/memory_limit.h"

#include <malloc.h>
#include <pthread.h>
#include <sys/resource.h>

#include <algorithm>

namespace zar {

std::uint64_t memoryLimit() {
    std::uint64_t least = RLIM_INFINITY;
    for (const auto kind : {RLIMIT_AS, RLIMIT_DATA})
        if (rlimit limit{}; getrlimit(kind, &limit) == 0)
            least = std::min<std::uint64_t>(least, limit.rlim_cur);
    return least;
}

bool saveMemoryUnderLimit() {
    constexpr std::uint64_t plenty = 4'000'000'000;
    constexpr std::size_t smallStack = 2 << 20;
    if (memoryLimit() >= plenty) return false;
    mallopt(M_ARENA_MAX, 1);
    pthread_attr_t attributes;
    if (pthread_attr_init(&attributes) != 0) return true;
    if (pthread_attr_setstacksize(&attributes, smallStack) == 0) pthread_setattr_default_np(&attributes);
    pthread_attr_destroy(&attributes);
    return true;
}

}  // namespace zar
