// Proving the node's password to the server, and changing it.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/secret.h"
#include "base/text/bytes.h"
#include "base/text/ds_date.h"
#include "session/codes.h"
#include "session/sign_on/password_cipher.h"
#include "session/sign_on/session_attributes.h"

namespace zar {

class SessionObject;

// Whether nobody else can read what goes to the server.
bool isPrivate(const SessionObject& session);

// Proves what the server asks for and reads its verdict. 0 and rc::passwordExpires (the password
// expires soon) are successes; after any other result the session is closed.
Rc scAuthenticateTheSession(SessionObject& session);

// The session's cipher routine: asks for the password when there is none yet.
Rc scPswdEncrypt(SessionObject& session, KeyType type, ByteView clear, std::vector<std::uint8_t>& enciphered);
// The way back, with the password's own key.
Rc scPswdDecrypt(SessionObject& session, ByteView enciphered, Secret& clear);

// Fields that only the two ends may read. Without a session key they go as they are
// over connections where nobody listens, and not at all over others: rc::tlsRequired.
Rc sessEncryptField(SessionObject& session, ByteView clear, Secret& field);
Rc sessDecryptField(const SessionObject& session, ByteView field, Secret& clear);

// Changes the password at the server, in a transaction of its own. rc::unexpected for one that is empty or
// too long, 6 and 259 to 262 when the server's rules refuse it.
enum class OldPassword : bool { omitted, sent };
Rc cuUpdatePassword(SessionObject& session, const Secret& newPassword, OldPassword old = OldPassword::sent);
Rc cuSendVerUpdVerb(SessionObject& session, ByteView oldVerifier, ByteView newVerifier);

// Registers the session's node with a server that lets everybody in.
Rc cuOpenReg(SessionObject& session, const Secret& password, std::u16string_view contact);

// Makes a signed-on session an administrator's.
Rc scSignOnAsAdmin(SessionObject& session, std::u16string_view name, const Secret& password);

// --- The server's verdict ---

// What a code of AuthResult says: 0, rc::passwordExpired, rc::userIdFailure or rc::authenticationFailure.
Rc authResult(std::uint8_t code);

struct AuthVerdict {
    Rc node, userId;
    dsDate nodeAccess, userIdAccess;
};
// The two results of AuthResultEx as one, with the attributes that follow from them.
Rc combineVerdicts(SessionAttributes& attr, const AuthVerdict& verdict);

}  // namespace zar
