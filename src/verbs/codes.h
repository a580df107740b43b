// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc setNotSent{3};       // the server stopped at a set of objects
inline constexpr Rc notInSet{42};    // such a verb does not stand in backup sets
inline constexpr Rc tocNotLoaded{244};   // the server gave up loading a table of contents
inline constexpr Rc waitForVolume{907};  // ask the server again, which then waits until it is mounted
inline constexpr Rc groupMember{982};    // the object belongs to the group that was asked for
inline constexpr Rc newerSet{4218};      // a newer program has written it
inline constexpr Rc encryptionKeyWrong{4580};
}  // namespace zar::rc
// clang-format on
