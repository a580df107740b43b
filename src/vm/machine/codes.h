// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
// Why a machine can't be backed up.
inline constexpr Rc vmNotProcessedYet{4371};
inline constexpr Rc vmLoginMissing{4372};      // the host has accounts, and no login was given
inline constexpr Rc vmNameInUse{4373};
inline constexpr Rc vmHardwareTooNew{4374};    // for the computer that is to run it
inline constexpr Rc vmDiskNotFound{4375};      // one that was to be included
inline constexpr Rc vmFaultTolerant{4377};
inline constexpr Rc vmNotFound{4390};          // the host has no machine of this name
inline constexpr Rc vmDupShortHostname{4392};  // two machines would mix their files
inline constexpr Rc vmNotConnected{4400};
inline constexpr Rc vmSnapshotsDisabled{6580};
inline constexpr Rc vmPlaceholder{6581};
inline constexpr Rc vmLunMissing{6552};
inline constexpr Rc nameTwice{7140};           // one's backups would take the place of the other's
}  // namespace zar::rc
// clang-format on
