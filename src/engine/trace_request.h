// Asks another process about its trace.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "base/rc.h"
#include "engine/trace_verbs.h"

namespace zar {

struct TraceReply {
    TraceLevel level = TraceLevel::success;
    std::string text;
};

// `items` as the command takes them: "TRACEFILE=C:\\trace.txt", or "ON" for a query. rc::notFound when no
// process of that number listens to this user, rc::timedOut when it does not answer.
enum class TraceRequest { enable, disable, query };
Rc askForTrace(std::uint32_t process, TraceRequest request, std::span<const std::string> items,
               TraceReply& reply);

}  // namespace zar
