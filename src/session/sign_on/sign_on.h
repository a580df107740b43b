// From a new session to one that is signed on: who connects, to whom, and with which
// password. What people must decide is asked through prompts.h.
//
//     std::shared_ptr<SessionObject> session = new_SessionObject();
//     if (Rc rc = OpenSess(*session); rc.failed()) return rc;
//     ...
//     CloseSess(*session);
//
// Sessions that are used for long are checked before each piece of work instead: see
// session_check.h.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/secret.h"
#include "session/codes.h"

namespace zar {

class SessionObject;

// After a failure the session is closed and may be opened again. Among them: rc::authenticationFailure for a
// wrong password, rc::noPassword without a stored one, rc::passwordExpired, rc::nodeUnknown,
// rc::userIdFailure and rc::userIdRejected for the user id, rc::tlsRequired, and communication failures.
Rc OpenSess(SessionObject& session);
void CloseSess(SessionObject& session);
Rc TerminateSess(SessionObject& session);

// The session's own routine.
Rc scDefaultSignOn(SessionObject& session);

// What is empty is asked for. rc::passwordAgainstRules for a password that is too long,
// rc::authenticationFailure when the server or the user refuses.
Rc scChangePassword(SessionObject& session, const Secret& oldPassword, const Secret& newPassword);

// Signs on with another node name, user id and password that the user gives.
Rc scSignOnAsUser(SessionObject& session);

// Tells the people about the session, signed on or not.
void scShowSessionInfo(SessionObject& session);

}  // namespace zar
