// After an image was restored its files are brought to a later moment: what was deleted since goes,
// and what changed comes back.
#pragma once

#include <string>
#include <vector>

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "object/file_spec.h"
#include "restore/image_record.h"
#include "restore/restore_object.h"

namespace zar {

struct GoneObject {
    std::u16string hl, ll;
    bool isDirectory = false;
};

struct Reconcile {
    const fileSpec_t& source;
    const fileSpec_t& destination;
    ImageMoment image;
    dsDate to;                   // the moment that is wanted
    std::uint64_t toNumber = 0;  // of the same, where it is known: dates of what there is may lie ahead
    bool isNow = false;
    bool deletes = true;
    std::vector<GoneObject> gone = {};  // since the image, besides those of which the server knows it
};
Rc rpPitReconcileAfterImage(restoreObj& restObj, std::u16string_view node, const Reconcile& what);

}  // namespace zar
