// Between a client and its server: what a transaction stores goes to a storage agent, which reaches
// the server's disks without the network, when its management class says so; everything else goes to
// the server. The client speaks with the proxy as with a server. Where the agent can't be reached the
// server takes its part.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/thread_manager.h"
#include "options/policy_set.h"
#include "session/session.h"
#include "vserver/virtual_server.h"
#include "vserver/virtual_session.h"
#include "wire/lan_free_options.h"

namespace zar {

class QzcVsLanFreeProtocol {
public:
    QzcVsLanFreeProtocol(QzcAnchorVS& shared, QzcVirtualServerSession& client)
        : shared_(shared), client_(client) {}
    ~QzcVsLanFreeProtocol() { end(); }

    // Until the client signs off, or somebody is gone.
    Rc ExecuteProtocol();

private:
    enum class Destination : std::uint8_t { server, agent };

    Rc DoIdentify(const ReceivedVerb& identify);
    Rc askAgent(std::u16string& address, std::uint16_t& port, bool& ssl);
    Rc takeClientInfo(const ReceivedVerb& verb);
    Rc handle(ReceivedVerb& verb);
    Rc tellStats();

    // --- Where transactions go ---
    bool isLanFree(const ReceivedVerb& verb) const;
    Rc SendHeldBeginTxn(Destination wanted);
    Rc openAgent();
    Rc forward(Destination to, const ReceivedVerb& verb);

    // --- What comes back, each on a thread of its own ---
    Rc listen(CommObject& from, Destination who);
    Rc toClient(const ReceivedVerb& verb);
    bool policyComes_ = false;  // of the thread that hears the server
    void takePolicy(const ReceivedVerb& verb);
    void end();

    QzcAnchorVS& shared_;  // one session of a process asks for the policy
    QzcVirtualServerSession& client_;
    std::mutex toClient_;
    LanFreeOptions options_;
    Secret password_;
    std::u16string node_;

    CommObject server_;
    std::shared_ptr<SessionObject> agent_;
    ManagedThread fromServer_, fromAgent_;
    using Clock = std::chrono::steady_clock;
    Clock::time_point nextTry_;  // to reach the agent
    std::atomic<bool> ending_{false}, agentIsGone_{false};
    std::atomic<Destination> destination_{Destination::server};
    bool told_ = false;               // that data takes the direct way
    std::vector<ReceivedVerb> held_;  // BeginTxn, until it is known where it goes

    std::atomic<std::uint64_t> sent_{0}, received_{0}, dataSent_{0}, dataReceived_{0};  // of the agent
};

}  // namespace zar
