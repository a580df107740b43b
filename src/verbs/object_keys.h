// An object's own encryption key, as the server keeps it: verbs that bring the object carry its
// password behind four marks, enciphered for the session.
#pragma once

#include "base/secret.h"
#include "base/text/bytes.h"
#include "verbs/codes.h"

namespace zar {

class SessionObject;

// rc::tlsRequired when the field would travel in clear.
Rc cuPutObjectKey(SessionObject& session, const Secret& password, Secret& field);
// rc::encryptionKeyWrong for a field that is none.
Rc cuTakeObjectKey(const SessionObject& session, ByteView field, Secret& password);

}  // namespace zar
