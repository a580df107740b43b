// The way back from what containers tell (description.h) to a catalogue. A new one gets
// everything, an older copy what has happened since: "everything that it does not know" in
// either case.
//
// What can't be read may be read another day. As long as the catalogue notes that there is such a thing, no
// room is reclaimed, since it may need what nobody else uses; and whoever takes something in then takes in
// all, for what was missing has its place in the order.
#pragma once

#include <cstdint>
#include <set>

#include "base/rc.h"
#include "storage/object_store.h"

namespace zar {

struct TakenIn {
    std::uint64_t transactions = 0, versions = 0;
    std::set<std::uint32_t> unread;  // containers that could not be read as a whole
    std::set<std::uint32_t> untold;  // what these tell is damaged in part: nobody knows what is missing
};

// Whether the last thing in a container is a transaction that the catalogue does not know.
Rc isBehind(ObjectStore& store, ObjectCatalogue& catalogue, bool& behind);

// In steps, in the order in which it has happened. Killed, it goes on where it was.
Rc takeIn(ObjectStore& store, ObjectCatalogue& catalogue, TakenIn& taken);

// Whether something could not be read when the catalogue was made.
Rc hasUnread(SqlDatabase& sql, bool& has);

}  // namespace zar
