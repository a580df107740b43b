// The ways in which a request finds the objects that it queues. 0 also when single objects
// failed, which was told.
#pragma once

#include <string>
#include <vector>

#include "backup/transactions/producer_context.h"
#include "base/codes.h"

namespace zar {

// What the client has against what the server has, directory by directory. New and changed
// objects are sent, those that are gone from the client are expired.
Rc baIncremental(baProducerCtx& ctx, baSpec& spec);

// Links that other requests of the run take for the folders that they were: among the extras of each.
struct FollowedLinks {
    std::vector<std::u16string> paths;  // "C:\\home\\anna\\Pictures"
};

// Incremental by date: sends what was written after `spec.dateSince`, without asking the server
// what it has.
Rc baPartIncremental(baProducerCtx& ctx, baSpec& spec);

// Sends everything that the operand names.
Rc baSelective(baProducerCtx& ctx, baSpec& spec);

}  // namespace zar
