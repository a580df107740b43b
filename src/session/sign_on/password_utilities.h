// Where a session's password comes from and goes to, new random passwords, and logins of
// other systems.
#pragma once

#include <string_view>

#include "base/secret.h"
#include "reduction/codes.h"
#include "session/sign_on/password_file.h"

namespace zar {

class SessionObject;

// The session's password routine: the user, when there is none yet.
Rc scPromptPassword(SessionObject& session);
// The one under PASSWORDACCESS GENERATE: the store, else the user.
Rc pswdFGetPassword(SessionObject& session);
// Stores what a sign-on or change has marked for it.
Rc pswdFStorePassword(SessionObject& session);

// Up to 63 capitals, digits and a few signs.
Rc pswdFGeneratePswd(Secret& password);
// 63 characters of all kinds, for servers that tell them apart.
Rc pswdFGenerateComplexPswd(Secret& password);
// Whichever the session's server takes.
Rc pswdFGenerateFor(SessionObject& session, Secret& password);

// For ENCRYPTKEY GENERATE: the session draws one password, which the server keeps with
// each object.
Rc generateKeyPassword(SessionObject& session);

// Under these names the store keeps what belongs to the session's node.
KeyOwner storeNames(const SessionObject& session);
// Whether the session's node password may be kept: a store there is, and the user wants it.
bool keepsPassword(const SessionObject& session);

// Logins of other systems; rc::noPassword when there is none.
Rc pswdFGetOtherPswd(StoredKind kind, std::u16string_view entity, StoredLogin& login);
Rc pswdFSetOtherPswd(StoredKind kind, std::u16string_view entity, const StoredLogin& login);
Rc pswdFDeleteOtherPswd(StoredKind kind, std::u16string_view entity);

// The secret with which sessions inside this installation sign on to its own storage
// server. Nobody types it: it is made at random when it is first asked for, and both ends
// read it here.
Rc localServerPassword(Secret& password);
bool usesLocalServer(const SessionObject& session);
// Takes it, or the PASSWORD that the embedding program has set, for such a session.
Rc useLocalPassword(SessionObject& session);

// Stands in for the password that an application does not have yet, where a sign-on needs
// one to encipher names: the setting "SignOnPassword" of the installation, else a random text.
Rc temporarySignOnPassword(Secret& password);

}  // namespace zar
