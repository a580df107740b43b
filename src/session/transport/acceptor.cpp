#include "session/transport/acceptor.h"

#include <algorithm>
#include <condition_variable>
#include <exception>
#include <map>
#include <mutex>
#include <new>
#include <ranges>
#include <set>
#include <string>
#include <vector>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "platform/errors.h"
#include "platform/processes/console.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/sign_on/guessing.h"

namespace zar {

namespace {

// Others go on, whatever one client's connection comes to.
void attempt(auto&& work) noexcept try { work(); } catch (const std::exception& failure) {
    try {
        (void)errorLogWrite(formatNarrow("A client's session could not go on: %s\n", failure.what()));
    } catch (const std::exception&) {
    }
}

}  // namespace

// What session threads share with the acceptor.
struct AcceptorObj::Sessions {
    using Clock = std::chrono::steady_clock;
    struct Session {
        CommObject* client;
        Clock::time_point since;
        std::string network;
        bool brokenOff = false, isLearnt = false;
    };

    explicit Sessions(SessionHandler sessionHandler) : handler(std::move(sessionHandler)) {}

    bool begin(CommObject& client) {
        const std::lock_guard lock(mutex);
        if (stopped) return false;
        std::ranges::for_each(open, [&](Session& session) { learnFrom(session); });
        open.push_back({&client, Clock::now(), networkOf(client.partnerAddress())});
        endOneOfMany(familiar.contains(open.back().network));
        return true;
    }
    void learnFrom(Session& session) {
        if (session.isLearnt || !session.client->partnerIsKnown || session.client->partnerIsNew) return;
        familiar.insert(session.network);
        session.isLearnt = true;
    }
    // The eldest from where most of them come: one crowd pushes out nobody else.
    void endOneOfMany(bool ofFamiliar) {
        auto strangers = open | std::views::filter([&](const Session& session) {
                             return isStranger(session) && familiar.contains(session.network) == ofFamiliar;
                         });
        std::map<std::string, std::size_t> networks;
        for (const Session& session : strangers) ++networks[session.network];
        const std::size_t all = static_cast<std::size_t>(std::ranges::distance(strangers));
        if (all <= mostStrangers) return;
        const std::size_t most = std::ranges::max(networks | std::views::values);
        breakOff(*std::ranges::find_if(
            strangers, [&](const Session& session) { return networks.at(session.network) == most; }));
    }
    void end(CommObject& client) noexcept {
        {
            const std::lock_guard lock(mutex);
            const auto session = std::ranges::find(open, &client, &Session::client);
            if (session == open.end()) return;
            try {
                learnFrom(*session);
            } catch (const std::bad_alloc&) {  // another one of that network is remembered
            }
            open.erase(session);
        }
        ended.notify_all();
    }
    // What fails in here ends this session alone.
    void run(CommObject& client) {
        attempt([&] {
            if (client.begin().ok()) handler(client);
        });
    }

    static bool isStranger(const Session& session) {
        return !session.brokenOff && !session.client->inProcess() && !session.client->partnerIsKnown;
    }
    static void breakOff(Session& session) {
        session.brokenOff = true;
        session.client->abort();
    }

    const SessionHandler handler;
    std::mutex mutex;
    std::condition_variable ended;
    std::vector<Session> open;       // as they came
    std::set<std::string> familiar;  // networks from which known clients have come
    bool stopped = false;
};

// A connection from its beginning to its end.
struct AcceptorObj::Served {
    Served(std::shared_ptr<Sessions> all, CommMethod method, std::unique_ptr<Transport> connection)
        : sessions(std::move(all)), client(method, std::move(connection)) {}
    ~Served() {
        attempt([&] { (void)client.close(); });
        sessions->end(client);
    }
    Served(const Served&) = delete;
    Served& operator=(const Served&) = delete;

    const std::shared_ptr<Sessions> sessions;
    CommObject client;
};

AcceptorObj::AcceptorObj(SessionHandler handler)
    : sessions_(std::make_shared<Sessions>(std::move(handler))) {}

AcceptorObj::~AcceptorObj() {
    while (!stop(std::chrono::hours(1))) {
    }
}

Rc AcceptorObj::start(std::u16string_view threadName) {
    return BeginNamedThread(
        thread_, threadName, [this] { return acceptor(); }, ThreadLimit::exempt);
}

Rc AcceptorObj::acceptor() {
    if (!listener_) return rc::commNotOpen;
    constexpr std::chrono::milliseconds pauseWithoutMemory(100);
    while (true) {
        Rc rc = rc::noMemory;
        attempt([&] {
            std::unique_ptr<Transport> connection;
            rc = listener_->accept(connection);
            if (rc.ok()) serve(std::move(connection));
        });
        if (rc == rc::finished) {
            ZAR_TRACE(TR_SESSION, "Accept thread ending; Shutdown signaled\n");
            return {};
        }
        if (rc == rc::noMemory)
            (void)psThreadDelay(pauseWithoutMemory);
        else if (rc.failed()) {
            if (const DWORD error = GetLastError()) nlPrintf(9959, error, rc);
            return rc;
        }
    }
}

void AcceptorObj::serve(std::unique_ptr<Transport> connection) {
    ZAR_TRACE(TR_SESSION, "Incoming connection accepted\n");
    auto served = std::make_shared<Served>(sessions_, method_, std::move(connection));
    if (!sessions_->begin(served->client)) return;
    const Rc rc = BeginNamedThread(
        u"Session Function", [served = std::move(served)] { served->sessions->run(served->client); },
        ThreadLimit::exempt);
    if (rc.failed()) (void)errorLogWrite(formatNarrow("Error %d starting session thread.\n", rc));
}

void AcceptorObj::acceptorTerm() {
    if (listener_) listener_->stop();
}

bool AcceptorObj::stop(std::chrono::milliseconds limit) {
    const auto until = std::chrono::steady_clock::now() + limit;
    acceptorTerm();
    const bool loopEnded = thread_.join(limit);
    std::unique_lock lock(sessions_->mutex);
    sessions_->stopped = true;
    for (Sessions::Session& session : sessions_->open) Sessions::breakOff(session);
    const bool allEnded = sessions_->ended.wait_until(lock, until, [&] { return sessions_->open.empty(); });
    return loopEnded && allEnded;
}

void AcceptorObj::endStrangers(std::chrono::seconds limit) {
    const std::lock_guard lock(sessions_->mutex);
    const auto before = Sessions::Clock::now() - limit;
    for (Sessions::Session& session : sessions_->open | std::views::filter(Sessions::isStranger))
        if (session.since < before) Sessions::breakOff(session);
}

std::uint16_t AcceptorObj::port() const {
    return listener_ ? listener_->port() : std::uint16_t{0};
}

std::size_t AcceptorObj::sessions() const {
    const std::lock_guard lock(sessions_->mutex);
    return sessions_->open.size();
}

Rc acceptAtConsole(Listener& listener, std::unique_ptr<Transport>& connection, Listener::Limit limit) {
    using namespace std::chrono_literals;
    const auto isQ = [](std::optional<char32_t> key) { return key == U'q' || key == U'Q'; };
    const auto until = std::chrono::steady_clock::now() + limit.value_or(0ms);
    KeyInput keys;
    while (true) {
        std::chrono::milliseconds step = 1s;
        if (limit)
            step = std::clamp(std::chrono::duration_cast<std::chrono::milliseconds>(
                                  until - std::chrono::steady_clock::now()),
                              0ms, step);
        const Rc rc = listener.accept(connection, step);
        if (rc != rc::nobodyConnected || (limit && std::chrono::steady_clock::now() >= until)) return rc;
        const std::optional<char32_t> key = keys.nextIfPressed();
        if (!key) continue;
        if (isQ(key)) {
            nlPrintf(11350);
            if (isQ(keys.next())) {
                listener.stop();
                return rc::abortedByUser;
            }
        }
        nlPrintf(11338);
    }
}

}  // namespace zar
