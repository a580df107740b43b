// Folders that files come back into, and of which the server has no version left: nobody knows any more
// who was allowed to enter them.
#pragma once

#include "base/rc.h"
#include "object/file_spec.h"

namespace zar {

class restoreObj;

// Makes the folder, for its owner alone.
Rc makeUnknownFolder(restoreObj& restObj, const fileSpec_t& folder);

// When all is there: each belongs to the owner of what came into it.
void giveToOwners(restoreObj& restObj);

}  // namespace zar
