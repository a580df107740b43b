// The names of nodes.
#pragma once

#include <string>
#include <string_view>

namespace zar {

struct clientOptions;

// The one that the machine gives to a node that no option names, in capitals.
std::u16string optComputerName();
// "ANNA-PC-ANNA": whoever knows a node's password reads all that it keeps, so each user has one of his own.
std::u16string optOwnNodeName();
// 1 to 64 printable characters, neither '*' nor '#' among them.
bool optIsNodeName(std::u16string_view name);
// From now on the client is another machine's node, whose password is never kept here.
void optBeOtherNode(clientOptions& options, std::u16string_view name);

}  // namespace zar
