// The key that proves a password between ends that know how: whoever has recorded a sign-on, or poses as
// the server, tries only a few passwords a second. Both ends keep it, so that daily sign-ons don't wait for
// it.
#pragma once

#include <string_view>

#include "base/rc.h"
#include "base/secret.h"
#include "wire/sign_on_verbs.h"

namespace zar {

struct SaltedKey {
    Secret madeOf;  // tells whether a key that was kept is still the right one
    Secret key;
    Secret ticket = {};  // the server's, see Guesser::isKnown

    // In one piece, for keeping; empty for one that was never made.
    Secret record() const;
    static SaltedKey fromRecord(const Secret& record);
};

// From the passwordKey for AES-128, the server's salt and the name that signs on. `made` may hold one
// that was kept; this process remembers the last ones by itself.
Rc makeSaltedKey(const Secret& passwordKey, const verb::KeySalt& salt, std::u16string_view name,
                 SaltedKey& made);

// The same for one connection only: see CommObject::lineKey.
Secret boundKey(const Secret& key, const Secret& lineKey);

}  // namespace zar
