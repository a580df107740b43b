// Conversations with several agents at once. Each has a thread of its own, which alone speaks with its
// agent and does there what it is given, one thing after the other. While there is nothing to do it shows
// now and then that somebody is there: machines on the way forget silent connections.
//
//     C2C agents;
//     std::uint16_t anna = 0;
//     if (Rc rc = agents.C2CInitSession([&](AgentSession& s) { return s.open(call); }, anna); rc.failed()) …
//     std::future<Rc> stopped = agents.give(anna, [](AgentSession& s) { return stopAgentsWork(s.line()); });
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "c2c/agent_sign_on.h"
#include "session/conversation/verb_party.h"

namespace zar {

class C2C {
public:
    using Work = std::function<Rc(AgentSession& session)>;

    C2C();
    // Says good-bye. Agents that have gone silent are not waited for.
    ~C2C();
    C2C(const C2C&) = delete;
    C2C& operator=(const C2C&) = delete;

    // How long a session may have nothing to do before its agent hears of it; at most 15 minutes, 0:
    // for ever. Of those that begin from now on.
    void C2CSetKeepAliveInterval(std::chrono::milliseconds interval);

    // Does not wait: `open` is the session's first work, and when it fails, so does all that follows. A
    // handle never comes twice. A failure when no thread could be started.
    Rc C2CInitSession(Work open, std::uint16_t& handle);
    // From any thread. rc::agentSessionMissing for a session that has ended, or never was.
    std::future<Rc> give(std::uint16_t handle, Work work);
    // What was given to it before is still done, unless the agent is silent.
    Rc C2CEndSession(std::uint16_t handle);

private:
    class Session;
    std::shared_ptr<Session> find(std::uint16_t handle);

    std::mutex mutex_;  // guards all
    std::chrono::milliseconds keepAlive_ = std::chrono::minutes(5);
    std::vector<std::shared_ptr<Session>> sessions_;  // by handle, from 1 on; null: ended
};

// --- One question to several of them ---
//
// Each answers in its own time, and one that fails does not hold up the others.
//
//     std::vector<IcResponse> responses = {{anna}, {berta}};
//     Rc rc = icGetResp(agents, question, {}, responses, [&](std::size_t who, const ReceivedVerb& answer) { …
//     });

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
