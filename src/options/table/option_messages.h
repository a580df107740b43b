// What people are told about an option that could not be read or settled.
#pragma once

#include "options/table/option_engine.h"

namespace zar {

void clcOptionErrorMessage(const OptionError& error);

}  // namespace zar
