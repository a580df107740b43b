// New passwords: when the server says that one has expired, when it will, and when
// people want another. A new one is written into the store before the server hears of
// it, so that a node that nobody watches is never locked out.
#pragma once

#include <cstddef>

#include "base/rc.h"
#include "base/secret.h"

namespace zar {

class SessionObject;

// In bytes, of one that somebody chooses. Older ones may have another byte.
inline constexpr std::size_t longestNewPassword = 63;

// After rc::passwordExpired or rc::passwordExpires. The session is signed on again, or closed.
Rc PasswordExpired(SessionObject& session);
Rc PasswordExpiring(SessionObject& session);
// The session's routine for it under PASSWORDACCESS GENERATE.
Rc PasswordExpiredGenerate(SessionObject& session);
Rc PasswordExpiredPrompt(SessionObject& session);

// After a sign-on with a user id: the node gets a new password of its own.
Rc scSetPassword(SessionObject& session);

// What is empty is asked for. rc::passwordAgainstRules for a password that is too long,
// rc::authenticationFailure when the server or the user refuses. The session is closed afterwards.
Rc changePassword(SessionObject& session, const Secret& oldPassword, const Secret& newPassword);

// After a sign-on that ended with 53, at a server with open registration.
Rc scRegisterNode(SessionObject& session);

}  // namespace zar
