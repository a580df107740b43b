#include "filedata/holes.h"

#include <algorithm>

namespace zar {

std::vector<SparseRange> largeHoles(HANDLE file, std::uint64_t fileSize) {
    constexpr std::uint64_t between = 64 << 10;
    // Compressed they still take a thousandth, and servers limit what objects have beside their chunks, each
    // by itself and those of a node that come at the same time.
    std::uint64_t most = std::uint64_t{24} << 30;
    std::vector<SparseRange> data, holes;
    if (fileSize < holeUnit || QueryAllocatedRanges(file, fileSize, data).failed()) return holes;
    data.push_back({fileSize - between, between});
    std::uint64_t from = between;
    for (const SparseRange& range : data) {
        const std::uint64_t size = std::min(range.offset - std::min(from, range.offset), most);
        if (size >= holeUnit) holes.push_back({from, size / holeUnit * holeUnit});
        if (size >= holeUnit) most -= holes.back().length;
        from = range.end() + between;
    }
    return holes;
}

}  // namespace zar
