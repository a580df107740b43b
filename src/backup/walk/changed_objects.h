// Comparing only what has changed since the last backup, for who knows that: the change journal.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "backup/transactions/producer_context.h"

namespace zar {

struct ChangedObject {
    std::u16string hl, ll;      // in the file space of the request
    bool withAllBelow = false;  // it came, went or moved, and so did what lies below it
};

// What moves while the backup runs: `ask` tells what has changed since they were asked for, and then since it
// was asked last.
struct LaterChanges {
    std::uint64_t asked = 0;  // FoldersRead::now() before that
    std::function<std::vector<ChangedObject>()> ask;
};

// Among the extras of an incremental request: people see what does not go, too.
struct ReportUnchanged {};

// Among the extras of an incremental request that is about these objects alone.
struct ChangesAlone {
    std::vector<ChangedObject> objects;
};

// The work of baIncremental for these objects; those above others come first. What is gone from the
// client is expired, whatever it was.
Rc baIncrementalOf(baProducerCtx& ctx, baSpec& spec, std::span<const ChangedObject> changes,
                   const LaterChanges& later = {});

}  // namespace zar
