// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc errorLogNotOpened{427};
}  // namespace zar::rc
// clang-format on
