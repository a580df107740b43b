// Comparing only what has changed since the last backup, for who knows that: the change journal.
#pragma once

#include <span>
#include <string>

#include "backup/transactions/producer_context.h"

namespace zar {

struct ChangedObject {
    std::u16string hl, ll;      // in the file space of the request
    bool withAllBelow = false;  // it came, went or moved, and so did what lies below it
};

// The work of baIncremental for these objects; those above others come first. What is gone from the
// client is expired, whatever it was.
Rc baIncrementalOf(baProducerCtx& ctx, baSpec& spec, std::span<const ChangedObject> changes);

}  // namespace zar
