// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc descriptionPattern{924};  // an archive's description with wildcards
}  // namespace zar::rc
// clang-format on
