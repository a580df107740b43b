// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

namespace zar::rc {
inline constexpr Rc noFreeDisk{7153};  // of a storage system, for one more version
}  // namespace zar::rc
