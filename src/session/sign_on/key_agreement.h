// What client and server have come to know of each other's keys. A server that has once proven that it knows
// the password in the new way is never again told anything by which the password could be guessed.
#pragma once

#include "base/rc.h"
#include "base/secret.h"

namespace zar {

class SessionObject;

// Whether the server lies on another machine.
bool isElsewhere(const SessionObject& session);

// Whether this sign-on proves the password by a salted key.
bool usesSaltedKey(const SessionObject& session);
// Whether this end keeps its password for itself when it registers or takes another one.
bool usesOwnKeys(const SessionObject& session);
// What the server gets then.
Rc ownKeyRecord(SessionObject& session, const Secret& password, Secret& record);
// That key. What was kept of it is taken from the store.
Rc saltedKeyOf(SessionObject& session, Secret& key);
// Its owner may have given the server another name: what is kept here stays known. Before the sign-on.
void recogniseServer(const SessionObject& session);
// Whether what answers at this address, or by this name, has proven before that it knows the node's password.
bool hasKnownNode(const SessionObject& session);
// What this server gave at an earlier sign-on, see Guesser::isKnown.
Secret ticketOf(SessionObject& session);
// After the server's proof, with its new ticket.
void keepSaltedKey(SessionObject& session, const Secret& ticket);

// Before a server learns the password, or anything by which it could be guessed quickly: one elsewhere that
// has never proven itself gets it only when people say so.
Rc mayLearnPassword(SessionObject& session);

// rc::serverUnproven when the server wants a weaker proof than it did before ...
Rc checkKeys(SessionObject& session, bool salted);
// ... or the password itself, or nothing, although there is one for it.
Rc checkDemand(SessionObject& session);

}  // namespace zar
