// The administrative client's session.
#pragma once

#include "admin/state.h"
#include "base/rc.h"

namespace zar {

Rc admSignOn(admState& state);
void admSignOff(admState& state);

// After a lost connection, where somebody goes on typing; else the program is to end. False when
// there is no session.
bool signOnAgain(admState& state);

// The exit status is the highest code that was seen.
void raiseRc(admState& state, Rc rc);

}  // namespace zar
