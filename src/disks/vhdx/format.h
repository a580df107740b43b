// The VHDX format, version 1. Numbers are little-endian.
//
//        0  "vhdxfile", then who has made the file, in UTF-16
//    64 kB  header      } the one with the greater number counts
//   128 kB  header      }
//   192 kB  region table, and once more at 256 kB: where log, metadata and block table lie
//     1 MB  these, and the blocks of the disk, each on a whole megabyte
//
// Header, 4096 bytes:
//    0 "head"   4 checksum   8 number   16 identity of the file's state   32 identity of its data
//   48 identity of the log, 0 when nothing is in it   64 version of the log: 0   66 version: 1
//   68 length of the log   72 its offset
//
// Region table, 64 kB:
//    0 "regi"   4 checksum   8 number of entries
//   16 the entries, 32 bytes each: GUID, offset, 64 bits, length, 1 when it is required
//
// Metadata: a table of 64 kB, then the items.
//    0 "metadata"   10 number of items, 16 bits
//   32 the items, 32 bytes each: GUID, offset in the region, length, flags
//
// Block table: 64 bits for each block, state and offset. Behind as many of them as one megabyte has
// bits for the sectors of (a chunk), stands an entry for that megabyte, the chunk's bitmap. Blocks
// that only hold what differs from the parent are told by it: a set bit is a sector of this file.
//
// Log: a ring of entries, each of whole sectors of 4096 bytes.
//    0 "loge"   4 checksum   8 length   12 offset of the oldest entry that counts   16 number, 64 bits
//   24 number of descriptors   32 identity of the log   48 length of the file when it was written
//   56 length that the file must have then
//   64 the descriptors, 32 bytes each:
//      0 "zero"                     8 length   16 offset in the file   24 number
//      0 "desc"   4 last 4 bytes    8 first 8 bytes   16 offset in the file   24 number
//   and behind them, for each "desc": "data", upper half of the number, 4084 bytes, lower half.
#pragma once

#include <cstdint>

#include "disks/vhdx/vhdx_guid.h"

namespace zar::vhdx {

// clang-format off
inline constexpr std::uint64_t megabyte = 1 << 20;
inline constexpr std::uint64_t headerPlaces[] = {64 << 10, 128 << 10};
inline constexpr std::uint64_t regionPlaces[] = {192 << 10, 256 << 10};
inline constexpr std::uint32_t headerSize = 4096, tableSize = 65536;
inline constexpr std::uint32_t mostEntries = 2047;
inline constexpr std::uint32_t logSector = 4096;

inline constexpr std::uint64_t smallestBlock = megabyte, largestBlock = 256 * megabyte;
inline constexpr std::uint64_t largestDisk = std::uint64_t{64} << 40;

constexpr std::uint32_t signature(const char (&text)[5]) {
    std::uint32_t value = 0;
    for (int i = 3; i >= 0; --i) value = value << 8 | static_cast<std::uint8_t>(text[i]);
    return value;
}

inline constexpr VhdxGuid blockTable = vhdxGuid("2dc27766-f623-4200-9d64-115e9bfd4a08");
inline constexpr VhdxGuid metadata = vhdxGuid("8b7ca206-4790-4b9a-b8fe-575f050f886e");

inline constexpr VhdxGuid fileParameters = vhdxGuid("caa16737-fa36-4d43-b3b6-33f0aa44e76b");
inline constexpr VhdxGuid virtualDiskSize = vhdxGuid("2fa54224-cd1b-4876-b211-5dbed83bf4b8");
inline constexpr VhdxGuid page83Data = vhdxGuid("beca12ab-b2e6-4523-93ef-c309e000c746");
inline constexpr VhdxGuid logicalSectorSize = vhdxGuid("8141bf1d-a96f-4709-ba47-f233a8faab5f");
inline constexpr VhdxGuid physicalSectorSize = vhdxGuid("cda348c7-445d-4471-9cc9-e9885251c556");
inline constexpr VhdxGuid parentLocator = vhdxGuid("a8d35f2d-b30b-454d-abf7-d3d84834ab0c");
inline constexpr VhdxGuid parentIsVhdx = vhdxGuid("b04aefb7-d19e-4a81-b789-25b8e9445913");

// Flags of metadata
inline constexpr std::uint32_t isUsers = 1, isOfDisk = 2, isRequired = 4;
// Of the file parameters
inline constexpr std::uint32_t keepsBlocks = 1, hasParent = 2;

// States of a block; a bitmap is there (full) or not.
enum class Block : std::uint8_t { missing = 0, undefined = 1, zero = 2, unmapped = 3, full = 6, partial = 7 };
// clang-format on

}  // namespace zar::vhdx
