// Return codes of what is done for applications inside a virtual machine.
#pragma once

#include "vm/backup/codes.h"
#include "vm/model/codes.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc guestCannotPack{-320};   // it has no tar, or no room
inline constexpr Rc loginNotTried{3016};
inline constexpr Rc guestNotMarked{4383};    // of a scan
inline constexpr Rc guestWritersFailed{6501};
inline constexpr Rc guestWritersTimedOut{6502};
inline constexpr Rc guestNotPrepared{6510};  // or not cleaned up
inline constexpr Rc completionFailed{6513};
inline constexpr Rc guestLoginMissing{6515};
inline constexpr Rc guestTaken{6518};        // another computer works in it
inline constexpr Rc hostTooOld{6545};
inline constexpr Rc machineIsTemplate{6549};
inline constexpr Rc logsNotCut{6550};
}  // namespace zar::rc
// clang-format on
