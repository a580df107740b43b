// What it takes to read parts of a stored stream as safely as all of it: where the data stands in its
// verbs, and the checksum of the stream so far after each block. Large objects of applications have it
// beside them, in the table "checks".
//
//     number   of runs of equal verbs, and of each run
//     number   how many verbs, number of bytes of each, number of those in front of the data
//     4 ...    the checksum after each block, the low byte first; that after the last one is the stream's
#pragma once

#include <cstdint>
#include <vector>

#include "base/text/bytes.h"

namespace zar {

inline constexpr std::uint64_t checkedBlock = 32 * 1024;

// The checksum of a stream as it comes.
struct BlockSums {
    std::uint64_t length = 0;
    std::uint32_t checksum = 0;         // so far
    std::vector<std::uint32_t> sums{};  // after each whole block

    void add(ByteView bytes);
    // Also after the last block, which may be shorter.
    std::vector<std::uint32_t> all() const;
};

struct VerbRun {
    std::uint64_t count = 0;
    std::uint32_t size = 0, header = 0;
};

struct PartSums {
    std::vector<VerbRun> runs;
    std::vector<std::uint32_t> sums;

    void addVerb(std::uint32_t size, std::uint32_t header);
    void clear() { runs.clear(), sums.clear(); }

    std::vector<std::uint8_t> pack() const;
    bool unpack(ByteView packed);
};

}  // namespace zar
