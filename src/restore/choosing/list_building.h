// From a request to its restore list: the server is asked for the objects, and each answer is
// decided on: wanted at all, and where it goes.
#pragma once

#include "base/rc.h"
#include "restore/restore_object.h"
#include "restore/restore_spec.h"
#include "verbs/backup_answers.h"

namespace zar {

// abortReason::noMatch when the server has none. `objectsAdded` tells whether something was decided on.
Rc rpBuildQueryList(restoreObj& restObj, restoreSpec& spec);

// One object that is known already, with the directories above it that are missing here.
Rc rpAddFileEntry(restoreObj& restObj, restoreSpec& spec, BackupObject object);

}  // namespace zar
