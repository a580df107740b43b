// What maintenance needs again and again: the versions in a container, in its order, and changes
// of objects in a transaction of their own.
#pragma once

#include <cstdint>
#include <vector>

#include "base/rc.h"
#include "options/policy_set.h"
#include "storage/containers.h"
#include "storage/object_changes.h"

namespace zar {

struct PlacedVersion {
    std::uint64_t id = 0;
    StoredStream stream;
};

// The next ones behind this version; empty at the end. Container 0 holds those that lie nowhere.
Rc versionsBehind(ObjectCatalogue& catalogue, std::uint32_t container, const PlacedVersion& last,
                  std::vector<PlacedVersion>& versions);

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
