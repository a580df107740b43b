/*
 * Signs on to the journal service and carries verbs to it and answers back. Signing on asks at the
 * manager's common pipe for the name of a session pipe, which then takes its place in pipe_; a
 * null pipe_ means there is no session. For an answer, a Responses object makes a named pipe, the
 * request carries that name, and accept must succeed before anything is read. Writes are
 * serialised by one recursive mutex, and a broken pipe leads from jnlWrite back into signing on.
 */
#include "journal/connection.h"

#include <chrono>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "platform/processes/process.h"
#include "session/codes.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/codes.h"

namespace zar {
namespace {

template <class... Values>
void log(const char* format, const Values&... values) {
    (void)errorLogWrite(formatNarrow(format, values...));
}

}  // namespace

// --- Answers ---

JnlConnection::Responses::Responses(JnlConnection& session, std::u16string_view base)
    : session_(session),
      name_(formatText(u"\\\\.\\pipe\\%s_%u_%u", base, GetCurrentProcessId(), psThreadSelf())) {
    // Process and thread number keep clients apart, and the base keeps a ping's pipe apart from
    // that of the request it interrupts: process 1200, thread 7 gives jnlPingResp_1200_7 beside
    // jnlSignonResp_1200_7. On failure the object exists all the same, so callers ask isOpen()
    // first.
    open_ = pipe_.create(name_).ok();
    if (!open_) log("jnlInitInbound(): Error creating inbound client connection on pipe '%s' .\n", name_);
}

// Needs the session's pipe to tell the service which answer pipe is gone, so it must run before
// that pipe is replaced. Without a retry, a destructor never starts a new sign-on.
JnlConnection::Responses::~Responses() {
    if (!open_) return;
    pipe_.disconnect();
    if (session_.pipe_)
        (void)session_.jnlWrite(jnlBytes(JnlPipeVerb{JnlVerbId::pipeClose, name_}), Retry::no);
}

Rc JnlConnection::Responses::accept() {
    using namespace std::chrono;
    constexpr milliseconds betweenLooks = 100ms;
    // With a patience of 10 s this makes about a hundred looks of 100 ms; with a patience of zero
    // there is still one.
    const auto until = steady_clock::now() + session_.patience_;
    Rc rc;
    do {
        // Who was asked and is gone will not call back, but may have done so before.
        const bool isLast = steady_clock::now() >= until || !session_.pipe_ || !session_.pipe_->isConnected();
        rc = pipe_.accept(betweenLooks);
        if (rc.failed() && isLast) return rc;
    } while (rc.failed());
    return pipe_.isPartnerTrusted() ? Rc() : rc::unexpected;
}

Rc JnlConnection::Responses::jnlRead(std::vector<std::uint8_t>& verb) {
    constexpr int mostSilences = 10;
    verb.resize(jnlHeader);
    Rc rc;
    // Peeking leaves the header in the pipe, so the read below fetches the whole verb from its
    // first byte. Each silence is followed by a ping; at the tenth it gives up even though the
    // service still answers pings.
    for (int silences = 0; (rc = pipe_.peek(verb, session_.patience_)).failed();) {
        if (rc != rc::pipeTimedOut) {
            log("jnlRead(): Error waiting for response, commReadAvailable: rc=%d .\n", rc);
            return rc::refused;
        }
        // Whoever has less patience than peekTime() gets the timeout at the first silence, without
        // a ping. The default patience equals it and goes on to ping.
        if (session_.patience_ < PipeTransport::peekTime()) return rc;
        if (!session_.jnlPing()) {
            log("jnlRead(): Ping failed, Journal Daemon not responding.\n");
            return rc::refused;
        }
        if (++silences == mostSilences) return rc::refused;
    }
    ByteReader header(verb, ByteOrder::little);
    const std::uint32_t length = header.u32();
    if (!isValidVerb(verb[4])) {
        log("jnlRead(): Unknown verb 0x%02x.\n", unsigned{verb[4]});
        return rc::unexpected;
    }
    // Checked before the buffer is resized: the length is whatever the other end claims, up to 32
    // bits, and must at least cover the header.
    if (length < jnlHeader || length > jnlLongestResponse) {
        log("jnlRead(): Invalid verb length: verb=0x%02x, length=%u.\n", unsigned{verb[4]}, length);
        return rc::unexpected;
    }
    verb.resize(length);
    if (rc = pipe_.read(verb); rc.failed()) {
        log("jnlRead(): Error reading jnl verb, commRead: rc=%d .\n", rc);
        return rc;
    }
    if (validateResponseVerb(verb)) return {};
    log("jnlRead(): verb validation failed: verb=0x%02x .\n", unsigned{verb[4]});
    return rc::unexpected;
}

// --- The session ---

std::unique_ptr<JnlConnection> JnlConnection::jnlSignon(std::chrono::milliseconds patience) {
    std::unique_ptr<JnlConnection> connection(new JnlConnection(patience));
    return connection->signOn() ? std::move(connection) : nullptr;
}

JnlConnection::~JnlConnection() {
    if (pipe_) (void)jnlWrite(jnlBytes(JnlCloseSession()), Retry::no);
}

// The manager's pipe is everybody's, and only tells which one is ours.
bool JnlConnection::signOn() {
    pipe_ = std::make_unique<PipeTransport>();
    const std::u16string manager = optGetCurrentOptions()->journalPipe;
    if (pipe_->open(manager, true).failed() || !pipe_->isPartnerTrusted()) {
        ZAR_TRACE(TR_JOURNAL, "jnlSignon(): no journal service at '%s'.\n", manager);
        pipe_.reset();
        return false;
    }
    JnlSignonResp answer;
    {
        // The inner block ends this object while pipe_ is still the manager's, for its destructor
        // writes there. Only afterwards is the manager's session closed and pipe_ replaced.
        Responses responses(*this, u"jnlSignonResp");
        std::vector<std::uint8_t> verb;
        Rc rc = responses.isOpen() ? pipe_->write(jnlBytes(JnlPipeVerb{JnlVerbId::signon, responses.name()}))
                                   : rc::refused;
        if (rc.ok()) rc = responses.accept();
        if (rc.ok()) rc = responses.jnlRead(verb);
        if (rc.ok() && !jnlRead(verb, answer)) {
            log("jnlSignon(): protocol violation, expected jnlSignon Response verb.\n");
            rc = rc::unexpected;
        }
        if (rc.ok() && answer.result != 0) {
            log("jnlSignon(): Journal Daemon reported signon error %d.\n", answer.result);
            rc = rc::refused;
        }
        if (rc.failed()) {
            ZAR_TRACE(TR_JOURNAL, "jnlSignon(): rc=%d\n", rc);
            // An empty name stands for every failure above, and keeps the code below from opening
            // a pipe or logging a second time.
            answer.sessionPipe.clear();
        }
    }
    (void)pipe_->write(jnlBytes(JnlCloseSession()));
    pipe_ = std::make_unique<PipeTransport>();
    if (!answer.sessionPipe.empty() && pipe_->open(answer.sessionPipe).ok() && pipe_->isPartnerTrusted())
        return true;
    if (!answer.sessionPipe.empty())
        log("jnlSignon(): Error connection to Journal Daemon session pipe '%s', jnlInitComm(): failed .\n",
            answer.sessionPipe);
    pipe_.reset();
    return false;
}

Rc JnlConnection::writeWithoutWaiting(const std::vector<std::uint8_t>& verb) {
    // The verb before may still be on its way out of onItsWay_, so it has to be finished before
    // the buffer is overwritten. A failure reported here belongs to that earlier verb.
    if (const Rc rc = pipe_->flush(); rc.failed()) return rc;
    onItsWay_ = verb;
    const Rc rc = pipe_->writeAsync(onItsWay_);
    return rc == rc::writePending ? rc::success : rc;
}

Rc JnlConnection::jnlWrite(const std::vector<std::uint8_t>& verb, Retry retry, Waits waits) {
    constexpr int mostBreaks = 3;
    const std::lock_guard lock(writing_);
    if (verb.empty() || !pipe_) return rc::pipeTransferFailed;
    // Breaks one to three each sign on anew and send the verb again; the fourth ends with
    // pipeBroken, so a verb is written at most four times.
    for (int breaks = 1;; ++breaks) {
        const Rc rc = waits == Waits::yes ? pipe_->write(verb) : writeWithoutWaiting(verb);
        if (rc.ok()) return {};
        if (rc != rc::pipeBroken) {
            log("jnlWrite(): Write failed, rc %d from %s.\n", rc,
                waits == Waits::yes ? "commWrite()" : "commWriteAsync()");
            return rc::pipeTransferFailed;
        }
        // Signing on can itself ping and close pipes through this method; the flag keeps those
        // from signing on once more inside it.
        if (retry == Retry::no || reconnecting_) return rc::pipeTransferFailed;
        if (breaks > mostBreaks) return rc::pipeBroken;
        log("jnlWrite(): Pipe connection was severed, attempting re-establish session on pipe '%s' ...\n",
            optGetCurrentOptions()->journalPipe);
        // Raised before the attempt, so it counts even when signing on fails. JournalStep::noted
        // compares it to learn whether its mark was taken in an earlier session.
        ++generation_;
        reconnecting_ = true;
        const bool again = signOn();
        reconnecting_ = false;
        if (!again) {
            log("jnlWrite(): Reconnect failed.\n");
            return rc::pipeTransferFailed;
        }
        log("jnlWrite(): Successfully reconnected, resending buffer (retry %d of %d).\n", breaks, mostBreaks);
    }
}

// Never by jnlRead, for that one pings.
bool JnlConnection::jnlPing() {
    Responses responses(*this, u"jnlPingResp");
    if (!responses.isOpen()) return false;
    if (const Rc rc = jnlWrite(jnlBytes(JnlPipeVerb{JnlVerbId::ping, responses.name()})); rc.failed()) {
        log("jnlPing(): Error sending ping verb: JnlWrite: rc=%d.\n", rc);
        return false;
    }
    if (const Rc rc = responses.accept(); rc.failed()) {
        log("jnlPing(): Error waiting for inbound connection: commAcceptInbound: rc=%d.\n", rc);
        return false;
    }
    std::vector<std::uint8_t> verb(jnlHeader);
    if (const Rc rc = responses.pipe_.peek(verb, patience_); rc.failed()) {
        log("jnlPing(): Error waiting for ping verb to arrive: commReadAvailable: rc=%d.\n", rc);
        return false;
    }
    // Equal only if the answer is a bare header, with both the length and the verb matching.
    if (verb == jnlBytes(JnlPingResp())) return true;
    log("jnlPing(): Invalid ping response: verb=0x%02x, length=%u.\n", unsigned{verb[4]}, unsigned{verb[0]});
    return false;
}

void JnlConnection::jnlShortPing() {
    const std::unique_lock lock(writing_, std::try_to_lock);
    // The empty name gives the service no pipe to call back on. jnlWrite locks the mutex again,
    // which works because it is recursive, and may reconnect from this thread too.
    if (lock) (void)jnlWrite(jnlBytes(JnlPipeVerb{JnlVerbId::ping, {}}));
}

}  // namespace zar
