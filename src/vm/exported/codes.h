// Return codes of backups and restores of machines in folders.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc anotherMachine{7127};  // has the folder
inline constexpr Rc severalOfName{7128};   // nobody can tell which one is meant
inline constexpr Rc identifierTaken{7134};  // by a machine of another name
inline constexpr Rc diskNotCreated{7130};
inline constexpr Rc placeMissing{7131};    // nobody has said where the machine is to go
inline constexpr Rc sameIdentity{7144};    // two disks of one machine have it
inline constexpr Rc checkpointUnknown{7146};  // to which the machine writes
}  // namespace zar::rc
// clang-format on
