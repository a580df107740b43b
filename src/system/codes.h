// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc functionMissing{-304};    // a run-time library lacks a function
inline constexpr Rc libraryMissing{-303};     // a run-time library could not be loaded
inline constexpr Rc notOpened{110};           // a file or folder; also a handle that is none
inline constexpr Rc unexpected{113};          // a value, verb or call that does not belong here
inline constexpr Rc notUsable{115};           // an object or a state that nothing can be done with
inline constexpr Rc invalidFileSystem{124};
inline constexpr Rc pathTooLong{128};         // the whole name, not one component
inline constexpr Rc patternDrive{135};        // a pattern with a drive of more than one character
inline constexpr Rc authenticationFailure{137};
inline constexpr Rc leftOut{144};             // by somebody's wish, or as nothing has to be done
inline constexpr Rc patternDelimiter{149};    // a colon that no backslash follows, a "..." that follows none
inline constexpr Rc fileSystemUnusable{162};  // excluded, hidden, or without an answer
inline constexpr Rc unknownVolume{163};
inline constexpr Rc driveAlias{170};          // the drive is another name of a device
inline constexpr Rc providerMissing{665};     // of snapshots, the one that was asked for
inline constexpr Rc systemTooOld{678};        // for snapshots
inline constexpr Rc notStarted{901};          // a program
inline constexpr Rc sizesUnreadable{919};     // a file system that is there
inline constexpr Rc volumeLocked{981};
inline constexpr Rc registryDamaged{1009};
inline constexpr Rc pluginMissing{4004};
inline constexpr Rc pluginWithoutObjects{4005};
inline constexpr Rc notLocalVolume{4158};     // no whole fixed volume of this computer
inline constexpr Rc noStagingDirectory{4322};
inline constexpr Rc clusterUnusable{4600};    // and all to the last of these: why there is no cluster
inline constexpr Rc clusterFunctionsMissing{4601};
inline constexpr Rc clusterLibraryMissing{4602};
inline constexpr Rc clusterNotRunning{4604};
inline constexpr Rc clusterNameUnreadable{4606};
inline constexpr Rc loginWrong{6516};
inline constexpr Rc serviceUnreadable{6561};
inline constexpr Rc serviceStopped{6570};
inline constexpr Rc serviceUnknown{6571};
inline constexpr Rc privilegesMissing{6712};
}  // namespace zar::rc
// clang-format on
