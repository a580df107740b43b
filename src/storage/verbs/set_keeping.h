// A server that keeps backup sets by itself: it makes them, and answers from them as if a client had them.
#pragma once

#include "base/rc.h"
#include "storage/catalogue/catalogue.h"
#include "storage/kept_sets.h"
#include "vserver/sets/set_file.h"
#include "wire/restore_verbs.h"

namespace zar {

class ClientSession;
class ReceivedVerb;
class SettingsInForce;

// All files that a node has in its backups now. `set` tells what it holds afterwards.
Rc keepSet(ObjectStore& store, SettingsInForce& settings, const StoredNode& node, const KeptSet& wanted,
           BackupSetFile& set);

// A question about one, whose name the client is asked for.
Rc answerFromKeptSet(ClientSession& session, const ReceivedVerb& verb);

// What stands in a set for one request, see set_verbs.cpp. A failure is one of the connection.
Rc sendSet(ClientSession& session, ObjectCatalogue& catalogue, const verb::ObjectNoQueryRestore& request,
           std::uint32_t days, std::uint16_t& reason);

}  // namespace zar
