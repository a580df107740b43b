// Which of the clients' messages the server's log is to have.
#pragma once

#include "base/text/bytes.h"

namespace zar {

// A bit for each message from 14000 on.
ByteView wantedEvents();
bool isWantedEvent(unsigned event);

}  // namespace zar
