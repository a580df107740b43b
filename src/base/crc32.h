// The two CRC-32 forms of the polynomial 0x04C11DB7. Neither inverts anything:
// callers choose start value and final inversion. To go on with the next piece
// of data, pass the CRC so far.
#pragma once

#include <cstdint>

#include "base/bytes.h"

namespace zar {

// Most significant bit first: verbs, security descriptors, stored records.
std::uint32_t utCrc32Update(ByteView bytes, std::uint32_t crc);

// Reflected, as in zip files: share and reparse data.
std::uint32_t clmCalcCRC32(ByteView bytes, std::uint32_t crc);

}  // namespace zar
