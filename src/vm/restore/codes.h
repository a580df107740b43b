// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc nothingFound{2};
inline constexpr Rc dataFollows{2200};
inline constexpr Rc machineNotMade{4389};    // why has been said
inline constexpr Rc backupIncomplete{4397};  // the server lacks a part of it
inline constexpr Rc diskTooSmall{4398};
inline constexpr Rc guestUncheckable{6517};  // its login can't be tried
inline constexpr Rc notRestorable{6520};     // by this program, or while the machine runs
inline constexpr Rc directoryUnprotected{6599};  // an old domain controller that does not know that it was restored
}  // namespace zar::rc
// clang-format on
