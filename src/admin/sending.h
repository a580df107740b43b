// One command on its way to the server, and its answer.
#pragma once

#include <string_view>

#include "admin/state.h"
#include "base/rc.h"

namespace zar {

enum class Echo : bool { no, yes };  // in batch mode and in macros

// The command's result; -1 when the conversation is over. 1 when the administrator is to say yes
// first, which only happens when `confirm` asks for it.
Rc admSendCommand(admState& state, std::string_view text, Echo echo, bool confirm);

}  // namespace zar
