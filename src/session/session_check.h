// Sessions that live long. Before each piece of work a session is checked: one that
// still answers is used, a broken one is opened again, by another way or at another
// server where the options allow it.
//
//     if (Rc rc = checkSession(session); rc.failed()) return rc;
//
// Work that may lose its connection in the middle runs under a SessionKeeper:
//
//     SessionKeeper keeper(session, notify);
//     Rc rc = keeper.run([&] { return queryInventory(*session, inventory); });
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string_view>

#include "base/codes.h"
#include "session/codes.h"

namespace zar {

class SessionObject;

struct ReplServer;
struct clientOptions;

// The server that holds the node's replica; null when the options know none.
const ReplServer* replicaOf(const clientOptions& options);

enum class CheckFor : std::uint8_t {
    use,      // it answers, and acts for the node that it should
    options,  // and knows the server's options and policy set for it
};
Rc checkSession(SessionObject& session, CheckFor what = CheckFor::use);

enum class PingAnswer : std::uint8_t {
    alive,
    busy,  // another thread works with it: let it
    dead,
};
PingAnswer PingSess(SessionObject& session);

// Begins or ends acting for another node, when attr.names has one pending.
Rc AsNodeCheck(SessionObject& session);

// Tries the way through the storage agent again, where options want it and the session
// had fallen back to the direct one. `force` checks the session in any case.
Rc CheckAndSwitchSession(SessionObject& session, CheckFor what, bool force);

// --- Restarting the communication ---

// What is reported while a lost session is opened again; a failure in answer to
// that ends it.
enum class RestartEvent : std::uint8_t {
    begins = 1,
    waiting = 2,          // once a second, with the time until the next try
    toldToReconnect = 3,  // the server ordered it; the result is 69
    succeeded = 4,
    failed = 5,
};
using RestartNotify = std::function<Rc(SessionObject&, RestartEvent, std::u16string_view timeLeft)>;

struct RestartTimes {
    std::chrono::milliseconds duration{};  // 0: no restart
    bool endless = false;
    std::chrono::milliseconds interval{};

    static RestartTimes of(const clientOptions& options);  // COMMRESTARTDURATION, COMMRESTARTINTERVAL
};

// Try again and again. rc::noRestart when no restart is wished, when the connections come
// from the server, and when the time is over.
Rc CheckSession2(SessionObject& session, const RestartNotify& notify = {});
// For a session that is known to be broken: the first try comes at once.
Rc ReopenSess(SessionObject& session, const RestartNotify& notify = {});
Rc ReopenSess(SessionObject& session, const RestartNotify& notify, const RestartTimes& times);

// "Ping, reopen while the communication fails, try again" for everybody who works long.
class SessionKeeper {
public:
    explicit SessionKeeper(std::shared_ptr<SessionObject> session, RestartNotify notify = {})
        : session_(std::move(session)), notify_(std::move(notify)) {}

    // Does the work with the session's lock held. When the connection fails the session is
    // opened again and the work begins anew. Without a restart the work's own failure is
    // the result.
    Rc run(const std::function<Rc()>& work);
    // Every 500th call pings the server, unless somebody else uses the session or it was
    // pinged within the last second: a server may be far away.
    Rc keepAlive();
    // Pings now, and opens the session again when it does not answer.
    Rc ping();

private:
    static constexpr unsigned callsBetweenPings = 500;

    std::shared_ptr<SessionObject> session_;
    RestartNotify notify_;
    unsigned calls_ = 0;
    std::chrono::steady_clock::time_point nextPing_;
};

// --- Sessions beside a given one that read backup sets ---

std::shared_ptr<SessionObject> scNewObjectSetSession(const SessionObject& beside);
// Checked; null when it can't be opened.
std::shared_ptr<SessionObject> scGetObjectSetSession(const SessionObject& beside);

}  // namespace zar
