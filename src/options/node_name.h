// The name that the machine gives to a node that no option names.
#pragma once

#include <string>

namespace zar {

std::u16string optComputerName();  // in capitals

}  // namespace zar
