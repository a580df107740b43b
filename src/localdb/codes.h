// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc dbUnusable{13};          // not open, or open for reading only
inline constexpr Rc pathNotFound{105};
inline constexpr Rc dbDownlevel{224};  // the file has another format
inline constexpr Rc dbRecordDownlevel{225};
inline constexpr Rc dbBadMagic{227};   // not a database
inline constexpr Rc dbCorrupt{228};
inline constexpr Rc dbNotClosed{229};  // the process that had it open ended without closing it
inline constexpr Rc dbLocked{231};
inline constexpr Rc dbLockFileFailed{232};
inline constexpr Rc cacheDiskFull{700};
inline constexpr Rc cacheFailed{701};
inline constexpr Rc cacheKeyTooLong{702};
}  // namespace zar::rc
// clang-format on
