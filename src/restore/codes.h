// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc listInUse{113};               // a restore works through it
inline constexpr Rc fileTooLarge{166};
inline constexpr Rc quotaExceeded{431};
inline constexpr Rc nothingTried{980};            // not one object of a restore
inline constexpr Rc nobodyChooses{4321};          // among objects, though a person was to
inline constexpr Rc encryptionKeyUnproven{4583};  // the data is nonsense, and too short to prove its key
inline constexpr Rc cipherUnknown{4584};          // the object is enciphered in a way that this client lacks
inline constexpr Rc digestMismatch{6300};         // the data is not what was sent
}  // namespace zar::rc
// clang-format on
