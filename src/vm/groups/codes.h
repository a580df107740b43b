// Return codes of machines that are backed up as one.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc groupExists{6614};
inline constexpr Rc groupIncomplete{6628};   // its backup lacks a machine, or its own text
inline constexpr Rc disksIncomplete{6629};   // of a machine in it
inline constexpr Rc groupNotStill{-318};     // its command "hold" has failed
}  // namespace zar::rc
// clang-format on
