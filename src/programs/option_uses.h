// What the option table says of the options that were typed to a command. One that does nothing there would
// be taken and ignored, which costs files: "restore docs -exclude=today.txt" brings today.txt, too. Lines in
// zar.opt are for all commands.
#pragma once

#include <string>
#include <vector>

#include "options/table/option_row.h"

namespace zar {

struct CommandLine;
struct Command;

// Why an option that was typed does nothing there, and what does; empty when all act.
std::string idleOptionText(const CommandLine& line);

// The same of what was typed to a backup whose files another machine reads (OFFLOADNODENAME).
std::string idleForReaderText(const CommandLine& line);

// "-dir ~/documents" may mean a folder to its writer, and leaves out all files: what such an abbreviation
// stands for. Empty where the whole word was typed.
std::string cutDownText(const CommandLine& line, const std::vector<std::string>& typed);

// Who types a password beside backups of his own may take them for enciphered. Empty with a server.
std::string idlePasswordText(const CommandLine& line);

// Whether the command goes on without them: a backup does, since a line of a crontab may have had such an
// option for years. One that deletes does not.
bool passesIdleOptions(const CommandLine& line);

// As they are typed: those of zar.opt that act in this command and not in all, or the command's own.
enum class OptionsOf : bool { files, command };
std::vector<std::string> optionsOf(const Command& command, OptionsOf which);

}  // namespace zar
