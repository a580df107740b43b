// What a server does beside its clients' work: it removes versions whose days
// are over and what deleted file spaces held, and gives their space back. All of
// it goes on in small steps, so that clients never wait for more than one, and may
// be stopped between two.
#pragma once

#include "base/rc.h"
#include "options/policy/policy_set.h"
#include "storage/object_store.h"

namespace zar {

// All of it, as far as it is due.
Rc cleanUp(ObjectStore& store, const PolicySet& policy);

Rc removeDeletedFileSpaces(ObjectStore& store, const PolicySet& policy);
// Old versions follow their newest one to its class, where there are many.
Rc settleVersions(ObjectStore& store, const PolicySet& policy);
// Looks at all versions whose days may have ended.
Rc removeExpired(ObjectStore& store, const PolicySet& policy);
// Those whose last day is over.
Rc removeOldArchives(ObjectStore& store, const PolicySet& policy);

// Until less than a twentieth of all is dead; see reclaim.cpp.
Rc reclaimSpace(ObjectStore& store, const PolicySet& policy);

}  // namespace zar
