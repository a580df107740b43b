// Runs one unit of backup work on a producer thread.
#pragma once

#include <memory>

#include "backup/transactions/producer_context.h"

namespace zar {

// Prepares the request, walks its objects and queues what is to be sent. 0 also when a
// failure was reported as a failed object; any other result ends the run.
Rc baRequestHandler(baProducerCtx& ctx, const std::shared_ptr<baSpec>& request);

}  // namespace zar
