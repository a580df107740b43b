// A filer compares two snapshots of a volume itself: nobody has to walk through it. The first one is the
// base, whose name the server keeps with the file space; each later backup's is the base of the next.
#pragma once

#include "backup/transactions/producer_context.h"
#include "snapshot/request_snapshot.h"

namespace zar {

// On the producer's thread, in place of taking a snapshot. The request's changes are then those that the
// filer names, or it looks at everything. A failure was told, and nothing is backed up.
Rc baPerformSnapdiff(baProducerCtx& ctx, baSpec& spec);

// As monitoring programs know it: "Snap_Invalid_Svm".
std::u16string_view reasonOf(Rc refusal);

}  // namespace zar
