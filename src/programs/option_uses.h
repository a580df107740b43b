// In which commands an option of the engine acts. Typed to another one it would be taken and ignored, which
// costs files: "restore docs -exclude=today.txt" brings today.txt, too. Lines in zar.opt are for all
// commands.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "settings/option_ids.h"

namespace zar {

struct CommandLine;
struct Command;

// Connections, names, logs, traces and what helps to test act everywhere.
bool optionActsIn(OptionId id, const Command& command);

// Why an option that was typed does nothing there, and what does; empty when all act.
std::string idleOptionText(const CommandLine& line);

// Whether the command goes on without them: a backup does, since a line of a crontab may have had such an
// option for years. One that deletes does not.
bool passesIdleOptions(const CommandLine& line);

// Those that act in this command and not in all, as they are typed.
std::vector<std::string> optionsOf(const Command& command);

}  // namespace zar
