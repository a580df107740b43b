/*
 * Turns the changed and used areas of a disk into the extents that a backup reads, ascending and
 * in whole blocks up to the disk's end. Areas are limited to the disk and sorted, then cut at
 * megablocks, then widened to blocks; the cut comes before the widening, so that no extent grows
 * into the next megablock. VmApplyIncrForeverTriggers picks the megablocks to refresh, and
 * VmCreateFinalExtentVector takes its triggers to read those in full; splitAlongMblks does without
 * them. No state is kept between calls.
 */
#include "vm/tables/extents.h"

#include <algorithm>
#include <iterator>
#include <map>

#include "base/trace/trace.h"

namespace zar {
namespace {

constexpr auto everyMegablock = [](Megablock) { return true; };

bool byStart(const vmExtent& a, const vmExtent& b) {
    return a.start < b.start;
}

// Ends each extent where its megablock ends, and begins another there.
Areas cutAtMegablocks(const Areas& extents, const DiskGeometry& geometry, auto&& wanted) {
    // With megablocks of 100 sectors, 30 sectors from 90 on become 90 to 100 and 100 to 120.
    // Megablocks that are not wanted are walked as well, but leave no piece.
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
    // Capped at what the megablock has on the disk, so that newEnd - least below cannot fall
    // before its beginning.
    const std::uint64_t least = std::min(blocks * geometry.sectorsPerBlock(), end - begin);
    if (extent.count >= least) return extent;
    const std::uint64_t newEnd = std::min(extent.start + least, end);
    // Near the megablock's end the extent grows backwards instead. With blocks of 10 sectors, a
    // least of 30 and an end at 100, 90 to 100 becomes 70 to 100. Rounding down to a block matters
    // when the disk ends within one: with an end at 95, 65 becomes 60.
    const std::uint64_t newStart = std::min(extent.start, geometry.startOf(geometry.blockOf(newEnd - least)));
    return {newStart, newEnd - newStart};
}

// Extents that only touch stay apart.
Areas alignExtentsToBlockBoundaries(const Areas& extents, const DiskGeometry& geometry,
                                    std::uint64_t capacity) {
    Areas aligned;
    for (const vmExtent& extent : extents) {
        const std::uint64_t start = geometry.startOf(geometry.blockOf(extent.start));
        // The block of the last sector is taken, not that of end(), which may already be the next
        // one. This needs a count above zero, which withinDisk and the cut ensure.
        const std::uint64_t end =
            std::min(geometry.startOf(geometry.blockOf(extent.end() - 1) + Block(1)), capacity);
        const vmExtent whole = widened({start, end - start}, geometry, capacity);
        // Only a real overlap is joined. With blocks of 10 sectors, 3 to 5 and 7 to 12 both need
        // block 0 and become 0 to 20, while 0 to 10 and 10 to 20 stay two. Joining those that
        // touch would undo the cuts between megablocks.
        if (!aligned.empty() && aligned.back().end() > whole.start)
            aligned.back().count = std::max(aligned.back().end(), whole.end()) - aligned.back().start;
        else
            aligned.push_back(whole);
    }
    return aligned;
}

}  // namespace

std::uint64_t lengthOf(const Areas& extents) {
    std::uint64_t length = 0;
    for (const vmExtent& extent : extents) length += extent.count;
    return length;
}

Areas withinDisk(Areas extents, std::uint64_t capacity) {
    // Goes first: the subtraction below would wrap around for an extent that starts past the end.
    // Overlapping extents are left as they are.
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

std::vector<MblkTrigger> VmApplyIncrForeverTriggers(const Areas& changed,
                                                    const std::vector<JobObject>& objects,
                                                    const TriggerLimits& limits, const DiskGeometry& geometry,
                                                    ScatterCounts& counts) {
    std::map<Megablock, std::uint32_t> dataObjects;
    for (const JobObject& object : objects)
        if (object.kind == JobObject::Kind::data) ++dataObjects[object.megablock];

    counts = {};
    std::vector<MblkTrigger> triggers;
    // Computed in 64 bits and rounded down: 50 percent of 7 blocks is 3, so the fourth changed
    // block triggers.
    const std::uint64_t mostChanged = std::uint64_t{limits.MaxMbChange} * geometry.blocksPerMegablock / 100;
    MblkTrigger current;
    bool begun = false, triggered = false;
    // The extents must ascend and share no block, as splitAlongMblks returns them. A block in two
    // of them would count twice, and a megablock met again after another would start from zero.
    for (const vmExtent& extent : changed) {
        if (extent.count == 0) continue;
        const Block end = geometry.blockOf(extent.end() - 1) + Block(1);
        for (Block block = geometry.blockOf(extent.start); block < end;) {
            const Megablock megablock = geometry.megablockOf(block);
            if (!begun || megablock != current.megablock) {
                const auto known = dataObjects.find(megablock);
                // Counts the object that this backup adds. At a limit of 50, a megablock with 49
                // objects comes to 50 and passes, and one with 50 comes to 51 and triggers at its
                // first change.
                current = {megablock, (known == dataObjects.end() ? 0 : known->second) + 1};
                if (current.dataObjects == 1) ++counts.newMegablocks;
                begun = true;
                triggered = false;
            }
            const Block next =
                std::min(end, geometry.firstBlock(megablock) + Block(geometry.blocksPerMegablock));
            current.changedBlocks += static_cast<std::uint32_t>((next - block).value);
            // One trigger for each megablock is enough, and it holds the count of changed blocks
            // at this moment, not the final one.
            if (!triggered &&
                (current.dataObjects > limits.KRVObjPerMb || current.changedBlocks > mostChanged)) {
                ZAR_TRACE(TR_VMBACK, "megablock 0x%X is sent anew: %u blocks changed, %u data objects\n",
                          megablock.value, current.changedBlocks, current.dataObjects);
                triggers.push_back(current);
                triggered = true;
            }
            block = next;
        }
    }

    // The old data objects of a refreshed megablock drop out of the sum, but its entry stays in
    // the map and still counts in `megablocks`.
    for (const MblkTrigger& trigger : triggers)
        if (const auto known = dataObjects.find(trigger.megablock); known != dataObjects.end())
            known->second = 0;
    for (const auto& [megablock, count] : dataObjects) counts.dataObjects += count;
    counts.megablocks = static_cast<std::uint32_t>(dataObjects.size());
    return triggers;
}

Areas VmCreateFinalExtentVector(const Areas& changed, const Areas& inUse,
                                const std::vector<MblkTrigger>& triggers, const DiskGeometry& geometry,
                                std::uint64_t capacity) {
    // A binary search, so the triggers must ascend by megablock. They do when the changed extents
    // did.
    const auto isRefreshed = [&](Megablock megablock) {
        const auto at =
            std::partition_point(triggers.begin(), triggers.end(),
                                 [&](const MblkTrigger& trigger) { return trigger.megablock < megablock; });
        return at != triggers.end() && at->megablock == megablock;
    };
    Areas sent;
    for (const vmExtent& piece : cutAtMegablocks(withinDisk(changed, capacity), geometry, everyMegablock)) {
        const Megablock megablock = geometry.megablockOf(piece.start);
        // A refreshed megablock gets one sector at its first change, which the alignment widens to
        // a block; its other changes are skipped, for the used areas bring whatever still holds
        // data.
        if (!isRefreshed(megablock))
            sent.push_back(piece);
        else if (sent.empty() || geometry.megablockOf(sent.back().start) != megablock)
            sent.push_back(
                {piece.start, 1});  // each table has data beside it, and nothing else may be in use
    }
    const Areas used = cutAtMegablocks(withinDisk(inUse, capacity), geometry, isRefreshed);
    Areas both;
    both.reserve(sent.size() + used.size());
    // Both lists ascend, as merging requires. The single sector may lie inside a used area; the
    // alignment then joins the two.
    std::merge(used.begin(), used.end(), sent.begin(), sent.end(), std::back_inserter(both), byStart);
    return alignExtentsToBlockBoundaries(both, geometry, capacity);
}

}  // namespace zar
