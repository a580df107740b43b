/*
 * Moves bytes through a Windows named pipe from either end, and hands server ends to one client
 * after another. A transport gets its handle from open, or from create followed by accept. Reads
 * wait in peek, where a thread stop or an abort can end them, before ReadFile is called. Writes
 * take turns under sending_, and each first collects the outcome of a write still running in the
 * background. PipeListener keeps one end made ahead, so that the next client can connect while
 * earlier ones are served.
 */
#include "session/transport/pipe_transport.h"

#include <algorithm>
#include <atomic>
#include <string>
#include <utility>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/network/pipes.h"
#include "platform/processes/handles.h"
#include "session/codes.h"
#include "session/transport/acceptor.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

// Seconds behind a test flag.
std::chrono::milliseconds secondsOf(TestFlag flag, std::chrono::milliseconds usual) {
    // A flag set to 5 gives 5 s. One that is unset, or set to zero or less, leaves the usual time.
    return testFlag(flag) && testFlagNumber(flag) > 0 ? std::chrono::seconds(testFlagNumber(flag)) : usual;
}

HANDLE openEnd(const std::u16string& name) {
    return CreateFileW(name.c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr, OPEN_EXISTING, 0, nullptr);
}

}  // namespace

PipeTransport::~PipeTransport() {
    (void)close();
}

std::chrono::milliseconds PipeTransport::peekTime() {
    return secondsOf(TEST_JNLINBNPTIMEOUT, 60s);
}

// All ends of a pipe may be taken for a moment.
Rc PipeTransport::open(std::u16string_view pipeName, bool quiet) {
    (void)close();
    constexpr int attempts = 3;
    const std::u16string name(pipeName);
    // Zero stands for no limit here. It needs its own check because secondsOf would answer the
    // usual 120 s for it.
    const bool forever = testFlag(TEST_JNLOUTBNPTIMEOUT) && testFlagNumber(TEST_JNLOUTBNPTIMEOUT) == 0;
    const auto limit = secondsOf(TEST_JNLOUTBNPTIMEOUT, 120s);
    // A successful wait reserves nothing: another client may take the free end before openEnd gets
    // to it, hence the further tries. Three tries have two waits between them, so with the usual
    // limit a busy pipe is given up after about 240 s. That timeout is logged even when the caller
    // asked for quiet.
    for (int attempt = 1; attempt <= attempts; ++attempt) {
        ZAR_TRACE(TR_COMM, "psNpOpen(): Opening Named Pipe Connection for pipe '%s' (attempt %d of %d) .\n",
                  name, attempt, attempts);
        pipe_ = openEnd(name);
        if (pipe_ != INVALID_HANDLE_VALUE) return {};
        const DWORD error = GetLastError();
        if (error != ERROR_PIPE_BUSY) {
            ZAR_TRACE(TR_COMM, "psNpOpen(): Error opening named pipe '%s', CreateFile: Win32 rc=%u.\n", name,
                      error);
            if (!quiet)
                (void)errorLogWrite(formatText(
                    u"psNpOpen(): Error opening named pipe '%s', CreateFile: Win32 rc=%u.\n", name, error));
            return rc::pipeFailed;
        }
        if (attempt < attempts &&
            !WaitNamedPipeW(name.c_str(), forever ? NMPWAIT_WAIT_FOREVER : static_cast<DWORD>(limit.count())))
            break;
    }
    (void)errorLogWrite(formatText(u"psNpOpen(): Timed out waiting for pipe '%s' to become free.\n", name));
    return rc::pipeFailed;
}

Rc PipeTransport::create(std::u16string_view pipeName, std::uint32_t instances,
                         std::chrono::milliseconds patience) {
    constexpr DWORD buffers = 32768, time = 150'000;
    const std::u16string name(pipeName);
    (void)close();
    const auto until = std::chrono::steady_clock::now() + patience;
    // Busy means that the name already has as many ends as it may have, so it pays to try again
    // every 20 ms until an owner lets go. Any other error ends the loop at once, and so does a
    // delay that fails. With no patience there is exactly one try.
    do {
        pipe_ = CreateNamedPipeW(name.c_str(), 0, 0, instances, buffers, buffers, time, nullptr);
    } while (pipe_ == INVALID_HANDLE_VALUE && GetLastError() == ERROR_PIPE_BUSY &&
             std::chrono::steady_clock::now() < until && psThreadDelay(20ms).ok());
    if (pipe_ != INVALID_HANDLE_VALUE) return {};
    (void)errorLogWrite(formatText(
        u"psNpCreate(): Error creating Inbound Named Pipe connection, CreateNamedPipe: Win32 rc=%u .\n",
        GetLastError()));
    return rc::pipeFailed;
}

Rc PipeTransport::accept(std::chrono::milliseconds limit) {
    const auto until = std::chrono::steady_clock::now() + limit;
    for (;;) {
        // Rounded up, so that a remaining 0.4 ms is waited for as 1 ms and not as 0.
        const auto left =
            std::chrono::ceil<std::chrono::milliseconds>(until - std::chrono::steady_clock::now());
        // Time may run out between two rounds. A negative rest must not reach the cast, where -1
        // would become 4294967295.
        if (ConnectNamedPipe(pipe_, aborted_.get_token(), static_cast<DWORD>(std::max(left, 0ms).count())))
            return {};
        const DWORD error = GetLastError();
        // The client opened the pipe before this call, which counts as connected.
        if (error == ERROR_PIPE_CONNECTED) return {};
        // It came and went again.
        if (error != ERROR_NO_DATA || std::chrono::steady_clock::now() >= until)
            return static_cast<std::int32_t>(error);
    }
}

void PipeTransport::disconnect() {
    (void)DisconnectNamedPipe(pipe_);
}

bool PipeTransport::isPartnerTrusted() const {
    return isPipePartnerTrusted(pipe_);
}

void PipeTransport::limitWrites(std::chrono::milliseconds limit) {
    limitPipeWrites(pipe_, static_cast<DWORD>(limit.count()));
}

bool PipeTransport::isConnected() const {
    DWORD count = 0, available = 0;
    return PeekNamedPipe(pipe_, nullptr, 0, &count, &available, nullptr);
}

// Polls until the whole room can be filled. Bytes that are there win over a stop, an abort or a
// limit that has passed, because the count is checked first. An empty room succeeds as soon as the
// pipe can be peeked at.
Rc PipeTransport::peek(std::span<std::uint8_t> room, std::chrono::milliseconds limit) {
    const auto until = std::chrono::steady_clock::now() + limit;
    for (;;) {
        DWORD count = 0, available = 0;
        if (!PeekNamedPipe(pipe_, room.data(), static_cast<DWORD>(room.size()), &count, &available, nullptr))
            return rc::pipeFailed;
        if (count == room.size()) return {};
        if (threadStopRequested()) return rc::abortedByUser;
        // An abort lasts: aborted_ is never renewed, so opening this transport again doesn't lift
        // it.
        if (aborted_.stop_requested()) return rc::commAborted;
        const auto left =
            std::chrono::ceil<std::chrono::milliseconds>(until - std::chrono::steady_clock::now());
        if (left <= 0ms) return rc::pipeTimedOut;
        if (count > 0)  // with some of the bytes there, a wait for more would end at once
            (void)psThreadDelay(1ms);
        else
            (void)waitFor(pipe_, static_cast<DWORD>(std::min(left, 1000ms).count()), aborted_.get_token());
    }
}

Rc PipeTransport::waitForBytes() {
    std::uint8_t next;
    for (;;) {
        // Silence alone is no failure. After each silent period stillThere_, if set, decides
        // whether to go on; without it the wait simply starts again, in periods of an hour when
        // silence_ is zero.
        const Rc rc = peek({&next, 1}, silence_ == 0ms ? 1h : silence_);
        if (rc != rc::pipeTimedOut) return rc;
        if (stillThere_ && !stillThere_(aborted_.get_token())) return rc::connectionClosed;
    }
}

// Fills the room or fails. With 10 bytes wanted and 4 there, it takes the 4 and then waits for the
// other 6. After a failure midway, the bytes already taken are gone from the pipe.
Rc PipeTransport::read(std::span<std::uint8_t> room) {
    while (!room.empty()) {
        if (const Rc rc = waitForBytes(); rc.failed()) return rc;
        DWORD got = 0;
        if (!ReadFile(pipe_, room.data(), static_cast<DWORD>(room.size()), &got, nullptr) || got == 0)
            return rc::pipeFailed;
        room = room.subspan(got);
    }
    return {};
}

Rc PipeTransport::write(ByteView bytes) {
    const std::lock_guard lock(sending_);
    // If the background write failed, its failure is answered here and the new bytes aren't sent.
    const Rc rc = endPending();
    return rc.ok() ? writeAll(bytes) : rc;
}

Rc PipeTransport::writeAsync(ByteView bytes) {
    const std::lock_guard lock(sending_);
    if (const Rc rc = endPending(); rc.failed()) return rc;
    limitWrites(peekTime());  // who closes this end waits for it
    // The thread gets only a view, so the caller's bytes must outlive the write. It calls writeAll
    // without taking sending_: endPending waits for it while holding that lock, and the two would
    // block each other.
    pending_ = std::async(std::launch::async, [this, bytes] { return writeAll(bytes); });
    // A write that ends within the millisecond has its outcome collected and answered directly.
    return pending_.wait_for(1ms) == std::future_status::ready ? endPending() : rc::writePending;
}

Rc PipeTransport::flush() {
    const std::lock_guard lock(sending_);
    return pipe_ == INVALID_HANDLE_VALUE ? rc::pipeFailed : endPending();
}

// Must be called with sending_ held. Getting the result empties the future, so a failure is told
// once and the next call starts afresh.
Rc PipeTransport::endPending() {
    return pending_.valid() ? pending_.get() : Rc();
}

// Sends in pieces: 20000 bytes go as 8192, 8192 and 3616. A failure leaves the earlier pieces
// sent.
Rc PipeTransport::writeAll(ByteView bytes) {
    constexpr std::size_t piece = 8192;
    while (!bytes.empty()) {
        const ByteView next = bytes.first(std::min(bytes.size(), piece));
        DWORD put = 0;
        if (!WriteFile(pipe_, next.data(), static_cast<DWORD>(next.size()), &put, nullptr)) {
            if (GetLastError() == ERROR_PIPE_NOT_CONNECTED) return rc::pipeBroken;
            (void)errorLogWrite(
                formatText(u"win32NpWrite(): Error %u writing to named pipe\n", GetLastError()));
            return rc::pipeFailed;
        }
        bytes = bytes.subspan(next.size());
    }
    return {};
}

Rc PipeTransport::close() {
    {
        // The background thread still uses pipe_, so it has to end before the handle is closed.
        // Its outcome is dropped.
        const std::lock_guard lock(sending_);
        (void)endPending();
    }
    if (pipe_ != INVALID_HANDLE_VALUE) CloseHandle(pipe_);
    // Makes a second close harmless, which open, create and the destructor rely on.
    pipe_ = INVALID_HANDLE_VALUE;
    return {};
}

// --- The server's end ---

namespace {

class PipeListener final : public Listener {
public:
    explicit PipeListener(std::u16string_view name) : name_(name) {}

    // Makes the end that the next client gets.
    Rc prepare() {
        constexpr std::uint32_t mostClients = 255;
        auto next = std::make_unique<PipeTransport>();
        if (const Rc rc = next->create(name_, mostClients); rc.failed()) return rc;
        const std::lock_guard lock(mutex_);
        waiting_ = std::move(next);
        // A stop may come while no end is waiting, after one was handed over. Without this the new
        // end would wait for a client regardless.
        if (stopped_) waiting_->abort();
        return {};
    }

    Rc accept(std::unique_ptr<Transport>& connection, Limit limit) override {
        // Empty when making the next end failed after the last handover; it's tried again here,
        // and this time the failure is answered.
        if (!waiting_)
            if (const Rc rc = prepare(); rc.failed()) return rc;
        constexpr Rc timedOut{ERROR_SEM_TIMEOUT};
        Rc rc;
        do rc = waiting_->accept(limit.value_or(1h));
        while (!limit && rc == timedOut && !isStopped());
        // Checked before the result, so a client that connects just as the listener stops isn't
        // handed out.
        if (isStopped()) return rc::finished;
        if (rc.failed()) return rc == timedOut ? rc::nobodyConnected : rc;
        {
            const std::lock_guard lock(mutex_);
            connection = std::move(waiting_);
        }
        (void)prepare();  // as long as one end is there, others wait for the next
        return {};
    }

    void stop() override {
        const std::lock_guard lock(mutex_);
        stopped_ = true;
        if (waiting_) waiting_->abort();
    }

private:
    bool isStopped() {
        const std::lock_guard lock(mutex_);
        return stopped_;
    }

    const std::u16string name_;
    std::mutex mutex_;  // who accepts alone replaces the end
    std::unique_ptr<PipeTransport> waiting_;
    bool stopped_ = false;
};

}  // namespace

Rc listenPipe(std::u16string_view name, std::unique_ptr<Listener>& listener) {
    // A busy pipe fails with another error than this one, so it too counts as a name already
    // taken.
    if (WaitNamedPipeW(std::u16string(name).c_str(), 0) || GetLastError() != ERROR_FILE_NOT_FOUND)
        return rc::alreadyExists;
    auto pipes = std::make_unique<PipeListener>(name);
    // The first end exists before the caller has the listener, so clients can open the pipe before
    // the first accept.
    const Rc rc = pipes->prepare();
    if (rc.ok()) listener = std::move(pipes);
    return rc;
}

}  // namespace zar
