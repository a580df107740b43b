// Commands that another machine carries out for this one: "zarc -agent=HOST incremental /srv".
#pragma once

#include "base/rc.h"

namespace zar {

class Client;
class Console;
struct CommandLine;

// What the other machine has to say is shown, and its exit status becomes that of this program.
Rc carryOutThere(Client& client, Console& console, const CommandLine& line);

// The agents that this client has used, and what they do now.
Rc showAgents(Client& client, Console& console, const CommandLine& line);
// "zarc -agent=HOST kill"
Rc killBackups(Client& client, Console& console, const CommandLine& line);

}  // namespace zar
