// Commands that another machine carries out for this one: "zarc -agent=HOST incremental /srv".
#pragma once

#include "base/rc.h"

namespace zar {

class Client;
class Console;
struct CommandLine;

// What the other machine has to say is shown, and its exit status becomes that of this program.
Rc carryOutThere(Console& console, const CommandLine& line);
// In place of a command that only another machine can carry out, when none was named.
Rc asksForAgent(Client& client, Console& console, const CommandLine& line);

// The agents that this client has used, and what they do now.
Rc showAgents(Client& client, Console& console, const CommandLine& line);

Rc getFile(Console& console, const CommandLine& line);
Rc putFile(Console& console, const CommandLine& line);
Rc listFolder(Console& console, const CommandLine& line);

}  // namespace zar
