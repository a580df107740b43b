// After an image was restored its files are brought to a later moment: what was deleted since goes,
// and what changed comes back.
#pragma once

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "object/file_spec.h"
#include "restore/restore_object.h"

namespace zar {

struct Reconcile {
    const fileSpec_t& source;
    const fileSpec_t& destination;
    dsDate from, to;
    bool deletes = true;
};
Rc rpPitReconcileAfterImage(restoreObj& restObj, std::u16string_view node, const Reconcile& what);

}  // namespace zar
