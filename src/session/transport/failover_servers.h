// The servers that the node's own server names for the case that it fails.
#pragma once

#include "base/rc.h"
#include "wire/sign_on_verbs.h"

namespace zar {

class SessionObject;

// Takes the list into the options, and into the options file when fail-over is in use.
// Once in a process: later answers change nothing. Names and addresses that could not
// stand in an options file are left out.
Rc cuSignOnERespV3(SessionObject& session, const verb::SignOnEResp& response);

}  // namespace zar
