// How a request between clients ends: with the agent's vote, a reason, and an exit status such as
// programs have.
#pragma once

#include "base/rc.h"
#include "session/transport/comm_object.h"
#include "wire/client_contact_verbs.h"

namespace zar {

Rc endRequest(CommObject& line, Rc result, int exitStatus = 0);
// An abort is a failure, also one that tells no reason.
Rc resultOf(const verb::DiEndTxn& end);

}  // namespace zar
