/*
 * Keeps packed zeros for three sizes of hole and, the other way round, finds a hole's size by
 * comparing data with them.
 */
#include "verbs/packed_holes.h"

#include <algorithm>
#include <vector>

#include "filedata/holes.h"
#include "reduction/lzw_zeros.h"

namespace zar {
namespace {

template <std::uint64_t size>
ByteView packedZeros() {
    // Packed at the first call for each size and kept from then on, so the returned view stays
    // valid.
    static const std::vector<std::uint8_t> packed = packZeros(headersOfHole(size), size);
    return packed;
}

constexpr PackedHole holes[] = {{16 * holeUnit, packedZeros<16 * holeUnit>},
                                {4 * holeUnit, packedZeros<4 * holeUnit>},
                                {holeUnit, packedZeros<holeUnit>}};

}  // namespace

std::span<const PackedHole> packedHoles() {
    return holes;
}

std::uint64_t sizeOfHole(ByteView packed) {
    // The bytes must be identical: zeros packed differently, or with other headers, give 0.
    const auto* const hole = std::ranges::find_if(
        holes, [&](const PackedHole& one) { return std::ranges::equal(one.bytes(), packed); });
    return hole == std::end(holes) ? 0 : hole->size;
}

std::array<std::uint8_t, 1 + blockHeaderSize> headersOfHole(std::uint64_t size) {
    std::array<std::uint8_t, 1 + blockHeaderSize> headers{};
    ByteWriter writer(headers);
    writer.u8(streamVersion);
    writer.u8(static_cast<std::uint8_t>(BlockType::fileData));
    writer.u64(size);
    return headers;
}

}  // namespace zar
