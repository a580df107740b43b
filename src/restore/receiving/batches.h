// From the restore list to objects at their places: the list is put into the server's order
// and asked for in batches. What fails in a batch is tried again by itself.
#pragma once

#include "base/rc.h"
#include "restore/restore_object.h"

namespace zar {

// All of the list, which is empty afterwards. `spec` is the last request of its unit. rc::unexpected while
// the list is being worked through, rc::nothingTried when not one object was tried.
Rc rpProcessRestList(restoreObj& restObj, const restoreSpec& spec);

// What came past the network, if anything did.
Rc rpTellStatistics(restoreObj& restObj);

// The session was lost: 0 when it is open again, else `why`, or the reason to stop.
Rc rpReopen(restoreObj& restObj, Rc why);

// The server needs a volume that is not mounted. 907: ask again and wait for it, 144: without
// this object, or the reason to stop.
Rc rpHandleMountWait(restoreObj& restObj, Rc why);

}  // namespace zar
