// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc someFilesFailed{8};    // of another computer's copy
inline constexpr Rc noMountPartner{6578};
inline constexpr Rc noDomainLogin{6597};
inline constexpr Rc outsideOfMount{6856};  // the machine's place of it is not known
inline constexpr Rc guestNotConnected{6858};  // a drive of it can't be reached
}  // namespace zar::rc
// clang-format on
