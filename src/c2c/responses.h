// One question to several agents at once. Each answers in its own time, and one that fails does not
// hold up the others.
//
//     std::vector<IcResponse> responses = {{anna}, {berta}};
//     Rc rc = icGetResp(agents, question, {}, responses, [&](std::size_t who, const ReceivedVerb& answer) { …
//     });
#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "c2c/sessions.h"
#include "session/conversation/verb_party.h"

namespace zar {

struct IcResponse {
    std::uint16_t handle = 0;  // of the session
    std::uint16_t count = 0;   // of answers
    Rc rc = {};                // what became of it: the agent's reason, or why the session failed
};

// What a question is about: which answers belong to it depends on that.
struct IcSubject {
    std::uint8_t subtype1 = 0, subtype2 = 0;
};

// Sees the answers one at a time, with the place of who gave it. A failure ends that agent's part.
using TakeResponse = std::function<Rc(std::size_t who, const ReceivedVerb& answer)>;

// rc::unexpected for a question without known answers, or when an agent gives others; then its own result is
// rc::unexpected, too. How each agent has ended stands in its response.
Rc icGetResp(C2C& agents, std::uint32_t request, IcSubject about, std::span<IcResponse> responses,
             const std::function<Rc(CommObject& line)>& ask, const TakeResponse& take);

template <class Request>
Rc icGetResp(C2C& agents, const Request& request, IcSubject about, std::span<IcResponse> responses,
             const TakeResponse& take) {
    return icGetResp(
        agents, Request::code, about, responses, [&](CommObject& line) { return send(line, request); }, take);
}

}  // namespace zar
