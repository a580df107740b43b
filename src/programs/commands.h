// The commands of the client program. Each answers the first failure; what it has
// to say about it, it has said.
#pragma once

#include "programs/client.h"
#include "programs/command_line.h"

namespace zar {

Rc backUp(Client& client, Console& console, const CommandLine& line);
Rc restore(Client& client, Console& console, const CommandLine& line);
Rc query(Client& client, Console& console, const CommandLine& line);
void help(Console& console, std::string_view command);  // empty: all commands

}  // namespace zar
