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
#include <vector>

#include "c2c/agent_sign_on.h"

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

}  // namespace zar
