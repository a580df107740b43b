/*
 * Turns the gaps between the allocated ranges of a file into holes to leave out, and adds the
 * ranges up to tell whether a file has little data.
 */
#include "filedata/holes.h"

#include <algorithm>

#include "object/file_names.h"
#include "system/paths/path_parsing.h"

namespace zar {

std::vector<SparseRange> largeHoles(HANDLE file, std::uint64_t fileSize) {
    constexpr std::uint64_t between = 4 << 10;
    std::vector<SparseRange> data, holes;
    if (fileSize < holeUnit || QueryAllocatedRanges(file, fileSize, data).failed()) return holes;
    const std::uint64_t last = fileSize - between;
    data.push_back({last, between});
    std::uint64_t from = between, all = 0;
    for (const SparseRange& range : data) {
        // Ranges close together put the start behind the end; the inner minimum makes that 0,
        // where the unsigned difference would wrap.
        const std::uint64_t end = std::min(range.offset, last), size = end - std::min(from, end);
        if (size >= holeUnit) holes.push_back({from, size});
        if (size >= holeUnit) all += size;
        from = range.end() + between;
    }
    // Up to 40 GiB in all, holes shrink to whole units: 30 MiB less 8 KiB become 28 MiB, and the
    // rest goes as data.
    if (all <= mostPackedHoles)
        for (SparseRange& hole : holes) hole.length = hole.length / holeUnit * holeUnit;
    return holes;
}

bool isMostlyHoles(const fileSpec_t& spec, std::uint64_t mostData) {
    std::vector<SparseRange> data;
    if (QueryAllocatedRanges(fmGetFullName(fmResolved(spec)), data).failed()) return false;
    std::uint64_t size = 0;
    for (const SparseRange& range : data) size += range.length;
    return size <= mostData;
}

}  // namespace zar
