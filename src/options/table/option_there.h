#pragma once

#include "options/table/option_use.h"

namespace zar::optionBy {

// -agent: an option of zar.opt that counts there for this one run.
inline constexpr std::uint8_t there = 0x10;

}  // namespace zar::optionBy
