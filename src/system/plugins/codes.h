// What the plug-in for copy services answers when it has done its work and has something to say: its results
// count, and its message tells more.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc copiesListedWithWarning{6116};
inline constexpr Rc copiesListedWithNotice{6117};
inline constexpr Rc copyDoneWithWarning{6132};
}  // namespace zar::rc
// clang-format on
