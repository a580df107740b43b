#include "c2c/sessions.h"

#include <algorithm>
#include <deque>
#include <utility>

#include "base/codes.h"
#include "base/threads/mutex.h"
#include "base/threads/thread_manager.h"
#include "base/trace/trace.h"
#include "c2c/codes.h"
#include "session/session.h"
#include "wire/client_contact_verbs.h"

namespace zar {

class C2C::Session {
public:
    Session(Work open, std::chrono::milliseconds keepAlive) : keepAlive_(keepAlive) {
        requests_.push_back({std::move(open), {}});
    }

    Rc start() {
        return BeginNamedThread(
            thread_, u"Agent Session", [this] { serve(); }, ThreadLimit::exempt);
    }

    std::future<Rc> give(Work work) {
        Request request{std::move(work), {}};
        std::future<Rc> done = request.done.get_future();
        const pkMutexGuard hold(changed_.mutex());
        if (ending_) {
            request.done.set_value(rc::agentSessionMissing);
        } else {
            requests_.push_back(std::move(request));
            changed_.post();
        }
        return done;
    }

    void askToEnd() {
        const pkMutexGuard hold(changed_.mutex());
        ending_ = true;
        changed_.post();
    }

    void end() {
        constexpr std::chrono::seconds grace(2);
        askToEnd();
        // An agent may be opened in two steps: one abort could fall between them.
        while (!thread_.join(grace)) agent_.line().abort();
    }

private:
    struct Request {
        Work work;
        std::promise<Rc> done;
    };

    // Nothing to do for long: an empty request. False at the end.
    bool next(Request& request) {
        const pkMutexGuard hold(changed_.mutex());
        if (requests_.empty() && !ending_) {
            const Rc rc = keepAlive_.count() ? changed_.timedWait(keepAlive_) : changed_.wait();
            if (rc.failed() && rc != rc::timedOut) ending_ = true;  // the process ends
        }
        changed_.reset();
        if (requests_.empty()) return !ending_;
        request = std::move(requests_.front());
        requests_.pop_front();
        return true;
    }

    void serve() {
        Rc opened;
        bool isFirst = true;
        for (Request request; next(request); request = {}) {
            if (!request.work) {
                ping();
                continue;
            }
            const Rc rc = opened.failed() ? opened : request.work(agent_);
            if (std::exchange(isFirst, false)) opened = rc;
            request.done.set_value(rc);
        }
        agent_.close();
    }

    // The answer comes at once: the agent has nothing else to do for this session.
    void ping() {
        if (!agent_.line().isOpen()) return;
        Received<verb::DiPing> answer;
        const Rc rc = ask(agent_.line(), verb::DiPing(), answer);
        ZAR_TRACE(TR_C2C, "An agent was greeted, rc = %d\n", rc);
    }

    const std::chrono::milliseconds keepAlive_;
    pkCondBlock changed_;  // guards the next two
    std::deque<Request> requests_;
    bool ending_ = false;
    AgentSession agent_;  // the thread's
    ManagedThread thread_;
};

C2C::C2C() = default;

C2C::~C2C() {
    for (const auto& session : sessions_)
        if (session) session->askToEnd();
    for (const auto& session : sessions_)
        if (session) session->end();
}

void C2C::C2CSetKeepAliveInterval(std::chrono::milliseconds interval) {
    const std::lock_guard lock(mutex_);
    keepAlive_ = std::clamp<std::chrono::milliseconds>(interval, {}, std::chrono::minutes(15));
}

Rc C2C::C2CInitSession(Work open, std::uint16_t& handle) {
    const std::lock_guard lock(mutex_);
    if (sessions_.size() == UINT16_MAX) return rc::noMemory;
    const auto session = std::make_shared<Session>(std::move(open), keepAlive_);
    if (const Rc rc = session->start(); rc.failed()) return rc;
    sessions_.push_back(session);
    handle = static_cast<std::uint16_t>(sessions_.size());
    return {};
}

std::shared_ptr<C2C::Session> C2C::find(std::uint16_t handle) {
    const std::lock_guard lock(mutex_);
    return handle > 0 && handle <= sessions_.size() ? sessions_[handle - 1u] : nullptr;
}

std::future<Rc> C2C::give(std::uint16_t handle, Work work) {
    if (const std::shared_ptr<Session> session = find(handle)) return session->give(std::move(work));
    std::promise<Rc> none;
    none.set_value(rc::agentSessionMissing);
    return none.get_future();
}

Rc C2C::C2CEndSession(std::uint16_t handle) {
    const std::shared_ptr<Session> session = find(handle);
    if (!session) return {};
    session->end();
    const std::lock_guard lock(mutex_);
    sessions_[handle - 1u].reset();
    return {};
}

}  // namespace zar
