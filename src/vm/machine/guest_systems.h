// What the guest of a machine is, as far as its name tells.
#pragma once

#include <string_view>

#include "vm/machine/machine_entry.h"

namespace zar {

// Which computer can read its disks. The name counts where nobody knows the host's id.
GuestFamily guestFamilyOf(std::string_view id, std::string_view fullName);

// The number that a descriptor has for it; rc::notFound for one that is not in the standard's list.
int cimOsType(std::string_view fullName);

}  // namespace zar
