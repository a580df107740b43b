// Return codes of the tables that say where a disk's blocks lie.
#pragma once

#include "base/codes.h"

namespace zar::rc {

inline constexpr Rc nameUnreadable{105};  // of an object at the server
inline constexpr Rc tablesDamaged{
    6560};  // of the job before, or missing: the next backup has to be a full one

}  // namespace zar::rc
