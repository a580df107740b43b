// Forms of CRC-32, two of them of the polynomial 0x04C11DB7. None inverts anything:
// callers choose start value and final inversion. To go on with the next piece
// of data, pass the CRC so far.
#pragma once

#include <cstdint>

#include "base/text/bytes.h"

namespace zar {

// Most significant bit first: verbs, security descriptors, stored records.
std::uint32_t utCrc32Update(ByteView bytes, std::uint32_t crc);

// Reflected, as in zip files: share and reparse data.
std::uint32_t clmCalcCRC32(ByteView bytes, std::uint32_t crc);

// The Castagnoli polynomial 0x1EDC6F41, reflected, which processors compute by
// themselves: many times faster than the two above. For data of our own.
std::uint32_t crc32c(ByteView bytes, std::uint32_t crc);

}  // namespace zar
