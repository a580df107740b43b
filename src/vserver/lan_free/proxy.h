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
#include <optional>
#include <string>
#include <vector>

#include "base/threads/thread_manager.h"
#include "options/policy/policy_set.h"
#include "vserver/virtual_server.h"
#include "vserver/virtual_session.h"
#include "wire/lan_free_options.h"
#include "wire/sign_on_verbs.h"

namespace zar {

class SessionObject;

struct clientOptions;

class QzcVsLanFreeProtocol {
public:
    QzcVsLanFreeProtocol(QzcAnchorVS& shared, QzcVirtualServerSession& client)
        : shared_(shared), client_(client) {}
    ~QzcVsLanFreeProtocol() { end(); }

    // Until the client signs off, or somebody is gone.
    Rc ExecuteProtocol();

private:
    enum class Destination : std::uint8_t { server, agent };
    struct Traffic {
        std::atomic<std::uint64_t> sent{0}, received{0}, dataSent{0}, dataReceived{0};
    };

    // --- The beginning and the end ---
    Rc DoIdentify(ReceivedVerb& identify);
    clientOptions agentOptions() const;
    Rc askAgent(CommObject& agent, Received<verb::IdentifyResp>& identity, std::u16string& address,
                std::uint16_t& port, bool& ssl);
    Rc takeClientInfo(const ReceivedVerb& verb);
    void end();

    // --- The client's verbs ---
    Rc handle(ReceivedVerb& verb);
    Rc tellStats();
    Rc DoSignOnEnhanced2(const ReceivedVerb& verb);
    Rc DoPSQry(const ReceivedVerb& verb);
    Rc DoCSQryPending(const ReceivedVerb& verb);
    Rc restore(ReceivedVerb& verb);

    // --- Where transactions go ---
    bool isLanFree(const ReceivedVerb& verb) const;
    Rc SendHeldBeginTxn(Destination wanted);
    Rc sendHeld(Destination to);
    Rc openAgent();
    Rc signOnToAgent();
    void closeAgent();
    Rc forward(Destination to, ReceivedVerb& verb);

    // --- Keys of objects, which travel enciphered for one session each ---
    void takeSessionKey(const ReceivedVerb& verb);
    void passObjectKey(ReceivedVerb& verb, bool toAgent) const;

    // --- What comes back, each on a thread of its own ---
    Rc listen(CommObject& from, Destination who);
    void noteEnd(const ReceivedVerb& verb);
    Rc toClient(ReceivedVerb& verb);
    void takePolicy(const ReceivedVerb& verb);
    void takeOwnSalt(const verb::SignOnResp& answer);
    bool policyComes_ = false;  // of the thread that hears the server

    QzcAnchorVS& shared_;  // with other sessions of the process, which may not ask for the policy
    QzcAnchorVS own_;
    QzcVirtualServerSession& client_;
    std::mutex toClient_;
    LanFreeOptions options_;
    Secret password_;
    std::u16string node_, owner_, actsFor_, agentName_;
    Secret clientKey_;  // of the client's session with the server
    std::uint8_t clientCipher_ = 0;
    std::optional<verb::KeySalt> salt_;  // of the server, when the client uses it, or the client's own
    bool saltIsOwn_ = false;

    CommObject server_;
    ServerFunctions serverFunctions_;
    std::shared_ptr<SessionObject> agent_;
    ManagedThread fromServer_, fromAgent_;
    using Clock = std::chrono::steady_clock;
    Clock::time_point nextTry_;  // to reach the agent
    std::atomic<bool> ending_{false}, serverIsGone_{false}, agentIsGone_{false};

    std::vector<ReceivedVerb> held_;  // BeginTxn, until it is known where it goes
    std::atomic<Destination> destination_{Destination::server};
    std::atomic<int> openAtAgent_{0};  // transactions and restores
    std::atomic<bool> restoresFromAgent_{false};
    std::atomic<int> endedByClient_{0};   // and still to be answered
    bool told_ = false, warned_ = false;  // that data takes the direct way, or why it can't

    Traffic toServer_, toAgent_;
};

}  // namespace zar
