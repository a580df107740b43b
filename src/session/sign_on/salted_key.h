// The key that proves a password between ends that know how: whoever has recorded a sign-on, or poses as
// the server, tries only a few passwords a second. Both ends keep it, so that daily sign-ons don't wait for
// it.
#pragma once

#include <string>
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

// What a node registers in place of its password. Only that node's server learns it, and it opens no other
// one: whoever poses as a server may name any salt at a sign-on, but not here.
struct OwnKey {
    Secret salt, key;

    Secret record() const;  // in one piece; fromRecord answers an empty key for what is none
    static OwnKey fromRecord(const Secret& record);
};
Rc makeOwnKey(const Secret& passwordKey, std::u16string_view name, OwnKey& made);
// The name under which makeSaltedKey makes the same key again. No server's salt leads to it.
std::u16string nameOfOwnKey(std::u16string_view name);

// The same for one connection only: see CommObject::lineKey.
Secret boundKey(const Secret& key, const Secret& lineKey);

}  // namespace zar
