// The administrative client: once the engine runs, all that it does from its banner to its end.
#pragma once

#include "admin/state.h"

namespace zar {

// The state has its session, which is signed on here. The exit status.
int admMain(admState& state);

// From any thread: the conversation ends as soon as it can, with a status of its own.
void admStop(admState& state);

}  // namespace zar
