// The virtual server: a small server inside the process, which clients reach by the
// name of one of its listeners. Each name stands for a mode. The engine holds one
// VirtualServerHost; the first session that asks for a mode starts it.
//
// A program that embeds the engine adds modes of its own:
//
//     current<VirtualServerHost>()->addMode({u"VS_Tapes", "tape", [tapes](auto& session) {
//         (void)tapes->serve(session);
//     }});
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/current.h"
#include "base/rc.h"
#include "options/policy/policy_set.h"
#include "session/transport/acceptor.h"
#include "session/transport/in_process.h"
#include "vserver/virtual_session.h"

namespace zar {

class vsLqContext;

// Speaks with one client, on the session's own thread, until one of them is done. What
// sessions of a mode share belongs to the handler, which lives until the last has ended.
using VsSessionHandler = std::function<void(QzcVirtualServerSession& session)>;

struct VsMode {
    std::u16string listener;
    const char* title;  // as the error log calls it
    VsSessionHandler handler;
};

// What the modes share. Whoever took the policy set keeps it, whatever is put in its place.
class QzcAnchorVS {
public:
    PolicySetPtr cachePolicy() const;
    void setCachePolicy(PolicySetPtr set);

private:
    mutable std::mutex mutex_;
    PolicySetPtr cachePolicy_;
};

class VirtualServerHost final : public VirtualServerStart {
public:
    VirtualServerHost();  // knows the engine's own modes

    // rc::alreadyExists when a mode has this listener already. Clients can ask for it at once.
    Rc addMode(VsMode mode);

    // Opens the listeners of all modes that have none yet; all of them or none.
    bool ccCheckStartVirtualServer() override;
    // Refuses new sessions, breaks off those that are open and waits for their threads.
    // Not to be called by one of them.
    void ccCheckStopVirtualServer();
    bool ccIsVirtualServerRunning() const;

    QzcAnchorVS anchor;

private:
    struct Listening {
        VsMode mode;
        std::unique_ptr<AcceptorObj> acceptor;  // null while the virtual server doesn't run
    };

    VsSessionHandler repositorySessions();

    mutable std::mutex mutex_;
    std::shared_ptr<vsLqContext> repository_;  // null until somebody asks for it
    std::vector<Listening> theVirtualServer_;
    Present<VirtualServerStart> present_{*this};  // goes first: nobody starts what is ending
};

// --- The engine's modes ---

void vsObjectSetSessionHandler(QzcVirtualServerSession& session);                     // "VS_ObjectSetMode"
Rc vsAnswerFromSet(QzcVirtualServerSession& session, const ReceivedVerb& verb);       // one question
void vsLanFreeSessionHandler(QzcAnchorVS& anchor, QzcVirtualServerSession& session);  // "VS_LANFreeMode"
class vsLqContext;
void vsLqSessionHandler(vsLqContext& context, QzcVirtualServerSession& session);  // "VS_LQMode"

}  // namespace zar
