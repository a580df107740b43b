// How the server makes smaller what it keeps. A stream is cut into blocks, and each is packed by itself
// (zstd), so that small reads from anywhere expand no more than one:
//
//     blocks   one behind the other; one that would not get smaller stands as it is, and is known by its size
//     4 ...    how many bytes each of them takes. Not for a stream of one block
//
// The catalogue tells how many bytes a stream has expanded (StoredStream::plain). One of which no block
// gets smaller lies there as it came.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "base/text/bytes.h"
#include "reduction/packing.h"

namespace zar {

// Where the blocks of a packed stream lie in it.
class BlockPlaces {
public:
    static std::uint64_t tableSize(std::uint64_t plain) {
        const std::uint64_t blocks = (plain + packedBlock - 1) / packedBlock;
        return blocks > 1 ? blocks * sizeof(std::uint32_t) : 0;
    }
    static std::vector<std::uint8_t> tableOf(std::span<const std::uint32_t> sizes);

    // `stored` is what the stream takes. False for a table that is none.
    bool read(ByteView table, std::uint64_t stored, std::uint64_t plain);
    std::uint64_t start(std::size_t block) const { return ends_[block] - sizeOf(block); }
    std::size_t sizeOf(std::size_t block) const {
        return static_cast<std::size_t>(ends_[block] - (block == 0 ? 0 : ends_[block - 1]));
    }
    // Expanded.
    std::size_t plainSize(std::size_t block) const {
        return static_cast<std::size_t>(std::min(packedBlock, plain_ - block * packedBlock));
    }

private:
    std::vector<std::uint64_t> ends_;
    std::uint64_t plain_ = 0;
};

}  // namespace zar
