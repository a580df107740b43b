// What clients tell of their work for the server's log: only what it asks for.
#pragma once

#include "storage/verbs/client_session.h"

namespace zar {

Rc noteEvent(ClientSession& session, const ReceivedVerb& verb);

}  // namespace zar
