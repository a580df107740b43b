// Memory blocks that others release or that plug-ins hand back: guard words
// around each block tell a write past its end and a second release. Engine code
// owns its memory through standard types; this is for what crosses an interface.
#pragma once

#include <cstddef>
#include <memory>
#include <source_location>

#include "base/codes.h"

namespace zar {

using CallerAt = std::source_location;

// Null when there is not enough memory or the size cannot be: callers turn that
// into rc::noMemory. Blocks are aligned to 16 bytes.
[[nodiscard]] void* dsMalloc(std::size_t size, CallerAt where = CallerAt::current());
[[nodiscard]] void* dsCalloc(std::size_t count, std::size_t size, CallerAt where = CallerAt::current());
// On a failure the old block stays as it was.
[[nodiscard]] void* dsRealloc(void* block, std::size_t newSize, CallerAt where = CallerAt::current());
// A damaged block, one that was released before and a null pointer are reported and left alone.
void dsFree(void* block, CallerAt where = CallerAt::current());
// False, with a report, for a damaged or released block; a null pointer is sound.
bool dsCheckBlock(const void* block, CallerAt where = CallerAt::current());

struct DsFree {
    void operator()(void* block) const { dsFree(block); }
};
template <class T>
using TrackedPtr = std::unique_ptr<T, DsFree>;

// Called when an allocation of more than 0 bytes fails, with its size. It may
// give memory back for later requests; this one stays refused.
using AllocFailHook = void (*)(std::size_t size);
void dsSetAllocFailHook(AllocFailHook hook);

}  // namespace zar
