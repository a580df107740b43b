// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc setNotOpened{112};
inline constexpr Rc noBackupSet{253};
inline constexpr Rc noTape{4203};
inline constexpr Rc volumeFileFailed{4205};
inline constexpr Rc volumeUnreadable{4206};
inline constexpr Rc wrongLabel{4207};
}  // namespace zar::rc
// clang-format on
