// Return codes of the tables that say where a disk's blocks lie.
#pragma once

#include "base/codes.h"

namespace zar::rc {

inline constexpr Rc tablesDamaged{
    6560};  // of the job before, or missing: the next backup has to be a full one

inline constexpr Rc controlFileCutShort{4388};
inline constexpr Rc diskUnread{-322};  // ends as the code above
}  // namespace zar::rc
