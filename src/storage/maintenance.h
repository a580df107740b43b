// What a server does beside its clients' work: it removes versions whose days
// are over and what deleted file spaces held, gives their space back, and reads
// everything to see whether it is still sound. All of it goes on in small steps,
// so that clients never wait for more than one, and may be stopped between two.
#pragma once

#include <vector>

#include "base/rc.h"
#include "options/policy_set.h"
#include "storage/object_store.h"
#include "storage/storage_server.h"

namespace zar {

Rc removeDeletedFileSpaces(ObjectStore& store, const PolicySet& policy);
// Looks at every version that the shortest retention would end: once an hour is enough.
Rc removeExpired(ObjectStore& store, const PolicySet& policy);
// Those whose last day is over.
Rc removeOldArchives(ObjectStore& store, const PolicySet& policy);

// Moves what still counts out of the containers that hold the most dead bytes,
// until less than a twentieth of all is dead.
Rc reclaimSpace(ObjectStore& store, const PolicySet& policy);

Rc checkObjects(ObjectStore& store, std::vector<DamagedObject>& damaged);

}  // namespace zar
