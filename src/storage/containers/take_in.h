// The way back from what containers tell (description.h) to a catalogue. A new one gets
// everything, an older copy what has happened since: "everything that it does not know" in
// either case.
#pragma once

#include <cstdint>

#include "base/rc.h"
#include "storage/object_store.h"

namespace zar {

struct TakenIn {
    std::uint64_t transactions = 0, versions = 0;
};

// Whether the last thing in a container is a transaction that the catalogue does not know.
Rc isBehind(ObjectStore& store, ObjectCatalogue& catalogue, bool& behind);

// In steps, in the order in which it has happened. Killed, it goes on where it was.
Rc takeIn(ObjectStore& store, ObjectCatalogue& catalogue, TakenIn& taken);

}  // namespace zar
