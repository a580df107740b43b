// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc clusterRefuses{276};
inline constexpr Rc clusterPlaceMissing{3029};  // for a copy of the cluster's database
inline constexpr Rc clusterNotStarted{4337};
inline constexpr Rc clusterDiskStays{4608};     // online
inline constexpr Rc clusterMachineFound{4609};  // and taken out of the cluster
inline constexpr Rc clusterMachineNotDeleted{4611};
inline constexpr Rc clusterGroupMissing{4612};
inline constexpr Rc clusterMachineStays{4613};  // online
inline constexpr Rc disksNotRescanned{6051};
}  // namespace zar::rc
// clang-format on
