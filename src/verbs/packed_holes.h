// Large holes of files on their way: each part of one is a data part of zeros that were packed once. Those of
// a file that has more than `mostPackedHoles` of them are a header each, which older programs don't know.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "base/text/bytes.h"
#include "filedata/backup_stream.h"

namespace zar {

struct PackedHole {
    std::uint64_t size;
    ByteView (*bytes)();  // with the headers of the file's data in front
};

// The largest first. The last one is a holeUnit.
std::span<const PackedHole> packedHoles();

// How many zeros the data is, behind the headers. 0 for anything else.
std::uint64_t sizeOfHole(ByteView packed);
std::array<std::uint8_t, 1 + blockHeaderSize> headersOfHole(std::uint64_t size);

// Two bytes, and the hole's size.
struct HoleHeader {
    static constexpr std::uint8_t magic = 0x80, version = 7;
    static constexpr std::size_t size = 10;
};

}  // namespace zar
