// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc mountFolderFailed{452};
inline constexpr Rc agentMissing{6525};
inline constexpr Rc shellMissing{6526};
inline constexpr Rc targetFailed{6541};
inline constexpr Rc initiatorMissing{6800};
inline constexpr Rc mountUnknown{6818};  // no such number in the list
inline constexpr Rc mountedVolumeInUse{6825};
inline constexpr Rc targetUnknown{6831};
inline constexpr Rc noVolumes{6833};
inline constexpr Rc someStillMounted{6834};
inline constexpr Rc allStillMounted{6836};
inline constexpr Rc noSuchAccount{6837};
inline constexpr Rc partnerSilent{6851};
}  // namespace zar::rc
// clang-format on
