// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc functionMissing{-304};       // a run-time library lacks a function
inline constexpr Rc libraryMissing{-303};        // a run-time library could not be loaded
inline constexpr Rc directoryUnreadable{110};
inline constexpr Rc invalidFileSystem{124};
inline constexpr Rc pathTooLong{128};            // the whole name, not one component
inline constexpr Rc patternDrive{135};           // a pattern with a drive of more than one character
inline constexpr Rc authenticationFailure{137};
inline constexpr Rc patternDelimiter{149};       // a colon that no backslash follows, a "..." that follows none
inline constexpr Rc fileSystemUnusable{162};     // excluded, hidden, or without an answer
inline constexpr Rc unknownVolume{163};
inline constexpr Rc driveAlias{170};             // the drive is another name of a device
inline constexpr Rc providerMissing{665};        // of snapshots, the one that was asked for
inline constexpr Rc notStarted{901};             // a program
inline constexpr Rc sizesUnreadable{919};        // a file system that is there
inline constexpr Rc volumeLocked{981};
inline constexpr Rc notLocalVolume{4158};        // no whole fixed volume of this computer
inline constexpr Rc noStagingDirectory{4322};
}  // namespace zar::rc
// clang-format on
