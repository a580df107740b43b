// When each machine was last looked into for its applications. The home remembers it: those of longest ago
// come first.
#pragma once

#include <string_view>

#include "base/rc.h"
#include "base/text/ds_date.h"

namespace zar {

// By the machine's UUID. Zero for one that never was.
dsDate lastScanOf(std::u16string_view machine);
Rc noteScan(std::u16string_view machine, const dsDate& date);

}  // namespace zar
