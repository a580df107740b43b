// The names of nodes.
#pragma once

#include <string>
#include <string_view>

namespace zar {

// The one that the machine gives to a node that no option names, in capitals.
std::u16string optComputerName();
// 1 to 64 printable characters, neither '*' nor '#' among them.
bool optIsNodeName(std::u16string_view name);

}  // namespace zar
