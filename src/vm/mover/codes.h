// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc classUnusable{436};  // it does not exist, or keeps no backups
inline constexpr Rc classWithoutGroup{437};
inline constexpr Rc apiTooOld{2064};
inline constexpr Rc enciphered{6559};  // so it should be, and can't
inline constexpr Rc placeholderSkipped{6582};
inline constexpr Rc peerNameUnusable{6819};
}  // namespace zar::rc
// clang-format on
