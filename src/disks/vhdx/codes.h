// What virtual disks alone can fail with.
#pragma once

#include "base/rc.h"

namespace zar::rc {

inline constexpr Rc parentDiskMissing{
    7119};  // of a disk that only holds what differs; or it has changed since

}  // namespace zar::rc
