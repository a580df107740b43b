/*
 * Walks through the changed extents megablock by megablock and picks those to be sent anew, either
 * for too many data objects or for too many changed blocks. It relies on extents in ascending
 * order: a megablock met again after another one would be counted from zero and could be picked
 * twice.
 */
#include "vm/tables/triggers.h"

#include <algorithm>
#include <map>

#include "base/trace/trace.h"

namespace zar {

std::vector<MblkTrigger> VmApplyIncrForeverTriggers(const Areas& changed,
                                                    const std::vector<JobObject>& objects,
                                                    const TriggerLimits& limits, const DiskGeometry& geometry,
                                                    ScatterCounts& counts) {
    std::map<Megablock, std::uint32_t> dataObjects;
    for (const JobObject& object : objects)
        if (object.kind == JobObject::Kind::data) ++dataObjects[object.megablock];

    counts = {};
    std::vector<MblkTrigger> triggers;
    // In 64 bits, so the product cannot overflow. 8192 blocks at 50 percent give 4096.
    const std::uint64_t mostChanged = std::uint64_t{limits.MaxMbChange} * geometry.blocksPerMegablock / 100;
    MblkTrigger current;
    bool begun = false, triggered = false;
    for (const vmExtent& extent : changed) {
        if (extent.count == 0) continue;
        // One past the last block touched, so an extent that ends within a block counts that block
        // in full.
        const Block end = geometry.blockOf(extent.end() - 1) + Block(1);
        for (Block block = geometry.blockOf(extent.start); block < end;) {
            const Megablock megablock = geometry.megablockOf(block);
            if (!begun || megablock != current.megablock) {
                const auto known = dataObjects.find(megablock);
                // The object that this backup is going to add is counted already.
                current = {megablock, (known == dataObjects.end() ? 0 : known->second) + 1};
                if (current.dataObjects == 1) ++counts.newMegablocks;
                begun = true;
                triggered = false;
            }
            // Stops at the end of the megablock, so a long extent is divided among all that it
            // crosses.
            const Block next =
                std::min(end, geometry.firstBlock(megablock) + Block(geometry.blocksPerMegablock));
            current.changedBlocks += static_cast<std::uint32_t>((next - block).value);
            if (!triggered &&
                (current.dataObjects > limits.KRVObjPerMb || current.changedBlocks > mostChanged)) {
                ZAR_TRACE(TR_VMBACK, "megablock 0x%X is sent anew: %u blocks changed, %u data objects\n",
                          megablock.value, current.changedBlocks, current.dataObjects);
                // A copy: blocks that follow in the same megablock no longer reach its
                // changedBlocks.
                triggers.push_back(current);
                triggered = true;
            }
            block = next;
        }
    }

    // The entry stays with zero objects, so the megablock itself is still counted below.
    for (const MblkTrigger& trigger : triggers)
        if (const auto known = dataObjects.find(trigger.megablock); known != dataObjects.end())
            known->second = 0;
    for (const auto& [megablock, count] : dataObjects) counts.dataObjects += count;
    counts.megablocks = static_cast<std::uint32_t>(dataObjects.size());
    return triggers;
}

}  // namespace zar
