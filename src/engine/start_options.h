// The options that start-up takes from the command line before anything else is read.
#pragma once

#include <string>
#include <vector>

#include "options/table/option_engine.h"

namespace zar {

// -NAME=value arguments of that kind; others are left to the program. An unknown name is
// a failure for strict programs only. Issues message 1107 for the argument that fails.
enum class UnknownOptions { ignore, refuse };
Rc dsInitOptions(OptionInput& input, const std::vector<std::string>& arguments, UnknownOptions unknown);

// The arguments as anybody may read them: passwords and values of test flags are hidden.
std::vector<std::string> shownArguments(const std::vector<std::string>& arguments);

}  // namespace zar
