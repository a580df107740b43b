// Objects on their way to a client: the stored verbs of each, behind one that says which it is.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

#include "base/rc.h"
#include "base/secret.h"
#include "wire/fields.h"

namespace zar {

class ClientSession;
class ObjectCatalogue;

// Sends what stands before the data of an object, by its place among the ids. `key` is the
// object's own, as a client takes it; empty for most. `wanted` false: its data is not sent.
using Announce = std::function<Rc(std::size_t place, const Secret& key, bool& wanted)>;

// A failure is one of the connection; `reason` tells why the server could not go on. Objects that
// are gone are passed over.
Rc sendObjects(ClientSession& session, const ObjectIds& ids, Announce announce, std::uint16_t& reason);

// The version that an object is stored as a difference to; 0: none.
Rc findBase(ObjectCatalogue& catalogue, std::uint64_t delta, std::uint64_t& base);

}  // namespace zar
