/*
 * Writes and checks the table of block sizes that stands behind the blocks of a packed stream, and
 * turns it into the running ends from which BlockPlaces computes where each block lies.
 */
#include "storage/containers/block_packing.h"

namespace zar {

std::vector<std::uint8_t> BlockPlaces::tableOf(std::span<const std::uint32_t> sizes) {
    std::vector<std::uint8_t> table(sizes.size() > 1 ? sizes.size_bytes() : 0);
    ByteWriter writer(table);
    if (!table.empty())
        for (const std::uint32_t size : sizes) writer.u32(size);
    return table;
}

bool BlockPlaces::read(ByteView table, std::uint64_t stored, std::uint64_t plain) {
    plain_ = plain;
    ends_.clear();
    if (table.size() != tableSize(plain) || table.size() > stored) return false;
    if (table.empty()) {
        ends_.push_back(stored);
        return stored <= packedBlock;
    }
    ByteReader reader(table);
    for (std::uint64_t end = 0; reader.left() > 0;) {
        const std::uint32_t size = reader.u32();
        if (size > packedBlock) return false;
        // Sizes of 1000, 2000 and 30 become the ends 1000, 3000 and 3030.
        ends_.push_back(end += size);
    }
    return ends_.back() == stored - table.size();
}

}  // namespace zar
