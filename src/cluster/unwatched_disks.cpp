#include "cluster/unwatched_disks.h"

#include "base/text/format.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "cluster/disks.h"
#include "system/machine/cluster.h"

namespace zar {

bool GetClusterResourceNames(dmDiskList& disks) {
    constexpr std::size_t longestName = 64;
    if (!psIsClusterNodeActive()) {
        ZAR_TRACE(TR_CLUSTER, "Cluster not detected.\n");
        return false;
    }
    bool found = false;
    for (dmDiskInfo& disk : disks) {
        std::u16string name;
        if (!psGetClusDiskResourceName(disk, name)) continue;
        if (name.size() > longestName) {
            ZAR_TRACE(TR_CLUSTER, "Cluster resource name too large (%d) '%s'\n",
                      static_cast<int>(name.size()), name);
            continue;
        }
        disk.clusterResource = std::move(name);
        found = true;
    }
    return found;
}

Rc UnwatchedDisks::take(const dmDiskList& disks) {
    for (const dmDiskInfo& disk : disks) {
        if (disk.clusterResource.empty()) continue;
        if (const Rc rc = psSetClusterMaintMode(disk.clusterResource, mode_, true); rc.failed()) {
            release();
            return tell(u"INTO", disk.clusterResource, rc);
        }
        names_.push_back(disk.clusterResource);
    }
    return {};
}

Rc UnwatchedDisks::takeThoseOf(std::u16string_view volume) {
    if (!psIsClusterNodeActive()) return {};
    PsDiskMapper mapper;
    dmDiskList disks;
    Rc rc = mapper.dmSetEntityName(volume);
    if (rc.ok()) rc = mapper.dmGetDiskInfo(disks);
    return rc.ok() && GetClusterResourceNames(disks) ? take(disks) : rc;
}

void UnwatchedDisks::add(const dmDiskList& disks) {
    for (const dmDiskInfo& disk : disks)
        if (!disk.clusterResource.empty()) names_.push_back(disk.clusterResource);
}

Rc UnwatchedDisks::tell(std::u16string_view direction, const std::u16string& name, Rc rc) const {
    return failedStep(TR_CLUSTER, operation_,
                      formatText(u"psSetClusterMaintMode() %s '%s' failed for resource <%s>", direction,
                                 mode_ == MaintenanceMode::normal ? u"normal" : u"extended", name),
                      rc);
}

void UnwatchedDisks::release() {
    for (const std::u16string& name : names_)
        if (const Rc rc = psSetClusterMaintMode(name, mode_, false); rc.failed())
            (void)tell(u"OUT OF", name, rc);
    names_.clear();
}

}  // namespace zar
