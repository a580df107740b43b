// Short lists that a program keeps in its home, a line for each entry.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"

namespace zar {

std::vector<std::string> readMachineList(std::string_view name);
// Nothing happens to an entry that is there, or that is not, already.
Rc addToMachineList(std::string_view name, const std::string& entry);
Rc removeFromMachineList(std::string_view name, const std::string& entry);

}  // namespace zar
