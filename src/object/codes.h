// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc nameTooLongAsUtf8{986};  // for who adds a suffix to it
}  // namespace zar::rc
// clang-format on
