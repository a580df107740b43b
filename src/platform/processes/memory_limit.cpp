/*
 * Asks the kernel for this process's limits and for the machine's free memory, and where the limit
 * is low makes the C library reserve less address space.
 */
#include "platform/processes/memory_limit.h"

#include <malloc.h>
#include <pthread.h>
#include <sys/resource.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <string_view>

#include "platform/machine.h"

namespace zar {

static constexpr std::size_t smallStack = 2 << 20;

std::uint64_t memoryLimit() {
    std::uint64_t least = RLIM_INFINITY;
    // These are the soft limits, which the kernel enforces. RLIM_INFINITY is the largest value, so
    // a kind without a limit leaves `least` as it was.
    for (const auto kind : {RLIMIT_AS, RLIMIT_DATA})
        if (rlimit limit{}; getrlimit(kind, &limit) == 0)
            least = std::min<std::uint64_t>(least, limit.rlim_cur);
    return least;
}

std::uint64_t memoryLeft() {
    std::string facts;
    if (readWholeFile("/proc/meminfo", facts) != 0) return UINT64_MAX;
    const auto kilobytes = [&](std::string_view name) -> std::uint64_t {
        const std::size_t at = facts.find(name);
        return at == facts.npos ? 0 : std::strtoull(facts.c_str() + at + name.size(), nullptr, 10);
    };
    if (facts.find("MemAvailable:") == facts.npos) return UINT64_MAX;
    // The kernel counts in units of 1024 bytes: 1000 there become 1,024,000 here. A missing
    // SwapFree line adds 0.
    return (kilobytes("MemAvailable:") + kilobytes("SwapFree:")) << 10;
}

void setThreadStackSize(std::size_t bytes) {
    pthread_attr_t attributes;
    if (pthread_attr_init(&attributes) != 0) return;
    if (pthread_attr_setstacksize(&attributes, std::max(bytes, smallStack)) == 0)
        pthread_setattr_default_np(&attributes);
    pthread_attr_destroy(&attributes);
}

bool saveMemoryUnderLimit() {
    constexpr std::uint64_t plenty = 4'000'000'000;
    if (memoryLimit() >= plenty) return false;
    mallopt(M_ARENA_MAX, 1);
    setThreadStackSize(smallStack);
    return true;
}

}  // namespace zar
