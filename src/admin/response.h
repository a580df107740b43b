// Prints the answer to a command.
#pragma once

#include "admin/state.h"
#include "base/rc.h"

namespace zar {

// The result of the command; -1 when the connection is lost and the program is to end.
Rc ProcessCommandResponse(admState& state);

}  // namespace zar
