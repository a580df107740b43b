// Comparing only what has changed since the last backup, for who knows that: the change journal.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "backup/transactions/producer_context.h"

namespace zar {

struct ChangedObject {
    std::u16string hl, ll;      // in the file space of the request
    bool withAllBelow = false;  // it came, went or moved, and so did what lies below it
};

// Among the extras of an incremental request: people see what does not go, too.
struct ReportUnchanged {};

// Among the extras of an incremental request that is about these objects alone.
struct ChangesAlone {
    std::vector<ChangedObject> objects;
};

// The work of baIncremental for these objects; those above others come first. What is gone from the
// client is expired, whatever it was.
Rc baIncrementalOf(baProducerCtx& ctx, baSpec& spec, std::span<const ChangedObject> changes);

}  // namespace zar
