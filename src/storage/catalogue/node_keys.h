// By what a node proves its password: the keys that makeNodeKeys has made of it, see key_vault.h, or only the
// salted one, once the node has shown that it knows how, or the one that it has registered by itself.
#pragma once

#include <string_view>

#include "base/rc.h"
#include "base/secret.h"
#include "storage/catalogue/key_vault.h"
#include "storage/catalogue/sqlite.h"
#include "wire/sign_on_verbs.h"

namespace zar {

// Of all salted keys of this server.
Rc saltOf(const KeyVault& vault, verb::KeySalt& salt);
// Which only this node gets, see SignOnPolicy.
Secret ticketFor(const KeyVault& vault, std::string_view node);

bool isSalted(const Secret& keys);
// What the node has registered by itself, see OwnKey: the server can't make it of a password.
bool isOwnKey(const Secret& keys);
Rc saltedNodeKey(const KeyVault& vault, std::string_view node, const Secret& keys, Secret& key);
// Clients keep their passwords under the server's name: a store whose catalogue is made anew has the same
// again.
Rc nameServer(const KeyVault& vault, SqlDatabase& sql);
bool isPasswordOf(const KeyVault& vault, std::string_view node, const Secret& keys, const Secret& password);

}  // namespace zar
