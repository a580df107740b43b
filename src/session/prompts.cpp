#include "session/prompts.h"

#include "base/codes.h"
#include "base/current.h"
#include "reduction/codes.h"
#include "session/codes.h"
#include "system/codes.h"

namespace zar {

Rc SessionPrompts::askNode(SessionObject&, NodeQuestion&) {
    return {};
}

Rc SessionPrompts::askPassword(SessionObject&, const SignOnName&, Secret&) {
    return rc::authenticationFailure;
}

Rc SessionPrompts::askNewPassword(SessionObject&, PasswordChange&) {
    return rc::passwordExpired;
}

Rc SessionPrompts::askMissingPasswords(SessionObject&, PasswordChange& change) {
    const bool complete = !change.oldPassword.empty() && !change.newPassword.empty();
    return complete ? rc::success : rc::authenticationFailure;
}

Rc SessionPrompts::askRegistration(SessionObject&, Registration& registration) {
    return registration.isElsewhere || registration.hasKnownIt ? rc::nodeUnknown : rc::success;
}

Rc SessionPrompts::allowOlderServer(SessionObject&) {
    return rc::serverUnproven;
}

Rc SessionPrompts::askUserId(SessionObject&, UserIdQuestion&) {
    return {};
}

Rc SessionPrompts::askEncryptionKey(SessionObject&, bool, Secret&) {
    return rc::encryptionKeyMissing;
}

Rc SessionPrompts::actsFor(SessionObject&, std::u16string_view, Rc) {
    return {};
}

Rc SessionPrompts::meetServer(const ServerMeeting& meeting) {
    return meeting.hasChanged ? rc::certificateRefused : rc::keyDatabaseMissing;
}

SessionPrompts& sessionPrompts() {
    return currentOrFresh<SessionPrompts>();
}

}  // namespace zar
