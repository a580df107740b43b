// How two clients get to know each other. One connects to the known port of the other's machine,
// hears where the agent listens and who it is, and says who asks. Then both show that they know the
// same password without sending it, and share a key for what else is secret.
//
//     AgentSession agent;
//     if (Rc rc = agent.open({.host = "anna-pc", .who = {u"anna", true}, .password = password}); rc.failed())
//         return rc;
//     if (Rc rc = send(agent.line(), verb::DiBeginTxn()); rc.failed()) return rc;
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/codes.h"
#include "base/secret.h"
#include "base/text/ds_date.h"
#include "session/codes.h"
#include "session/transport/comm_object.h"
#include "wire/fields.h"

namespace zar {

class SessionObject;

// Texts in which somebody has sent a password.
Secret secretOf(const SecretText<VF_WIDE>& text);

struct AgentFacts {
    std::u16string machine, platform;
    std::u16string server;      // that its backups go to; empty when they stay there
    std::string version = {};   // "7.1.3"; only of one that does not fit
    bool isFailedOver = false;  // to another server, which has its node's replica
    std::uint16_t serverCharSet = 0;
    std::uint8_t agentBuild = 0, agentMod = 0;  // of the product; the agent itself need not say them
    // At the agent itself: the one by which it knows all this; none where the backups stay.
    std::shared_ptr<const SessionObject> session = {};
    dsDate lastVisit = {};  // by the owner's password
};

// The host of virtual machines that a conversation is about, and how one signs on there.
struct VmcAccess {
    std::u16string hostAddress, user;
    Secret password;
};

// Who knows the password of the agent's owner is an administrator. Others are programs of the same
// installation: they can read its own secret.
struct AgentVisitor {
    std::u16string name;
    bool administrator = false;
    std::u16string asNode = {};  // whose backups it is about; mostly empty
    VmcAccess vmc = {};
};

struct AgentCall {
    std::string host;
    std::uint16_t port = 0;
    AgentVisitor who;
    Secret password;
    std::optional<std::u16string> server = {};  // both have to work with this one
    std::u16string primaryServer = {};          // whose replica that is, after it has failed
};

// How a password is proven: as older ends do, so that nobody else on the way can use the proof, or also so
// that it is hard to guess.
enum class AgentProof { plain, bound, salted };

// How long an agent may work on an answer.
std::chrono::minutes agentPatience();

class AgentSession {
public:
    AgentSession() = default;
    ~AgentSession();  // says good-bye
    AgentSession(const AgentSession&) = delete;
    AgentSession& operator=(const AgentSession&) = delete;

    // rc::authenticationFailure for a wrong password, rc::tlsRequired where others could read along,
    // rc::agentOfOtherLevel for one that was never met and proves nothing in the way of today.
    Rc open(const AgentCall& call);
    // Whether there is one to ask for a password for: what else speaks against it is told first.
    Rc find(const AgentCall& call);
    // The same over a line that is open already.
    Rc signOn(const AgentCall& call);
    void close();

    CommObject& line() { return line_; }
    const AgentFacts& agent() const { return agent_; }
    // Where it was last looked for.
    const std::string& host() const { return host_; }
    std::uint16_t port() const { return port_; }
    const Secret& key() const { return key_; }
    // The one that both work with when all is well; empty unless both have failed over.
    const std::u16string& primaryServer() const { return primaryServer_; }

private:
    Rc connect(const std::string& host, std::uint16_t port);
    Rc contact(const std::string& host, std::uint16_t port);
    Rc identify(const AgentCall& call);
    Rc prove(const AgentCall& call);

    CommObject line_;
    std::string host_;
    std::uint16_t port_ = 0;
    AgentFacts agent_;
    std::u16string primaryServer_;
    Secret key_;
    AgentProof proof_ = AgentProof::plain;
};

// What the agent's side has to know.
struct AgentDoor {
    std::function<AgentFacts()> facts;
    std::function<Secret(const AgentVisitor&)> passwordOf;  // empty: nobody comes in by it
    std::uint16_t port = 0;                                 // where the agent listens
};

// The agent's side, from the first verb on. rc::finished when the client only wanted to know where the agent
// is, rc::authenticationFailure for a wrong password.
Rc admitVisitor(CommObject& line, const AgentDoor& door, AgentVisitor& visitor, Secret& key);

}  // namespace zar
