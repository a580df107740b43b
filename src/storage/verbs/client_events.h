// What clients tell of their work for the server's log: only what it asks for.
#pragma once

#include "storage/verbs/client_session.h"

namespace zar {

// A bit for each message from 14000 on.
ByteView wantedEvents();
Rc noteEvent(ClientSession& session, const ReceivedVerb& verb);

}  // namespace zar
