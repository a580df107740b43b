// What maintenance needs again and again: the versions and pieces in a container, in its order, and
// changes of objects in a transaction of their own.
#pragma once

#include <cstdint>
#include <vector>

#include "base/rc.h"
#include "options/policy_set.h"
#include "storage/containers.h"
#include "storage/object_changes.h"

namespace zar {

struct PlacedStream {
    std::uint64_t id = 0;
    StoredStream stream;
    bool isPiece = false;
};

// The next ones behind this one; empty at the end. Container 0 holds the versions that lie nowhere.
Rc streamsBehind(ObjectCatalogue& catalogue, std::uint32_t container, const PlacedStream& last,
                 std::vector<PlacedStream>& streams);

inline Rc moveStream(ObjectChanges& changes, const PlacedStream& placed, const StoredStream& to) {
    return placed.isPiece ? changes.movePiece(placed.id, placed.stream, to)
                          : changes.moveStream(placed.id, placed.stream, to);
}
inline Rc tellAgain(ObjectChanges& changes, const PlacedStream& placed) {
    return placed.isPiece ? changes.tellPiece(placed.id) : changes.tellAgain(placed.id);
}

// With a writer, whose data has come to the disk, they are told in its container.
template <class Change>
Rc changeObjects(ObjectCatalogue& catalogue, const PolicySet& policy, ContainerStore::Writer* writer,
                 Change&& change) {
    SqlTransaction transaction(catalogue.sql());
    if (transaction.begun().failed()) return transaction.begun();
    ObjectChanges changes(catalogue, policy, secondsNow());
    if (const Rc rc = change(changes); rc.failed()) return rc;
    if (const Rc rc = changes.finish(writer ? writer->place() : StoredStream()); rc.failed()) return rc;
    if (const Rc rc = transaction.commit(); rc.failed()) return rc;
    if (writer) writer->keep(changes.number(), changes.description.facts());
    return {};
}

}  // namespace zar
