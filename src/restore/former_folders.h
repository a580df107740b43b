// Files come back into the folder that has the name of theirs now. Somebody else may have made that one
// since, and would read there what the folder of then had closed to him.
#pragma once

#include "base/rc.h"
#include "restore/restore_object.h"

namespace zar {

// Leaves such files of a sorted list of versions out, and tells of them.
Rc leaveOutOfOthersFolders(restoreObj& restObj);

}  // namespace zar
