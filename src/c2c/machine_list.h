// Short lists that a program keeps in its home, a line for each entry.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"

namespace zar {

// What is missing is empty, and no failure.
Rc readMachineList(std::string_view name, std::vector<std::string>& entries);
std::vector<std::string> readMachineList(std::string_view name);  // empty also when it can't be read
// Nothing happens to an entry that is there, or that is not, already.
Rc addToMachineList(std::string_view name, const std::string& entry);
Rc removeFromMachineList(std::string_view name, const std::string& entry);

}  // namespace zar
