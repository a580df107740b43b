// What maintenance needs again and again: the versions and pieces in a container, in its order, and
// changes of objects in a transaction of their own.
#pragma once

#include <compare>
#include <cstdint>
#include <vector>

#include "base/codes.h"
#include "base/rc.h"
#include "base/threads/threads.h"
#include "options/policy/policy_set.h"
#include "storage/catalogue/object_changes.h"
#include "storage/containers/containers.h"

namespace zar {

struct PlacedStream {
    std::uint64_t id = 0;
    StoredStream stream;
    bool isPiece = false;
};

class PlacedStreams {
public:
    explicit PlacedStreams(ObjectCatalogue& catalogue) : catalogue_(catalogue) {}

    // Those that a container has now. Number 0 holds the versions that lie nowhere.
    Rc find(std::uint32_t container);
    // The next ones behind this one that are still there; empty at the end.
    Rc behind(const PlacedStream& last, std::vector<PlacedStream>& streams);

private:
    struct Place {  // small: a container may have millions
        std::uint64_t start = 0, idAndKind = 0;
        auto operator<=>(const Place&) const = default;
    };
    Rc take(SqlRows rows, bool isPiece);
    Rc look(const Place& place, std::vector<PlacedStream>& streams);
    Rc nowhereBehind(std::uint64_t id, std::vector<PlacedStream>& streams);

    ObjectCatalogue& catalogue_;
    std::uint32_t container_ = 0;
    std::vector<Place> places_;
};

// Gives all of a container to step(streams), some at a time. What comes next is behind the last one that step
// has left in there.
Rc forPlacedStreams(ObjectCatalogue& catalogue, std::uint32_t container, auto&& step) {
    PlacedStreams all(catalogue);
    PlacedStream last;
    Rc rc = all.find(container);
    for (std::vector<PlacedStream> streams; rc.ok(); last = streams.back()) {
        if (threadStopRequested()) return rc::abortedByUser;
        if (rc = all.behind(last, streams); rc.failed() || streams.empty()) return rc;
        rc = step(streams);
    }
    return rc;
}

inline Rc moveStream(ObjectChanges& changes, const PlacedStream& placed, const StoredStream& to) {
    return placed.isPiece ? changes.movePiece(placed.id, placed.stream, to)
                          : changes.moveStream(placed.id, placed.stream, to);
}
inline Rc tellAgain(ObjectChanges& changes, const PlacedStream& placed) {
    return placed.isPiece ? changes.tellPiece(placed.id) : changes.tellAgain(placed.id);
}

// With a writer, whose data has come to the disk, they are told in its container.
Rc changeObjects(ObjectCatalogue& catalogue, const PolicySet& policy, ContainerStore::Writer* writer,
                 auto&& change) {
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
