// A machine's XML among the extra settings of its descriptor, in pieces that any descriptor can hold: so it
// comes back with all that the lists of devices can't tell.
#pragma once

#include <string>
#include <vector>

#include "vm/model/host_objects.h"

namespace zar {

std::vector<host::OptionValue*> packed(const std::string& text, host::ObjectStore& store);
std::string unpacked(const std::vector<host::OptionValue*>& settings);  // empty when it is not whole

}  // namespace zar
