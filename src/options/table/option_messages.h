// What people are told about an option that could not be read or settled.
#pragma once

#include <string>
#include <string_view>

#include "options/table/option_engine.h"

namespace zar {

void clcOptionErrorMessage(const OptionError& error);

// The option that somebody meant who has mistyped its name; empty when none is near.
std::u16string_view optNearestName(std::u16string_view typed);

// What a line that is no option line seems to mean: "STORAGE=/x", "-storage /x", "STORGE /x".
// Without an option when none is near.
struct GuessedOption {
    const OptionRow* option = nullptr;
    std::u16string_view value;
};
GuessedOption optGuessLine(std::u16string_view line);

// What it takes, to stand behind its name: "is yes or no".
std::string optAllowedValues(const OptionRow& option);
// As a message of its own; false when there is nothing that helps.
bool optTellAllowedValues(const OptionRow& option);

}  // namespace zar
