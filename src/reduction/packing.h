// A block of data made smaller by itself (zstd), so that small reads from anywhere expand no more than one.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "base/text/bytes.h"

namespace zar {

inline constexpr std::uint64_t packedBlock = 128 << 10;  // of what is longer

// Adds the packed block, and tells its size. 0, and nothing added, for one that would hardly get smaller.
std::size_t packBlock(ByteView plain, std::vector<std::uint8_t>& packed);
// Fills the room, whose size is that of the block. False for what is not that block.
bool expandBlock(ByteView stored, std::span<std::uint8_t> room);
// What a packed block says of its own size; 0 for what is none.
std::size_t sizeOfExpanded(ByteView packed);

}  // namespace zar
