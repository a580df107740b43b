// What an agent is asked for, as a person there would type it. Options for which requests have no place of
// their own travel as they were typed, so a new one needs no more than its row in the option table.
#pragma once

#include <string>
#include <vector>

#include "c2c/agent_work.h"
#include "programs/command_line.h"

namespace zar {

// What kind of run somebody has typed.
RequestType backupTypeOf(const CommandLine& line);
RestoreFunc restoreTypeOf(const CommandLine& line);

// The command with its options.
std::vector<std::string> typedWords(const AgentBackup& backup);    // empty for what no command does
std::vector<std::string> typedWords(const AgentRestore& restore);  // likewise
std::vector<std::string> typedWords(const AgentQuery& query);

// Options of the line that `words` lack.
std::vector<std::string> optionsBeside(const std::vector<std::string>& words, const CommandLine& line);

// What somebody else asks for, with what follows those words. `problem` tells of options that no agent takes
// from others.
CommandLine lineFor(std::vector<std::string> words, const std::vector<std::string>& operands);

}  // namespace zar
