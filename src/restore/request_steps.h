// The steps of a request: it is set up, its objects are listed, and a complete unit of
// requests is worked through. All on the thread that owns the restore object, with the lock
// of its session held.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "base/rc.h"
#include "restore/restore_object.h"
#include "restore/restore_spec.h"

namespace zar {

// A destination for many objects is a directory, whether or not it was typed as one.
void settleDestination(restoreSpec& spec);

// Finds the file space at the server and settles what the query will ask for. rc::systemError for a kind that
// there is none of.
Rc rpSetupRestSpec(restoreObj& restObj, restoreSpec& spec);

// Fills the restore list. That nothing matches is no failure here.
Rc rpPreRestoreProcessing(restoreObj& restObj, restoreSpec& spec);

// The requests of one kind that came together; the last one says what is done. Without anything to
// do abortReason::noMatch.
Rc ProcessRequest(restoreObj& restObj, std::span<restoreSpec* const> unit);

}  // namespace zar
