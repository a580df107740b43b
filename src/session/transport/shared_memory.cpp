/*
 * Joins a client and a server process on one machine by two rings of shared memory, one for either
 * direction. The client makes the rings and an object that shows it is alive, then hands the
 * session's number over in the master area, where a mutex lets clients in one at a time; the
 * listener opens the same rings and answers. From then on reading and writing share one waiting
 * loop, which also looks for a stop, a vanished partner and long silence. Abort may come from
 * another thread at any moment, even during the opening, so it and the opening meet under a lock.
 */
#include "session/transport/shared_memory.h"

#include <algorithm>
#include <random>

#include "base/codes.h"
#include "base/text/format.h"
#include "base/threads/shutdown.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/processes/sync.h"
#include "session/codes.h"
#include "session/transport/tcp_connect.h"

namespace zar {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

constexpr std::size_t publishedAt = 524'288;  // so that the other end works while this one writes on
constexpr auto lifeCheck = 1s;                // between looks whether the other end's process is there

constexpr std::uint32_t greeting = 4, version = 1, accepted = 1, notAccepted = 0xFFFF'FFFF;

// nameOf(u"MASTER_MEM", 1500) gives Global\SHMBUF_MASTER_MEM_1500. Both ends build their names
// here, so a change has to reach both at once.
std::u16string nameOf(const char16_t* kind, std::uint32_t number) {
    return formatText(u"Global\\SHMBUF_%s_%u", kind, number);
}
std::u16string ringName(const char16_t* direction, std::uint32_t session) {
    return formatText(u"%s_%u", direction, session);
}

// A mutex stands for the server, and for the client's end of a session; an event for the server's end.
bool isThere(const std::u16string& name) {
    const SharedHandle object(OpenMutexW(0, FALSE, name.c_str()));
    // Failing with another error than "not found" still proves that something has the name. That
    // matters for the server's end, whose object is an event and is asked for here as a mutex.
    return object || GetLastError() != ERROR_FILE_NOT_FOUND;
}

// The server's alone: clients have all else of it open as well, which a killed one thereby leaves behind.
std::u16string lifeName(std::uint32_t port) {
    return nameOf(u"MASTER_LIFE", port);
}

// The test flag's number counts minutes, so 60 gives an hour; zero or less falls back to 30
// seconds.
std::chrono::milliseconds answerLimit() {
    const std::int32_t minutes = testFlag(TEST_SHMTIMEOUT) ? testFlagNumber(TEST_SHMTIMEOUT) : 0;
    return minutes > 0 ? std::chrono::minutes(minutes) : 30'000ms;
}

// Where a server and a client that comes to it meet.
struct MasterArea {
    // Indices of 32-bit words, not bytes: state lies at byte 0, session at 4, isClosed at 8, and
    // words makes the section 12 bytes long.
    enum Word : std::size_t { state, session, isClosed, words };

    // The server's, whole only when nobody else has the port.
    bool create(std::uint32_t port) {
        // Who still waits for a server that was killed notices it soon. Only pauses count: the whole machine
        // may stand still, and he with it.
        constexpr auto pause = 10ms;
        // Five seconds in steps of 10 ms allow 500 pauses, and so 501 attempts to get the mutex as
        // its first owner.
        for (std::chrono::milliseconds left = 5 * lifeCheck;; left -= pause) {
            // A living server is no reason to wait: the port is refused at once.
            if (isThere(lifeName(port))) return false;
            mutex.reset(CreateMutexW(nullptr, FALSE, nameOf(u"MASTER_MUTEX", port).c_str()));
            if (!mutex) return false;
            if (GetLastError() != ERROR_ALREADY_EXISTS) break;
            // Let go before the pause, as this handle would itself keep the name alive and the
            // next round would find it again.
            mutex.reset();
            if (left <= 0ms || psThreadDelay(pause).failed()) return false;
        }
        memory.reset(createSection(nameOf(u"MASTER_MEM", port).c_str(), words * sizeof(std::uint32_t)));
        toServer.reset(CreateEventW(nullptr, FALSE, FALSE, nameOf(u"MASTER_EVENTC2S", port).c_str()));
        toClient.reset(CreateEventW(nullptr, FALSE, FALSE, nameOf(u"MASTER_EVENTS2C", port).c_str()));
        // Made last: a client looks for this name first, and once it is there, the memory and the
        // events are there too.
        life.reset(CreateMutexW(nullptr, FALSE, lifeName(port).c_str()));
        return memory && toServer && toClient && life;
    }
    bool open(std::uint32_t port) {
        mutex.reset(OpenMutexW(0, FALSE, nameOf(u"MASTER_MUTEX", port).c_str()));
        memory.reset(openSection(nameOf(u"MASTER_MEM", port).c_str()));
        toServer.reset(OpenEventW(0, FALSE, nameOf(u"MASTER_EVENTC2S", port).c_str()));
        toClient.reset(OpenEventW(0, FALSE, nameOf(u"MASTER_EVENTS2C", port).c_str()));
        return mutex && memory && toServer && toClient;
    }
    // Both processes read and write these words, so each access through the result is an atomic
    // operation.
    std::atomic_ref<std::uint32_t> operator[](Word word) const {
        const std::span<BYTE> bytes = sectionMemory(memory.get()).subspan(word * sizeof(std::uint32_t));
        return std::atomic_ref(reinterpret_cast<std::uint32_t&>(bytes.front()));
    }

    // Members are destroyed in reverse order, so life goes last and the port counts as served
    // until the other handles are closed.
    SharedHandle life, mutex, memory, toServer, toClient;
};

// Serves the master area for one port. accept handles one client after another in the calling
// thread, while stop may come from a different one; they meet in stopped_ and the area's events.
class SharedMemoryListener final : public Listener {
public:
    ~SharedMemoryListener() override { SharedMemoryListener::stop(); }

    bool listen(std::uint32_t port) {
        port_ = port;
        // stop touches the area only if this succeeded, since a failed create may leave some of
        // its handles empty.
        listens_ = area_.create(port);
        return listens_;
    }

    Rc accept(std::unique_ptr<Transport>& connection, Limit limit) override {
        // A stop of the thread ends the listener for good, not just this call, because stopped_ is
        // not taken back.
        const std::stop_callback onStop(threadStopToken(), [this] { stop(); });
        // A negative limit becomes 0, as the cast would turn it into a very long wait. The time
        // holds for a single wait and starts anew after a greeting or a client that failed.
        const DWORD time = limit ? static_cast<DWORD>(std::max(*limit, 0ms).count()) : INFINITE;
        while (!stopped_) {
            const DWORD outcome = WaitForSingleObject(area_.toServer.get(), time);
            if (stopped_) break;
            if (outcome == WAIT_TIMEOUT) return rc::nobodyConnected;
            if (outcome != WAIT_OBJECT_0) return rc::sharedMemoryRefused;
            // A greeting is answered by the event alone. The client may write its version before
            // the next line looks; it is then served at once, and its own signal is left over for
            // a later round.
            if (area_[MasterArea::state] == greeting) SetEvent(area_.toClient.get());
            if (area_[MasterArea::state] != version) continue;
            // It is taken away, so that nobody takes the answer to another client for his own.
            const std::uint32_t session = area_[MasterArea::session].exchange(0);
            // accepted has the same value as version, so a signal left over after an answer gets
            // this far as well. The number 0 shows that nobody is waiting.
            if (session == 0) continue;
            auto client = std::make_unique<SharedMemoryTransport>();
            const Rc rc = client->take(session);
            removeLeftNames();
            // The word goes in before the event, so that the woken client reads the answer and not
            // its own version.
            area_[MasterArea::state] = rc.ok() ? accepted : notAccepted;
            SetEvent(area_.toClient.get());
            if (rc.failed()) continue;
            connection = std::move(client);
            return {};
        }
        return rc::finished;
    }
    void stop() override {
        // Set before the events, so that an accept woken by them sees it. Clients in announce are
        // woken too and find isClosed.
        stopped_ = true;
        if (!listens_) return;
        area_[MasterArea::isClosed] = 1;
        SetEvent(area_.toServer.get());
        SetEvent(area_.toClient.get());
    }
    std::uint16_t port() const override { return static_cast<std::uint16_t>(port_); }

private:
    std::uint32_t port_ = 0;
    MasterArea area_;
    bool listens_ = false;
    std::atomic<bool> stopped_{false};
};

}  // namespace

bool SharedMemoryTransport::isServed(std::uint32_t port) {
    return isThere(lifeName(port));
}

// Bytes gathered but not yet published are not sent here; close does that.
SharedMemoryTransport::~SharedMemoryTransport() {
    hangUp();
}

Rc SharedMemoryTransport::connect(std::uint32_t port) {
    ZAR_TRACE(TR_COMM, "Shmport number %d\n", port);
    if (!isServed(port)) return rc::sharedMemoryRefused;
    const std::stop_callback onStop(threadStopToken(), [this] { abort(); });
    std::random_device random;
    std::uint32_t session = 0;
    // 0 is no session, since it means "nothing to take" in the master area. A name that exists
    // already belongs to another session, so a new number is drawn. If the mutex can't be made at
    // all, the loop ends and the next step refuses.
    do {
        session = random();
        own_.reset(CreateMutexW(nullptr, FALSE, nameOf(u"SESSION_MUTEX", session).c_str()));
    } while (session == 0 || (own_ && GetLastError() == ERROR_ALREADY_EXISTS));
    partner_ = nameOf(u"SESSION_EVENT", session);
    // The rings have to exist before the announcement, because the server opens them by name while
    // it answers.
    Rc rc = own_ ? out_.create(ringName(u"C2S", session)) : rc::sharedMemoryRefused;
    if (rc.ok()) rc = in_.create(ringName(u"S2C", session));
    if (rc.ok()) rc = announce(port, session);
    // By now the server has opened the rings or the attempt has failed, so their names are no
    // longer needed.
    in_.forgetNames();
    out_.forgetNames();
    // Asked before rc is judged: a stop makes announce fail as refused, and the caller should
    // learn the real cause.
    if (threadStopRequested()) return rc::abortedByUser;
    if (aborted_.stop_requested()) return rc::commAborted;
    ZAR_TRACE(TR_COMM, "Session %u at port %u: rc = %d\n", session, port, rc);
    if (rc.failed()) return rc::sharedMemoryRefused;
    ready();
    return {};
}

// Nobody else announces himself meanwhile.
Rc SharedMemoryTransport::announce(std::uint32_t port, std::uint32_t session) {
    MasterArea area;
    if (!area.open(port)) return rc::sharedMemoryRefused;
    // One deadline for the turn and both answers together, not for each of them.
    auto until = steady_clock::now() + answerLimit();
    const auto isSignalled = [&](const SharedHandle& object) {
        while (true) {
            // The minimum keeps the first shortened deadline; later rounds would otherwise push it
            // further away.
            if (shutdownIsWished()) until = std::min(until, steady_clock::now() + endingLimit());
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(until - steady_clock::now());
            // With 2.4 s left the waits are 1 s, 1 s and 0.4 s, with a look at the server after
            // each. Rounding up keeps a rest below a millisecond from becoming a wait of 0.
            const auto step = std::clamp<std::chrono::milliseconds>(left, 0ms, lifeCheck);
            const DWORD outcome =
                waitFor(object.get(), static_cast<DWORD>(step.count()), aborted_.get_token());
            // An abandoned mutex is one whose owner died during his turn; it belongs to this
            // client now.
            if (outcome != WAIT_TIMEOUT) return outcome == WAIT_OBJECT_0 || outcome == WAIT_ABANDONED;
            if (!SharedMemoryTransport::isServed(port)) return false;
            if (left > lifeCheck) continue;
            noteSilenceAtEnd();
            return false;
        }
    };
    if (!isSignalled(area.mutex)) return rc::sharedMemoryRefused;
    // Declared after area, so the mutex is released before its handle is closed, on whichever way
    // out.
    const std::unique_ptr<void, decltype(&ReleaseMutex)> turn(area.mutex.get(), &ReleaseMutex);
    const auto say = [&](std::uint32_t word) {
        area[MasterArea::state] = word;
        SetEvent(area.toServer.get());
        return isSignalled(area.toClient) && area[MasterArea::isClosed] == 0;
    };
    ResetEvent(area.toClient.get());  // for somebody who did not wait for it
    if (area[MasterArea::isClosed] != 0 || !say(greeting)) return rc::sharedMemoryRefused;
    // Written before the state, so that a server that sees the version finds the number too.
    area[MasterArea::session] = session;
    const bool answered = say(version);
    // The state alone proves nothing, as version and accepted are both 1. That the number has been
    // replaced by 0 shows that the server took it.
    return answered && area[MasterArea::state] == accepted && area[MasterArea::session] == 0
               ? rc::success
               : rc::sharedMemoryRefused;
}

Rc SharedMemoryTransport::take(std::uint32_t session) {
    own_.reset(CreateEventW(nullptr, FALSE, FALSE, nameOf(u"SESSION_EVENT", session).c_str()));
    partner_ = nameOf(u"SESSION_MUTEX", session);
    if (!own_) return rc::sharedMemoryRefused;
    // The directions cross over: what the client writes to is read here.
    if (const Rc rc = in_.open(ringName(u"C2S", session)); rc.failed()) return rc;
    if (const Rc rc = out_.open(ringName(u"S2C", session)); rc.failed()) return rc;
    ready();
    return {};
}

void SharedMemoryTransport::ready() {
    const std::lock_guard lock(mutex_);
    isReady_ = true;
    // An abort before isReady_ was set had nothing to hang up, so it is made up for here. abort
    // requests the stop before it takes the lock, so one of the two sees the other.
    if (aborted_.stop_requested()) hangUp();
}

// The other end learns of it, and who waits here looks up.
void SharedMemoryTransport::hangUp() {
    if (!isReady_) return;
    // refuse and finish mark the rings and wake the partner's writer and reader; the two events
    // after them wake a reader and a writer of this process.
    in_.refuse();
    out_.finish();
    SetEvent(in_.bytesEvent());
    SetEvent(out_.roomEvent());
}

void SharedMemoryTransport::abort() {
    aborted_.request_stop();
    const std::lock_guard lock(mutex_);
    hangUp();
}

// The condition answers whether the wait is over; the event is set when that may have changed.
Rc SharedMemoryTransport::waitUntil(auto&& condition, HANDLE event) {
    auto silentSince = steady_clock::now();
    while (true) {
        if (threadStopRequested()) return rc::abortedByUser;
        if (aborted_.stop_requested()) return rc::commAborted;
        if (condition()) return {};
        const auto step = silence_ > 0ms ? std::min<std::chrono::milliseconds>(silence_, lifeCheck)
                                         : std::chrono::milliseconds(lifeCheck);
        // The event only prompts another look. It may be left over from something already dealt
        // with, so the condition decides.
        if (WaitForSingleObject(event, static_cast<DWORD>(step.count())) != WAIT_TIMEOUT) continue;
        // Looked at once more, because the partner may have published its last bytes between the
        // check above and its end.
        if (!isThere(partner_)) return condition() ? rc::success : rc::connectionClosed;
        // A silence_ of 0 sets no limit. Otherwise stillThere_ is asked when the time is up, and a
        // yes starts the time again.
        if (silence_ == 0ms || steady_clock::now() - silentSince < silence_) continue;
        if (!stillThere_ || !stillThere_(aborted_.get_token())) return rc::connectionClosed;
        silentSince = steady_clock::now();
    }
}

Rc SharedMemoryTransport::read(std::span<std::uint8_t> room) {
    if (!isReady_) return rc::connectionClosed;
    // The other end may need what is still gathered here before it can answer; without this both
    // could wait for each other.
    if (readSends())
        if (const Rc rc = flush(); rc.failed()) return rc;
    const std::stop_callback onStop(threadStopToken(), [this] { abort(); });
    while (!room.empty()) {
        bool finished = false;
        const Rc rc = waitUntil(
            [&] {
                finished = in_.isFinished();  // looked at first: what came before that is still read
                return in_.hasBytes() || finished;
            },
            in_.bytesEvent());
        if (rc.failed()) return rc;
        const std::size_t count = in_.hasBytes() ? in_.take(room) : 0;
        // Either the writer has finished and the ring is empty, or the slot's count made no sense;
        // both end the connection.
        if (count == 0) return rc::connectionClosed;
        room = room.subspan(count);
    }
    return {};
}

Rc SharedMemoryTransport::write(ByteView bytes) {
    if (!isReady_) return rc::connectionClosed;
    const std::stop_callback onStop(threadStopToken(), [this] { abort(); });
    while (!bytes.empty()) {
        // Room is needed only to begin a slot. A slot partly filled stays with this end until it
        // is published.
        if (out_.gathered() == 0) {
            const Rc rc = waitUntil([&] { return out_.hasRoom() || out_.isRefused(); }, out_.roomEvent());
            if (rc.failed()) return rc;
            // Why it takes nothing more may be what it has said last.
            if (out_.isRefused()) return in_.hasBytes() ? rc::success : rc::connectionClosed;
        }
        // 1'200'000 bytes go out as two slots of 524'288, and 151'424 stay gathered until flush.
        // As this limit is half of a slot's room, put takes the whole piece and its result needs
        // no look.
        const std::size_t count = std::min(bytes.size(), publishedAt - out_.gathered());
        out_.put(bytes.first(count));
        bytes = bytes.subspan(count);
        if (out_.gathered() == publishedAt) out_.publish();
    }
    return {};
}

Rc SharedMemoryTransport::flush() {
    if (!isReady_) return rc::connectionClosed;
    // An empty slot must not be published: the reader takes a count of 0 for nonsense and closes.
    if (out_.gathered() > 0) out_.publish();
    return {};
}

Rc SharedMemoryTransport::close() {
    if (!isReady_) return {};
    // The last bytes are published before hangUp marks the end, as a reader that sees the mark and
    // no bytes stops.
    const Rc rc = aborted_.stop_requested() ? Rc() : flush();
    const std::lock_guard lock(mutex_);
    hangUp();
    isReady_ = false;
    return rc;
}

bool SharedMemoryTransport::partnerIsGone() const {
    return !isThere(partner_);
}

Rc listenSharedMemory(std::uint32_t port, std::unique_ptr<Listener>& listener) {
    std::random_device random;
    constexpr std::uint32_t firstFree = 40'000, free = 20'000;
    // Without a given port, numbers from 40'000 to 59'999 are drawn, up to 100 times. A given port
    // is tried once; create does its own waiting.
    for (int attempt = 0; attempt < 100; ++attempt) {
        auto candidate = std::make_unique<SharedMemoryListener>();
        if (candidate->listen(port != 0 ? port : firstFree + random() % free)) {
            listener = std::move(candidate);
            return {};
        }
        if (GetLastError() == ERROR_TOO_MANY_OPEN_FILES)
            return TransWin32RC(ERROR_TOO_MANY_OPEN_FILES, u"listenSharedMemory");
        if (port != 0) break;
    }
    return rc::alreadyExists;
}

}  // namespace zar
