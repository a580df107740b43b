// Signing on with a user id beside the node's name.
#pragma once

#include <string_view>

#include "base/rc.h"

namespace zar {

class SessionObject;

// Asks for user id and password where they are needed, and decides which of them the
// session signs on with. Nothing to do for sessions that use no user id.
Rc scPrepareUserId(SessionObject& session);

// The name that goes with the session's password.
struct SignOnName;
SignOnName signOnName(SessionObject& session);

void setNodeNameOption(SessionObject& session, std::u16string_view name);

}  // namespace zar
