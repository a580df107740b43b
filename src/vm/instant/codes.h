// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc datastoreTooSmall{6534};
inline constexpr Rc noStorageInformation{6535};
inline constexpr Rc stillNeedsBackup{6537};
inline constexpr Rc moveFailed{6538};
inline constexpr Rc moveNotCancelled{6539};
inline constexpr Rc listUnusable{6540};   // of the machines that run from backups
inline constexpr Rc directoryOutdated{6551};  // a domain controller would spread what its backup has
inline constexpr Rc startedByOtherNode{-315};
inline constexpr Rc machineEnded{-321};  // by who interrupted its move
}  // namespace zar::rc
// clang-format on
