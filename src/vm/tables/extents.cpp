#include "vm/tables/extents.h"

#include <algorithm>
#include <iterator>

#include "base/trace/trace_flags.h"

namespace zar {
namespace {

bool byStart(const vmExtent& a, const vmExtent& b) {
    return a.start < b.start;
}

// Ends each extent where its megablock ends, and begins another there.
template <class Wanted>
Areas cutAtMegablocks(const Areas& extents, const DiskGeometry& geometry, Wanted&& wanted) {
    Areas pieces;
    for (vmExtent left : extents)
        while (left.count > 0) {
            const Megablock megablock = geometry.megablockOf(left.start);
            const std::uint64_t next = geometry.startOf(megablock) + geometry.sectorsPerMegablock();
            const vmExtent piece{left.start, std::min(left.count, next - left.start)};
            if (wanted(megablock)) pieces.push_back(piece);
            left = {piece.end(), left.count - piece.count};
        }
    return pieces;
}

// A test may want so many blocks at least, though no more than the megablock has.
vmExtent widened(const vmExtent& extent, const DiskGeometry& geometry, std::uint64_t capacity) {
    if (!testFlag(TEST_VMBACKUP_MIN_EXTENT_SIZE)) return extent;
    const std::uint64_t begin = geometry.startOf(geometry.megablockOf(extent.start));
    const std::uint64_t end = std::min(begin + geometry.sectorsPerMegablock(), capacity);
    const auto blocks =
        static_cast<std::uint64_t>(std::max(testFlagNumber(TEST_VMBACKUP_MIN_EXTENT_SIZE), 1));
    const std::uint64_t least = std::min(blocks * geometry.sectorsPerBlock(), end - begin);
    if (extent.count >= least) return extent;
    const std::uint64_t newEnd = std::min(extent.start + least, end);
    const std::uint64_t newStart = std::min(extent.start, geometry.startOf(geometry.blockOf(newEnd - least)));
    return {newStart, newEnd - newStart};
}

// Extents that only touch stay apart.
Areas alignExtentsToBlockBoundaries(const Areas& extents, const DiskGeometry& geometry,
                                    std::uint64_t capacity) {
    Areas aligned;
    for (const vmExtent& extent : extents) {
        const std::uint64_t start = geometry.startOf(geometry.blockOf(extent.start));
        const std::uint64_t end =
            std::min(geometry.startOf(geometry.blockOf(extent.end() - 1) + Block(1)), capacity);
        const vmExtent whole = widened({start, end - start}, geometry, capacity);
        if (!aligned.empty() && aligned.back().end() > whole.start)
            aligned.back().count = std::max(aligned.back().end(), whole.end()) - aligned.back().start;
        else
            aligned.push_back(whole);
    }
    return aligned;
}

bool everyMegablock(Megablock) {
    return true;
}

}  // namespace

std::uint64_t lengthOf(const Areas& extents) {
    std::uint64_t length = 0;
    for (const vmExtent& extent : extents) length += extent.count;
    return length;
}

Areas withinDisk(Areas extents, std::uint64_t capacity) {
    std::erase_if(extents,
                  [&](const vmExtent& extent) { return extent.count == 0 || extent.start >= capacity; });
    for (vmExtent& extent : extents) extent.count = std::min(extent.count, capacity - extent.start);
    if (!std::is_sorted(extents.begin(), extents.end(), byStart))
        std::sort(extents.begin(), extents.end(), byStart);
    return extents;
}

Areas splitAlongMblks(const Areas& changed, const DiskGeometry& geometry, std::uint64_t capacity) {
    const Areas pieces = cutAtMegablocks(withinDisk(changed, capacity), geometry, everyMegablock);
    return alignExtentsToBlockBoundaries(pieces, geometry, capacity);
}

Areas VmCreateFinalExtentVector(const Areas& changed, const Areas& inUse,
                                const std::vector<MblkTrigger>& triggers, const DiskGeometry& geometry,
                                std::uint64_t capacity) {
    const auto isRefreshed = [&](Megablock megablock) {
        const auto at =
            std::partition_point(triggers.begin(), triggers.end(),
                                 [&](const MblkTrigger& trigger) { return trigger.megablock < megablock; });
        return at != triggers.end() && at->megablock == megablock;
    };
    Areas sent;
    for (const vmExtent& piece : cutAtMegablocks(withinDisk(changed, capacity), geometry, everyMegablock)) {
        const Megablock megablock = geometry.megablockOf(piece.start);
        if (!isRefreshed(megablock))
            sent.push_back(piece);
        else if (sent.empty() || geometry.megablockOf(sent.back().start) != megablock)
            sent.push_back(
                {piece.start, 1});  // each table has data beside it, and nothing else may be in use
    }
    const Areas used = cutAtMegablocks(withinDisk(inUse, capacity), geometry, isRefreshed);
    Areas both;
    both.reserve(sent.size() + used.size());
    std::merge(used.begin(), used.end(), sent.begin(), sent.end(), std::back_inserter(both), byStart);
    return alignExtentsToBlockBoundaries(both, geometry, capacity);
}

}  // namespace zar
