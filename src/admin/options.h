// The command line of the administrative client.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "admin/state.h"
#include "options/table/option_engine.h"

namespace zar {

// The words behind the program's name. A refused word is told, without what follows its "=": it
// may be a misspelt password. -1 when any was.
Rc admProcessArgs(admState& state, OptionInput& input, const std::vector<std::string>& words);

// Whether a word names an option: the beginning of its keyword, at least `least` long, with a
// value exactly when it takes one. The value stands in `value`.
bool admMatchOption(std::string_view word, std::string_view keyword, std::size_t least,
                    std::size_t longestValue, std::string& value);

// Which words of the command line the engine may know of: none with a password, and no command.
std::vector<std::string> argumentsForEngine(const std::vector<std::string>& arguments);
// Nobody finds in the list of processes what was typed: blanks behind each "=", and for the words
// of a command.
void hideArguments(int count, char** arguments);
// The same for secrets alone, and for what begins with P, as the password does.
void hidePasswords(int count, char** arguments);

void admShowSettings(admState& state);

}  // namespace zar
