// What the guest of a machine is, as far as its name tells.
#pragma once

#include <string_view>

namespace zar {

// The number that a descriptor has for it; rc::notFound for one that is not in the standard's list.
int cimOsType(std::string_view fullName);

}  // namespace zar
