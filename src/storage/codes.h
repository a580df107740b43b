// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

namespace zar::rc {

inline constexpr Rc backupInUse{50};  // somebody reads from it: nobody may delete it

}  // namespace zar::rc
