/*
 * Goes through the disks that the system has now and reads the partitions of those whose MBR
 * signature is among the wanted ones. An empty list or a failed listing ends it at once, while
 * trouble with a single disk is noted and the loop goes on.
 */
#include "cluster/disk_rescan.h"

#include <algorithm>

#include "base/text/format.h"
#include "base/trace/failed_step.h"
#include "base/trace/trace.h"
#include "cluster/codes.h"
#include "platform/volumes/disks/disk_table.h"

namespace zar {

Rc RescanDisks(const dmDiskList& disks, bool clusterDisksOnly) {
    if (disks.empty())
        return failedStep(TR_CLUSTER, "RescanDisks()", u"Bad input parameters.", rc::disksNotRescanned);
    FirstFailure failure;
    int queried = 0, scanned = 0;
    const auto fails = [&](std::u16string_view what, DWORD error) {
        failure.note(failedStep(TR_CLUSTER, "RescanDisks()",
                                formatText(u"Error in %s, dwError=%d", what, error), rc::disksNotRescanned));
    };
    dmDiskList present;
    if (const Rc rc = PsDiskMapper().dmGetDisksInSystem(present); rc.failed())
        return failedStep(TR_CLUSTER, "RescanDisks()", u"The disks can't be listed.", rc::disksNotRescanned);
    for (const dmDiskInfo& one : present) {
        DiskLayout layout;
        // Also counts a disk whose layout can't be read; `scanned` counts those whose partitions
        // were read.
        ++queried;
        if (const DWORD error = theDisks().layout(one.diskNumber, layout)) {
            fails(u"DeviceIoControl()", error);
            continue;
        }
        // The signature comes from the layout just read, not from the listing. Whether a disk
        // belongs to the cluster is judged by the caller's entry, so `clusterResource` has to be
        // filled in there.
        const bool wanted =
            layout.style == PartitionStyle::mbr && std::ranges::any_of(disks, [&](const dmDiskInfo& disk) {
                return disk.signature == layout.signature &&
                       (!clusterDisksOnly || !disk.clusterResource.empty());
            });
        if (!wanted) continue;
        if (const DWORD unread = theDisks().readPartitions(one.diskNumber)) {
            fails(u"reading the partitions", unread);
        } else {
            ++scanned;
        }
    }
    ZAR_TRACE(TR_CLUSTER, "RescanDisks(): %d disks, %d scanned\n", queried, scanned);
    return failure.result();
}

}  // namespace zar
