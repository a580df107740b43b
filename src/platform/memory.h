// Memory from the system, for what must not come from the tracked allocator.
#pragma once

#include <cstddef>

#include "platform/types.h"

using HGLOBAL = void*;

inline constexpr UINT GMEM_FIXED = 0;
inline constexpr UINT GMEM_MOVEABLE = 2;  // asked for in a reallocation: the block may move
inline constexpr UINT GMEM_ZEROINIT = 0x40;

// The block's address, or null with last error 8.
HGLOBAL GlobalAlloc(UINT flags, std::size_t size);

// With GMEM_ZEROINIT what the block gains is zero. On failure the old block stays.
HGLOBAL GlobalReAlloc(HGLOBAL block, std::size_t size, UINT flags);

std::size_t GlobalSize(HGLOBAL block);
HGLOBAL GlobalFree(HGLOBAL block);  // null: done
