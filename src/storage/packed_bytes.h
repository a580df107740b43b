// What is much alike from one object to the next, in few bytes: attributes, and the streams of
// deduplicated objects beside their chunks. It is stored as the difference to a sample that every
// program knows, so that nothing else is needed to read it.
//
//     0xFF     in front. Bytes that begin otherwise stand for themselves
//     then, again and again until the end:
//     number   of bytes that follow as they are
//     number   of bytes that are a copy; they stand in the sample or before this place
//     number   where, as the distance from where the copy before would have gone on (folded)
#pragma once

#include <cstdint>
#include <vector>

#include "base/bytes.h"

namespace zar {

// Both replace what is there. What would not get smaller stays as it is.
void packBytes(ByteView bytes, std::vector<std::uint8_t>& packed);
// False for damaged ones, and for what would be longer than `most`.
bool unpackBytes(ByteView packed, std::vector<std::uint8_t>& bytes, std::size_t most = 64 << 20);

}  // namespace zar
