// How much memory the system lets this program have (ulimit -v and -d, or LimitAS= and LimitDATA= of a
// service).
#pragma once

#include <cstdint>

namespace zar {

// In bytes; the largest number without a limit.
std::uint64_t memoryLimit();

// Before there are threads. Each sets aside some 70 MB for its heap and stack, which it never fills: under a
// limit they share a heap and have small stacks. True when there is such a limit.
bool saveMemoryUnderLimit();

}  // namespace zar
