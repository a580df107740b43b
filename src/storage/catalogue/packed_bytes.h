// What is much alike from one object to the next, in few bytes: attributes, and the streams of
// deduplicated objects beside their chunks. It is stored as the difference to a sample that every
// program knows, so that nothing else is needed to read it.
//
//     0xFF     in front. Bytes that begin otherwise stand for themselves
//     then, again and again until the end:
//     number   of bytes that follow as they are
//     number   of bytes that are a copy; they stand in the sample or before this place
//     number   where, as the distance from where the copy before would have gone on (folded)
//
// 0xFC in its place means a longer sample. Attributes of files begin with 0xFB, see attribute_differences.h;
// unusual ones, and all that were stored by earlier versions, with 0xFE: then come their first two times, as
// differences to the third (folded), and the rest like the above. 0xFD stands in front of any of these that
// have their checksum behind them.
#pragma once

#include <cstdint>
#include <vector>

#include "base/text/bytes.h"

namespace zar {

// Both replace what is there. What would not get smaller stays as it is.
void packBytes(ByteView bytes, std::vector<std::uint8_t>& packed);
void packAttributes(ByteView bytes, std::vector<std::uint8_t>& packed);
// With bytes in addition that make their checksum 0 (streamChecksum): rows keep that in no room.
void packChecked(ByteView bytes, std::vector<std::uint8_t>& packed);
// False for damaged ones, and for what would be longer than `most`.
bool unpackBytes(ByteView packed, std::vector<std::uint8_t>& bytes, std::size_t most = 64 << 20);

}  // namespace zar
