// Which megablocks a backup sends anew, although only a part of them has changed: those whose blocks are
// scattered over too many objects by now, and those of which most has changed anyway.
#pragma once

#include <cstdint>
#include <vector>

#include "vm/tables/disk_units.h"
#include "vm/tables/job_objects.h"

namespace zar {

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

}  // namespace zar
