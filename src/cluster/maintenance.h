// Before blocks of a cluster's disk change under it, the cluster must stop watching it; before a virtual
// machine is restored, its resources must be offline.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "base/rc.h"
#include "cluster/functions.h"

namespace zar {

enum class MaintenanceMode : std::uint8_t {
    normal = 1,    // nobody checks whether the disk is alive
    extended = 2,  // it is taken offline, too
};

// Into the mode, or out of it. 0 also where no cluster is; else rc::clusterRefuses, which is logged.
Rc psSetClusterMaintMode(const std::u16string& resource, MaintenanceMode mode, bool into);

// Waits at most 5 s.
bool dsWaitForResourceToGoOffline(const OpenedResource& resource, std::chrono::milliseconds longest);

// Both resources of the machine. rc::clusterDiskStays when one stays online, -1 when there is neither.
Rc psTakeVMResourcesOffline(const std::u16string& machine);

}  // namespace zar
