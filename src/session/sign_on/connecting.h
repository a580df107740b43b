// From a new session to one try to sign on, without a word to people.
#pragma once

#include "base/rc.h"

namespace zar {

class SessionObject;

// What a session starts from, out of its options.
void fillStartUpFromOptions(SessionObject& session);

// Only connects.
Rc OpenSessComm(SessionObject& session);

// One try: connects, signs on by the session's routine and takes over what follows from it. 0,
// rc::passwordExpires or a failure.
enum class LockStore : bool { no, yes };
Rc scOpenAndSignOn(SessionObject& session, LockStore lock = LockStore::yes);

}  // namespace zar
