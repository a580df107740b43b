// How much memory the system lets this program have (ulimit -v and -d, or LimitAS= and LimitDATA= of a
// service).
#pragma once

#include <cstddef>
#include <cstdint>

namespace zar {

// In bytes; the largest number without a limit.
std::uint64_t memoryLimit();

// What the system has for all programs, with its swap; the largest number when nobody knows. It grants more,
// and ends some program once that is used.
std::uint64_t memoryLeft();

// The room that each thread has from now on for what it is about: at least 2 MB, which is enough for all.
void setThreadStackSize(std::size_t bytes);

// Before there are threads. Each sets aside some 70 MB for its heap and stack, which it never fills: under a
// limit they share a heap and have small stacks. True when there is such a limit.
bool saveMemoryUnderLimit();

}  // namespace zar
