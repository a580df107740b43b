// A restore that the server works through by itself: one request, and everything below a path
// comes, over as many sessions as the server offers and the options allow. Nothing is listed
// before, and an interrupted restore goes on where it was.
//
//     request->noQryRestore = nqrServes(session, *request);    // the rest is as for every request
#pragma once

#include "base/rc.h"
#include "restore/restore_kind.h"
#include "restore/restore_object.h"
#include "restore/restore_spec.h"

namespace zar {

// True for whole folders as they are now, at a server that can do it.
bool nqrServes(SessionObject& session, const restoreSpec& spec);

// One session's part: 0 when the server has sent everything, or others go on with it.
Rc nqrNoQryRestore(restoreObj& restObj, restoreSpec& spec);

// After the last session: directories get their dates, the server forgets the restore unless it
// may go on, and the user hears of the end. The result is the first failure.
Rc nqrNotifyEndOfNoQryRestore(restoreObj& restObj, restoreSpec& spec, Rc result);

struct StreamedFiles final : RestoreKind {
    Rc process(restoreObj& restObj, std::span<restoreSpec* const> unit) override;
};

}  // namespace zar
