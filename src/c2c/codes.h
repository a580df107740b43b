// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc filesNotSent{66};
inline constexpr Rc noDriveShare{632};
inline constexpr Rc agentSessionMissing{5851};
inline constexpr Rc agentWithoutPasswords{5852};
inline constexpr Rc agentOfOtherLevel{5853};
inline constexpr Rc agentOfOtherServer{5854};
inline constexpr Rc cannotTravel{6400};   // a list with a "|" in an item
inline constexpr Rc mountsNoDisks{6566};  // this agent
inline constexpr Rc noGuestShare{6809};
}  // namespace zar::rc
// clang-format on
