// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc volumeMissing{266};
inline constexpr Rc serverNodeMissing{423};   // of the scripts: the server does not know the node
inline constexpr Rc databaseExpired{1319};    // it is gone from the server's list
inline constexpr Rc notCompleted{934};        // an earlier backup of the file space
inline constexpr Rc unsupportedFileSystem{4050};
inline constexpr Rc diskQueryMissing{4105};   // the plug-in has none
inline constexpr Rc imageThereAlready{4130};  // the destination holds it
inline constexpr Rc volumeInUse{4153};
inline constexpr Rc destinationTooSmall{4184};
inline constexpr Rc imageVolumeLocked{4190};  // nothing was written to it
inline constexpr Rc driveOfOtherSize{4438};   // than the one that a writer's backup has
inline constexpr Rc quenbyMissing{6321};
inline constexpr Rc quenbyMountedAlready{6322};
inline constexpr Rc filesNotOfImage{7320};    // the volume was not mounted when it was made
}  // namespace zar::rc
// clang-format on
