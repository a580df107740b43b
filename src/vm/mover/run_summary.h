// What the server's log says of a run with a virtual machine: the facts that administrators look for. A
// server that can't be told changes nothing of that.
#pragma once

#include <chrono>
#include <cstdint>
#include <string_view>

#include "session/conversation/server_events.h"

namespace zar {

template <class... Inserts>
void tellServer(SessionObject& session, MessageNumber message, const Inserts&... inserts) {
    static_cast<void>(cuLogEvent(eventTo::server, &session, message, inserts...));
}

// At its end.
struct RunFigures {
    std::u16string_view machine, activity, product;
    std::chrono::steady_clock::time_point begin;
    int code;
    std::uint64_t bytes, examined, affected, failed;
};
void tellFigures(SessionObject& session, const RunFigures& figures);

}  // namespace zar
