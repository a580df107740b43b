// Which parts of a disk a backup reads: what has changed, cut at the limits of megablocks and widened to
// whole blocks, and all that is in use of the megablocks that are refreshed. Those are sent anew although
// only a part of them has changed: their blocks are scattered over too many objects by now, or most has
// changed anyway.
#pragma once

#include <cstdint>
#include <vector>

#include "vm/tables/disk_units.h"
#include "vm/tables/object_names.h"

namespace zar {

// In sectors, as all numbers here.
std::uint64_t lengthOf(const Areas& extents);

// What a host answers, in order and within the disk.
Areas withinDisk(Areas extents, std::uint64_t capacity);

// Of a backup that refreshes nothing. No extent of the result reaches over a megablock, and none shares a
// block with another.
Areas splitAlongMblks(const Areas& changed, const DiskGeometry& geometry, std::uint64_t capacity);

struct MblkTrigger {
    Megablock megablock;
    std::uint32_t dataObjects = 0;    // that it would have after this backup
    std::uint32_t changedBlocks = 0;  // counted so far
};

struct TriggerLimits {
    std::uint32_t KRVObjPerMb = 50;  // MBOBJREFRESHTHRESH: more objects than this
    std::uint32_t MaxMbChange = 50;  // MBPCTREFRESHTHRESH: more changed blocks in a hundred
};

// How scattered a disk is, for the statistics of its machine.
struct ScatterCounts {
    std::uint32_t dataObjects = 0, megablocks = 0;  // at the server, without what is refreshed
    std::uint32_t newMegablocks = 0;                // without an object so far
};

// `objects` are those of the last backup, as JobObjects::sorted gives them.
std::vector<MblkTrigger> VmApplyIncrForeverTriggers(const Areas& changed,
                                                    const std::vector<JobObject>& objects,
                                                    const TriggerLimits& limits, const DiskGeometry& geometry,
                                                    ScatterCounts& counts);

// With the triggered megablocks, of which all that is in use is read, and one block at least. Elsewhere what
// is in use no longer is read, too: it became zeros.
Areas VmCreateFinalExtentVector(const Areas& changed, const Areas& inUse,
                                const std::vector<MblkTrigger>& triggers, const DiskGeometry& geometry,
                                std::uint64_t capacity);

}  // namespace zar
