// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc optionInvalid{400};  // unknown option, or a value that it does not take
}  // namespace zar::rc
// clang-format on
