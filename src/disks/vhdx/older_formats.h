// How files of the formats before VHDX tell what they hold.
//
// A VHD has a footer of 512 bytes; numbers are big-endian.
//
//   0 "conectix"   16 offset of the header, 64 bits   48 size of the disk, 64 bits
//  60 kind, 32 bits: 2 fixed, 3 dynamic, 4 differencing
//
// A fixed one is the disk with the footer behind it. Others begin with a copy of the footer, and have a
// header of 1024 bytes:
//
//   0 "cxsparse"   16 offset of the table, 64 bits   28 number of its entries, 32 bits
//  32 size of a block, 32 bits   64 the parent's name, 256 units
// 576 eight places of the parent's path, 24 bytes each: kind, room, length, 0, each 32
//     bits, and the offset of the text, 64 bits
//
// An ISO image has its first volume descriptor in sector 16: "CD001" at 1, the number of sectors at 80.
#pragma once

#include <cstdint>
#include <vector>

#include "base/rc.h"

namespace zar {

class PlacedFile;

namespace vhd {
inline constexpr std::uint32_t fixed = 2, dynamic = 3, differencing = 4;
inline constexpr std::uint32_t footerSize = 512, headerSize = 1024, sector = 512;
}  // namespace vhd

inline constexpr std::uint32_t isoSector = 2048;

// rc::ioFailure for a file of another format, or a damaged one.

struct VhdFooter {
    std::uint64_t headerAt = 0, size = 0;
    std::uint32_t kind = 0;
    std::uint64_t end = 0;  // of what lies before it in the file
    std::vector<std::uint8_t> bytes;
};
Rc readVhdFooter(const PlacedFile& file, VhdFooter& footer);

struct VhdHeader {
    std::uint64_t tableAt = 0;
    std::uint32_t entries = 0, blockSize = 0;
    std::vector<std::uint8_t> bytes;
};
Rc readVhdHeader(const PlacedFile& file, std::uint64_t at, VhdHeader& header);

Rc readIsoImage(const PlacedFile& file, std::uint64_t& sectors);

}  // namespace zar
