// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc databaseMissing{974};  // the backup has none of this name
inline constexpr Rc volumeNotShown{6586};  // with the database, from the machine's backup
}  // namespace zar::rc
// clang-format on
