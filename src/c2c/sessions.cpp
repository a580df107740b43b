#include "c2c/sessions.h"

#include <algorithm>
#include <deque>
#include <initializer_list>
#include <mutex>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/threads/mutex.h"
#include "base/threads/thread_manager.h"
#include "base/trace/trace.h"
#include "c2c/codes.h"
#include "c2c/request_end.h"
#include "session/session.h"
#include "system/codes.h"
#include "wire/client_action_verbs.h"
#include "wire/client_application_verbs.h"
#include "wire/client_backup_verbs.h"
#include "wire/client_contact_verbs.h"
#include "wire/client_query_verbs.h"
#include "wire/vm_file_verbs.h"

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

// --- One question to several of them ---

namespace {

enum class Answers : std::uint8_t {
    any,
    one,
    inOrder,  // the first kind once, then the second
};

struct Row {
    std::uint32_t request;
    std::initializer_list<std::uint8_t> subtypes1;
    std::uint8_t subtype2;
    std::uint32_t first, second = 0;
    Answers answers = Answers::any;
};

constexpr std::uint32_t action = verb::IcPerformAction::code, mounts = verb::IcVMFileLevelRestore::code,
                        mounted = verb::IcVMFileLevelRestoreResp::code,
                        done = verb::IcPerformActionResp::code,
                        relvex = verb::IcPerformActionRelvexResp::code,
                        luns = verb::IcPerformActionLunResp::code;
constexpr std::uint32_t application = verb::IcQryAppResp::code, database = verb::IcQryRelvexResp::code;

constexpr Row table[] = {
    {verb::IcInitApp::code, {0}, 0, verb::IcInitAppResp::code},
    {verb::IcTermApp::code, {0}, 0, verb::IcTermAppResp::code},
    {verb::IcQryApp::code, {0}, 1, application, database, Answers::inOrder},
    {verb::IcQryApp::code, {0}, 2, application, 0, Answers::one},
    {verb::IcQryApp::code, {0}, 3, application, database, Answers::inOrder},
    {verb::IcQryCfg::code, {1}, 0, verb::IcQryCfgFSResp::code},
    {verb::IcQryCfg::code, {2}, 0, verb::IcQryCfgHWResp::code},
    {action, {3, 4, 16, 17, 20}, 1, relvex},
    {action, {22}, 1, verb::IcPerformActionHwResp::code},
    {action, {21}, 1, verb::IcPerformActionVmResp::code},
    {action, {1, 2}, 0, luns},
    {action, {5, 7, 8, 9}, 0, done, 0, Answers::one},
    {action, {6}, 0, verb::IcPerformActionInitSnapResp::code, 0, Answers::one},
    {action, {18, 19, 23, 24}, 1, done, 0, Answers::one},
    {mounts, {1, 2, 3, 4, 5, 11, 12, 13, 16, 17, 18, 19, 20, 21, 255}, 0, mounted, 0, Answers::one},
    {verb::DiBackup::code, {0}, 0, verb::DiStatsNew::code, verb::DiBackupResp::code},
};

bool belongs(const Row& row, std::uint32_t code, std::uint16_t before) {
    switch (row.answers) {
        case Answers::one:
            return code == row.first && before == 0;
        case Answers::inOrder:
            return before < 2 && code == (before == 0 ? row.first : row.second);
        case Answers::any:
            break;
    }
    return code == row.first || (row.second && code == row.second);
}

// Until the agent ends the request; false when it has answered something else.
bool hear(CommObject& line, const Row& row, IcResponse& response,
          const std::function<Rc(const ReceivedVerb&)>& take) {
    ReceivedVerb verb;
    verb::DiEndTxn end;
    while (true) {
        if (response.rc = line.receiveVerb(verb); response.rc.failed()) return true;
        if (verb.read(end).ok()) {
            response.rc = resultOf(end);
            return true;
        }
        if (!belongs(row, verb.code(), response.count)) {
            (void)refuseVerb(line, verb, row.first);
            response.rc = rc::unexpected;
            return false;
        }
        ++response.count;
        if (const Rc rc = take(verb); rc.failed()) {
            line.abort();  // what else it says belongs to nothing
            response.rc = rc;
            return true;
        }
    }
}

}  // namespace

Rc icGetResp(C2C& agents, std::uint32_t request, IcSubject about, std::span<IcResponse> responses,
             const std::function<Rc(CommObject& line)>& ask, const TakeResponse& take) {
    const auto row = std::ranges::find_if(table, [&](const Row& one) {
        return one.request == request && one.subtype2 == about.subtype2 &&
               std::ranges::find(one.subtypes1, about.subtype1) != one.subtypes1.end();
    });
    if (row == std::end(table) || responses.empty()) return rc::unexpected;
    std::mutex taking;
    std::atomic<bool> allBelongs{true};
    std::vector<std::future<Rc>> ends;
    for (std::size_t who = 0; who < responses.size(); ++who) {
        IcResponse& response = responses[who];
        response = {response.handle};
        ends.push_back(agents.give(response.handle, [&, who](AgentSession& session) {
            CommObject& line = session.line();
            response.rc = send(line, verb::DiBeginTxn());
            if (response.rc.ok()) response.rc = ask(line);
            if (response.rc.failed()) return response.rc;
            const auto takeOne = [&](const ReceivedVerb& verb) {
                const std::lock_guard lock(taking);
                return take(who, verb);
            };
            if (!hear(line, *row, response, takeOne)) allBelongs = false;
            return response.rc;
        }));
    }
    // Also what never came to its turn has a result.
    for (std::size_t who = 0; who < responses.size(); ++who) responses[who].rc = ends[who].get();
    return allBelongs ? rc::success : rc::unexpected;
}

}  // namespace zar
