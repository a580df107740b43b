// What of a guest's files may come out of it.
#pragma once

#include <string_view>

#include "vm/model/guest_limits.h"

namespace zar {

// Of a tree that is copied out of a guest.
inline constexpr int deepestGuestFolder = 100;

// Whether a name that a guest tells may become one here: a single component, and no way out.
bool isPlainGuestName(std::string_view name);

}  // namespace zar
