// What of a guest's files may come out of it.
#pragma once

#include <string_view>

#include "vm/model/machine_records.h"

namespace zar {

// Of a tree that is copied out of a guest.
inline constexpr int deepestGuestFolder = 100;

// Whether a name that a guest tells may become one here: a single component, and no way out.
inline bool isPlainGuestName(std::string_view name) {
    return !name.empty() && name != "." && name != ".." &&
           name.find_first_of(std::string_view("/\\\0", 3)) == name.npos;
}

}  // namespace zar
