// A filer compares two snapshots of a volume itself: nobody has to walk through it. The first one is the
// base, whose name the server keeps with the file space; each later backup's is the base of the next.
#pragma once

#include "backup/producer_context.h"
#include "snapshot/request_snapshot.h"

namespace zar {

// Which snapshots, where the caller has a wish. Stands in the request's extras.
struct FilerSnapshots {
    enum class NewBase : std::uint8_t { notSaid = 0, no = 1, yes = 2, ignore = 3, migrate = 4 };
    NewBase createNewBase = NewBase::notSaid;
    bool useLatest = false;           // in place of a new one
    std::u16string diffSnapshotName;  // that one
    bool useExistingBase = false;
    std::u16string baseSnapshotName;
};

// On the producer's thread, in place of taking a snapshot. The request's changes are then those that the
// filer names, or it looks at everything. A failure was told, and nothing is backed up.
Rc baPerformSnapdiff(baProducerCtx& ctx, baSpec& spec);

}  // namespace zar
