/*
 * Carries a session's bytes over one TCP socket, in plain or through TLS, and listens for clients
 * that want such a connection. A client calls connect(); a server gets its transport from the
 * listener's accept() and calls begin(), which finds out whether the client speaks TLS. After
 * that, write() gathers small pieces until flush(), read() fills the caller's room from a buffer
 * or the socket, and close() sends the rest. TLS, where used, sits between these and
 * socketReceive() and socketSend(), which handle time-outs and repeats. abort() may come from
 * another thread: it requests a stop and shuts the socket down, and socketMutex_ keeps the handle
 * valid meanwhile.
 */
#include "session/transport/tcp_transport.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/threads/shutdown.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "platform/network/sockets.h"
#include "platform/text/text.h"
#include "session/codes.h"
#include "session/conversation/refusals.h"
#include "session/transport/stuck_lines.h"
#include "session/transport/tcp_connect.h"

namespace zar {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;
using winsock::Address;
using winsock::Family;
using winsock::INVALID_SOCKET;
using winsock::Option;
using winsock::Ready;
using winsock::SOCKET;

// The first byte of a TLS connection; begin() tells by it which way the client speaks.
constexpr std::uint8_t tlsHandshake = 22;  // no verb that opens a conversation begins so
// The alert "protocol version": what a server that wants TLS says to who does not speak it.
constexpr std::array<std::uint8_t, 7> tlsWanted = {21, 3, 1, 0, 2, 2, 70};
constexpr auto closeLimit = 30s;  // for what is still to be sent
constexpr auto lingerLimit = 1s;  // for a client to read a server's last verb
// Only a refused connection or one that would block is tried this often; another error ends the
// loop in connect() at once.
constexpr int attempts = 5;

// The socket options take 32 bits, so a time must stay below 2,147,483,648 ms, which is nearly 25
// days.
std::int32_t milliseconds(std::chrono::milliseconds time) {
    return static_cast<std::int32_t>(time.count());
}

}  // namespace

// No byte is exchanged here: the TLS handshake waits for begin(), so a slow client doesn't hold up
// the thread that accepts.
TcpTransport::TcpTransport(SOCKET accepted, const ListenInfo& listening)
    : accepted_(true), tlsServer_(listening.tls), tlsDemand_(listening.tlsDemand) {
    SetSocketOptions(accepted, TcpInfo());
    attach(accepted);
}

// Sends nothing: what write() has gathered is lost unless flush() or close() came before. After
// close() the handle is INVALID_SOCKET and isn't closed twice.
TcpTransport::~TcpTransport() {
    const std::lock_guard lock(socketMutex_);
    if (socket_ != INVALID_SOCKET) (void)winsock::closesocket(socket_);
}

void TcpTransport::attach(SOCKET socket) {
    const std::lock_guard lock(socketMutex_);
    socket_ = socket;
    // An abort() that came before there was a socket found nothing to shut down, so it is made up
    // for here. As abort() requests the stop before it takes the lock, either it sees the new
    // socket or this line sees the request.
    if (aborted_.stop_requested()) (void)winsock::shutdown(socket_, winsock::Closing::both);
}

void TcpTransport::abort() {
    aborted_.request_stop();
    const std::lock_guard lock(socketMutex_);
    // Shut down but not closed: a call that waits on the socket returns, and its handle can't be
    // given to another connection while that thread still uses it.
    if (socket_ != INVALID_SOCKET) (void)winsock::shutdown(socket_, winsock::Closing::both);
}

// The caller keeps told between its calls: it holds the last message shown, so a server that stays
// away for the same reason is reported once.
Rc TcpTransport::connect(const CommInfo& info, std::u16string& told) {
    const std::stop_callback onStop(threadStopToken(), [this] { abort(); });
    const std::stop_token aborted = aborted_.get_token();
    // A stop of the whole thread and an abort of this connection alone have different codes; both
    // set the aborted token, so the thread is asked first.
    const auto ended = [] { return threadStopRequested() ? rc::abortedByUser : rc::commAborted; };
    outLimit_ = info.tcp.buffSize;

    std::vector<Address> addresses;
    if (Rc rc = GetHostnameOrNumber(info.tcp.serverAddress, info.tcp.port, info.method, addresses, aborted);
        rc.failed()) {
        ZAR_TRACE(TR_COMM, "TcpOpen: Could not resolve host name for %s.\n", info.tcp.serverAddress);
        return aborted.stop_requested() ? ended() : rc;
    }
    SOCKET socket = INVALID_SOCKET;
    int error = 0;
    for (int attempt = 1; attempt <= attempts; ++attempt) {
        socket = connectToAny(addresses, info.tcp, aborted);
        if (socket != INVALID_SOCKET || aborted.stop_requested()) break;
        // Has to be read before the trace, which may make calls that change it.
        error = winsock::WSAGetLastError();
        ZAR_TRACE(TR_COMM, "TcpOpen(): connect(): errno = %d. Re-trying connect %d\n", error, attempt);
        if (error != WSAECONNREFUSED && error != WSAEWOULDBLOCK) break;
    }
    // The stop may come just when a connection was made. The socket isn't attached yet, so neither
    // abort() nor the destructor knows it and it must be closed here.
    if (aborted.stop_requested()) {
        if (socket != INVALID_SOCKET) (void)winsock::closesocket(socket);
        return ended();
    }
    if (socket == INVALID_SOCKET) {
        const std::string port = std::to_string(info.tcp.port);
        const auto why = psGetErrorText(static_cast<std::uint32_t>(error));
        std::u16string text = nlMsgTextW(5216, info.tcp.serverAddress, port, why);
        if (text != told) nlPrintf(5216, info.tcp.serverAddress, port, why);
        told = std::move(text);
        return rc::connectionClosed;
    }
    // After a success the same failure is news again and will be shown.
    told.clear();
    attach(socket);
    if (!info.ssl) return {};

    ZAR_TRACE(TR_COMM, "TcpOpen(): Looks like an SSL session. Initializing SSL socket...\n");
    useTls();
    const Rc rc = tls_->connect({info.keyDatabase, info.tcp.port, info.fipsMode}, info.tcp.serverAddress);
    // The limit is for the handshake only; from here on the time-outs set by whenSilent() count.
    deadline_.reset();
    if (rc.ok()) return {};
    if (aborted.stop_requested()) return ended();
    // The code says enough to people; and who finds another way has not failed.
    (void)errorLogWrite(nlMsgText(1579, "SSL_connect", rc, tls_->getErrorText()));
    return rc;
}

// Every step of the handshake that follows has to be done in time.
void TcpTransport::useTls() {
    // One point in time for the whole handshake, not a new limit for each step: if the first step
    // takes 20 of the 30 seconds, 10 are left for all the others.
    deadline_ = steady_clock::now() + connectLimit;
    // The two functions hold this, so the transport must stay where it is as long as tls_ lives.
    // They go straight to the socket, past in_ and out_.
    tls_ = std::make_unique<SSLsock>(
        TlsCarrier{[this](std::span<std::uint8_t> room) { return socketReceive(room); },
                   [this](ByteView bytes) { return socketSend(bytes); }});
}

// Must run before the first read() of an accepted connection. Without a TLS configuration there is
// nothing to find out, and the client is taken as it is.
Rc TcpTransport::begin() {
    if (!tlsServer_) return {};
    const std::stop_callback onStop(threadStopToken(), [this] { abort(); });
    std::uint8_t first = 0;
    // The byte is only looked at and stays in the socket, since either the TLS handshake or the
    // first plain verb needs it. A client that says nothing within connectLimit is given up.
    if (winsock::waitReady(socket_, Ready::toRead, connectLimit) != 1 ||
        winsock::recv(socket_, {&first, 1}, true) != 1)
        return rc::connectionClosed;
    if (first != tlsHandshake) {
        if (!mustSpeakTls()) return {};
        (void)sendAll(tlsWanted);
        return rc::tlsRequired;
    }
    // From here on a plain answer is no longer possible; the alert above could go out readable
    // only because tls_ was still empty.
    useTls();
    const Rc rc = tls_->accept(*tlsServer_);
    deadline_.reset();
    if (rc.ok()) return rc;
    const std::string why = tls_->getErrorText();
    ZAR_TRACE(TR_COMM, "TLS handshake of a client failed: %s\n", why);
    const bool isHis = why.find("alert") != why.npos;  // else a stranger's that speaks something else
    // Only a client that complains about the certificate is reported, because that is something
    // people have to put right; other failed handshakes just appear in the trace.
    if (isHis && (why.find("certificate") != why.npos || why.find("unknown ca") != why.npos))
        tellCertificateRefused(partnerAddress());
    return rc;
}

bool TcpTransport::mustSpeakTls() const {
    if (tlsDemand_ != TlsDemand::otherMachines) return tlsDemand_ == TlsDemand::everybody;
    Address own, partner;
    // If one of the two addresses can't be had, the partner counts as another machine and has to
    // speak TLS.
    const bool isHere = winsock::getsockname(socket_, own) == 0 &&
                        winsock::getpeername(socket_, partner) == 0 &&
                        (own.ip == partner.ip || winsock::isLoopback(partner.text()));
    return !isHere;
}

// Without a deadline this says yes at once, and the socket's own time-outs limit the call that
// follows. With one it waits until the socket is ready or the time is over.
bool TcpTransport::ready(Ready what) {
    while (deadline_) {
        const auto now = steady_clock::now();
        // min() lets the deadline only move closer. With 25 seconds left and an ending limit of 5,
        // it is now 5 seconds away; a second later it stays where it is instead of moving on with
        // the clock.
        if (shutdownIsWished()) deadline_ = std::min(*deadline_, now + endingLimit());
        const auto left = std::chrono::duration_cast<std::chrono::microseconds>(*deadline_ - now);
        // Waits a second at most, so that a wish to shut down is noticed soon. State 0 means that
        // this piece has passed, -1 that the time is over or the wait failed.
        const int state = left > 0us ? winsock::waitReady(socket_, what, std::min(left, 1'000'000us)) : -1;
        if (state == 1) return true;
        if (state == 0) continue;
        noteSilenceAtEnd();
        // Set last, because failure() takes its reason from here and the call before might change
        // it.
        winsock::WSASetLastError(WSAETIMEDOUT);
        return false;
    }
    return true;
}

// Who asks ends the connection when that is long.
std::chrono::milliseconds TcpTransport::unconfirmedFor() const {
    constexpr std::chrono::seconds isLong(60);
    const std::chrono::milliseconds time = winsock::unconfirmedFor(socket_);
    StuckLines* const lines = current<StuckLines>();
    // close() hands noteEnd() the same count of confirmed bytes, taken at the end.
    if (time >= isLong && lines) lines->noteStuck(winsock::confirmedBytes(socket_));
    return time;
}

void TcpTransport::whenSilent(std::chrono::milliseconds limit, StillThere stillThere) {
    (void)winsock::setsockopt(socket_, Option::receiveTimeout, milliseconds(limit));
    (void)winsock::setsockopt(socket_, Option::sendTimeout, milliseconds(limit));
    StreamTransport::whenSilent(limit, std::move(stillThere));
}

// Then it takes nothing more either, even if something between the two still holds the line.
bool TcpTransport::partnerHasClosed() const {
    std::uint8_t next = 0;
    // Ready to read and yet 0 bytes is the sign of an orderly end. Data that is still unread gives
    // 1, so a partner who closed after sending it doesn't count as closed yet.
    return winsock::waitReady(socket_, Ready::toRead, 0s) == 1 &&
           winsock::recv(socket_, {&next, 1}, true) == 0;
}

bool TcpTransport::partnerIsGone() const {
    // Keeps close() from closing the handle while it is being asked about.
    const std::lock_guard lock(socketMutex_);
    return socket_ == winsock::INVALID_SOCKET || winsock::partnerHasLeft(socket_);
}

// Whether the call that has just failed is worth another try.
bool TcpTransport::shouldRepeat() {
    // Comes first, since the calls below may change the error. An interrupted call is simply
    // repeated; WSAEWOULDBLOCK means the time-out has passed and the partner has to be judged;
    // anything else is final.
    const int error = winsock::WSAGetLastError();
    if (error != WSAEWOULDBLOCK) return error == WSAEINTR;
    const std::stop_token aborted = aborted_.get_token();
    // The stop is checked again after stillThere_, which may take a while to answer.
    if (stillThere_ && !partnerHasClosed() && stillThere_(aborted) && !aborted.stop_requested()) return true;
    winsock::WSASetLastError(WSAETIMEDOUT);
    return false;
}

int TcpTransport::socketReceive(std::span<std::uint8_t> room) {
    // The test size is raised to at least 1, because a receive into no room would return 0 and
    // look like the end of the connection.
    if (testFlag(TEST_MAXTCPRECVSIZE)) [[unlikely]]
        room = room.first(std::min<std::size_t>(
            room.size(), static_cast<std::size_t>(std::max(testFlagNumber(TEST_MAXTCPRECVSIZE), 1))));
    int count;
    do {
        if (!ready(Ready::toRead)) return -1;
        count = winsock::recv(socket_, room);
    } while (count < 0 && shouldRepeat());
    return count;
}

int TcpTransport::socketSend(ByteView bytes) {
    // The time includes waiting and repeats, so sendTime_ shows how long the network held up the
    // sender.
    const auto start = steady_clock::now();
    int count;
    do {
        if (!ready(Ready::toWrite)) return -1;
        count = winsock::send(socket_, bytes);
    } while (count < 0 && shouldRepeat());
    sendTime_ += std::chrono::duration_cast<std::chrono::microseconds>(steady_clock::now() - start);
    return count;
}

// Why the last call failed, for the log of a client: whoever opens the session again, or
// gives up, tells people. A server sees clients vanish every day.
Rc TcpTransport::failure(MessageNumber message, const char* operation) {
    // Both kinds of stop shut the socket down and so make the call fail; they are asked about
    // first, or a wanted end would be reported as a broken connection.
    if (threadStopRequested()) return rc::abortedByUser;
    if (aborted_.stop_requested()) {
        ZAR_TRACE(TR_COMM, "%s: user abort!\n", operation);
        return rc::commAborted;
    }
    const int error = winsock::WSAGetLastError();
    const std::u16string text = psGetErrorText(static_cast<std::uint32_t>(error));
    if (accepted_)
        ZAR_TRACE(TR_COMM, "%s: error %d on socket %d, %s\n", operation, error, socket_, text);
    else
        (void)nlMsgTextLog(message, socket_, error, text);
    return rc::connectionClosed;
}

int TcpTransport::receiveSome(std::span<std::uint8_t> room) {
    const int count = tls_ ? tls_->receive(room) : socketReceive(room);
    // An orderly end leaves no error behind, and failure() would report whatever an earlier call
    // had left.
    if (count == 0) winsock::WSASetLastError(WSAECONNRESET);
    return count;
}

// Fills the room completely or fails; after a failure part of it may have been written.
Rc TcpTransport::read(std::span<std::uint8_t> room) {
    if (socket_ == INVALID_SOCKET) return rc::connectionClosed;
    // The partner can't answer what still lies in out_, and both sides would wait for each other.
    if (readSends())
        if (Rc rc = flush(); rc.failed()) return rc;
    const std::stop_callback onStop(threadStopToken(), [this] { abort(); });
    while (!room.empty()) {
        // What was read ahead goes first, to keep the order. With 10 bytes there and 4 wanted,
        // inAt_ moves on by 4 and the next read() gets the other 6 without asking the socket.
        if (inAt_ < inEnd_) {
            const std::size_t size = std::min(room.size(), inEnd_ - inAt_);
            std::memcpy(room.data(), in_.data() + inAt_, size);
            inAt_ += size;
            room = room.subspan(size);
            continue;
        }
        // A large rest goes straight into the caller's memory, without a copy. It asks for no more
        // than is wanted, so nothing of the next verb can get lost; if less arrives, the loop goes
        // on.
        const bool direct = room.size() >= readAhead;
        if (!direct && in_.empty()) in_.resize(readAhead);
        const int count = receiveSome(direct ? room : std::span<std::uint8_t>(in_));
        if (count <= 0) return failure(1005, "TcpReadAvailable");
        if (direct) {
            room = room.subspan(static_cast<std::size_t>(count));
        } else {
            inAt_ = 0;
            inEnd_ = static_cast<std::size_t>(count);
            // The lengths are compared too: exactly these seven bytes are the alert, a longer
            // piece that begins with them is data.
            if (!tls_ && !accepted_ && std::ranges::equal(std::span(in_).first(inEnd_), tlsWanted))
                return rc::tlsRequired;
        }
    }
    return {};
}

// Goes past out_, so a caller that has gathered something must flush() first to keep the order.
Rc TcpTransport::sendAll(ByteView bytes) {
    const std::stop_callback onStop(threadStopToken(), [this] { abort(); });
    if (tls_) return tls_->send(bytes).ok() ? Rc() : failure(1006, "TcpFlush(SSL)");
    while (!bytes.empty()) {
        const int count = socketSend(bytes);
        if (count <= 0) return failure(1006, "TcpFlush");
        // The socket may take only part: of 1000 bytes perhaps 600, and the next round sends the
        // other 400.
        bytes = bytes.subspan(static_cast<std::size_t>(count));
    }
    return {};
}

Rc TcpTransport::write(ByteView bytes) {
    if (socket_ == INVALID_SOCKET) return rc::connectionClosed;
    // Flushes when the piece no longer fits, as with 30000 bytes held, 4000 new and a limit of
    // 32768, or when it is too large to be gathered.
    if (out_.size() + bytes.size() > outLimit_ || bytes.size() > gathered)
        if (Rc rc = flush(); rc.failed()) return rc;
    // A piece this large has met one of the two conditions above, so out_ is empty by now and
    // nothing is overtaken.
    if (bytes.size() > std::min(gathered, outLimit_)) return sendAll(bytes);
    out_.insert(out_.end(), bytes.begin(), bytes.end());
    return {};
}

Rc TcpTransport::flush() {
    if (socket_ == INVALID_SOCKET) return rc::connectionClosed;
    if (out_.empty()) return {};
    const Rc rc = sendAll(out_);
    // Cleared after a failure too: part may have gone out already, and a second flush() would send
    // that part again.
    out_.clear();
    return rc;
}

// A second call does nothing. The socket is closed even if the last flush() fails, and the result
// is that of the flush.
Rc TcpTransport::close() {
    if (socket_ == INVALID_SOCKET) return {};
    if (StuckLines* const lines = current<StuckLines>()) lines->noteEnd(winsock::confirmedBytes(socket_));
    Rc rc;
    // After an abort the socket is shut down already, so there is nothing to send or to wait for.
    if (!aborted_.stop_requested()) {
        // Without it shouldRepeat() takes the first time-out as final, so a dead partner can't
        // hold up the end by being asked about again and again.
        stillThere_ = nullptr;
        (void)winsock::setsockopt(socket_, Option::sendTimeout, milliseconds(closeLimit));
        rc = flush();
        if (rc.ok() && tls_) tls_->close();
        // Closing with something unread would take the last verb back from the client.
        if (rc.ok() && accepted_) {
            (void)winsock::shutdown(socket_, winsock::Closing::sending);
            // Reads until the client closes or falls silent. A wait begun just before the end
            // still has its full second: with data at 0.9 seconds it may last until 1.9.
            const auto until = steady_clock::now() + lingerLimit;
            std::array<std::uint8_t, 4096> rest;
            while (steady_clock::now() < until &&
                   winsock::waitReady(socket_, Ready::toRead, lingerLimit, aborted_.get_token()) == 1 &&
                   winsock::recv(socket_, rest) > 0) {
            }
        }
    }
    // abort() and partnerIsGone() take the same lock, so they see an open handle or
    // INVALID_SOCKET, not one that was just closed.
    const std::lock_guard lock(socketMutex_);
    (void)winsock::closesocket(std::exchange(socket_, INVALID_SOCKET));
    return rc;
}

// Asks the socket each time, so the text is empty once close() has run.
std::u16string TcpTransport::partnerAddress() const {
    Address address;
    return winsock::getpeername(socket_, address) == 0 ? toUtf16(address.text()) : std::u16string();
}

std::u16string TcpTransport::ownAddress() const {
    Address address;
    return winsock::getsockname(socket_, address) == 0 ? toUtf16(address.text()) : std::u16string();
}

std::uint16_t TcpTransport::partnerPort() const {
    Address address;
    return winsock::getpeername(socket_, address) == 0 ? address.port : std::uint16_t{0};
}

std::u16string TcpTransport::sslInformation() const {
    return tls_ ? toUtf16(tls_->getConnectionInfo()) : std::u16string();
}

// --- Who waits for them ---

namespace {

constexpr int backlog = 128;  // many clients may begin their backups at the same minute
constexpr std::uint16_t lastPort = 32767;
constexpr auto pauseAfterError = 100ms;

// Holds one listening socket for each family in use, all on the same port; accept() waits for them
// together.
class TcpListener final : public Listener {
public:
    explicit TcpListener(const ListenInfo& info) : info_(info) {}
    ~TcpListener() override {
        for (const SOCKET socket : sockets_) (void)winsock::closesocket(socket);
    }

    // 0, or the error for which this port can't be used by every family.
    int listen(std::uint16_t port) {
        if (info_.method == CommMethod::tcpip) return add(Family::ipv4, port);
        const int error = add(Family::ipv6, port);
        // Only a missing IPv6 is forgiven. If its port is taken, IPv4 isn't tried, so that clients
        // find the same server by either family.
        if (error != 0 && error != WSAEAFNOSUPPORT && error != WSAEADDRNOTAVAIL) return error;
        return add(Family::ipv4, port_ ? port_ : port);
    }

    void stop() override {
        stopped_ = true;
        for (const SOCKET socket : sockets_) (void)winsock::shutdown(socket, winsock::Closing::both);
    }
    std::uint16_t port() const override { return port_; }

    Rc accept(std::unique_ptr<Transport>& connection, Limit limit) override {
        const std::stop_callback onStop(threadStopToken(), [this] { stop(); });
        const auto until = steady_clock::now() + limit.value_or(0ms);
        bool reported = false;
        while (!stopped_) {
            std::optional<std::chrono::microseconds> left;
            if (limit)
                left = std::max<std::chrono::microseconds>(
                    std::chrono::duration_cast<std::chrono::microseconds>(until - steady_clock::now()), 0us);
            std::size_t which = 0;
            // which tells the socket that has a client, as there may be two.
            const int ready = winsock::waitReady(sockets_, Ready::toRead, left, {}, &which);
            if (stopped_) break;
            if (ready == 0) return rc::nobodyConnected;
            Address client;
            const SOCKET socket = ready < 0 ? INVALID_SOCKET : winsock::accept(sockets_[which], &client);
            if (socket != INVALID_SOCKET) {
                ZAR_TRACE(TR_COMM, "Connection from %s accepted\n", client.text());
                connection = std::make_unique<TcpTransport>(socket, info_);
                return {};
            }
            const int error = winsock::WSAGetLastError();
            // The client has given up already, or another reason to look again.
            if (error == WSAEWOULDBLOCK || error == WSAEINTR || error == WSAECONNABORTED) continue;
            // Written once for each call of accept(): an error that lasts would fill the log with
            // ten lines a second, given the pause below.
            if (!std::exchange(reported, true))
                (void)errorLogWrite(
                    formatNarrow("TCP/IP received rc %d trying to accept connection from server.\n", error));
            (void)psThreadDelay(pauseAfterError);
        }
        return rc::finished;
    }

private:
    int add(Family family, std::uint16_t port) {
        const SOCKET socket = winsock::socket(family);
        if (socket == INVALID_SOCKET) return winsock::WSAGetLastError();
        Address own;
        // The sockets don't block, because a client may be gone between the wait and the accept;
        // accept() then gets WSAEWOULDBLOCK and waits anew.
        if (winsock::bind(socket, Address::anyOf(family, port)) != 0 ||
            winsock::listen(socket, backlog) != 0 || winsock::setNonBlocking(socket, true) != 0 ||
            winsock::getsockname(socket, own) != 0) {
            const int error = winsock::WSAGetLastError();
            (void)winsock::closesocket(socket);
            return error;
        }
        sockets_.push_back(socket);
        // Asked from the socket, since port 0 only now has its real number.
        port_ = own.port;
        return 0;
    }

    const ListenInfo info_;
    std::vector<SOCKET> sockets_;
    std::uint16_t port_ = 0;
    std::atomic<bool> stopped_{false};
};

}  // namespace

// With nextPorts a busy 1500 leads to 1501 and so on up to lastPort. Without it only port 0 is
// tried again, and an error other than a busy port ends the search.
Rc listenTcp(const ListenInfo& info, std::unique_ptr<Listener>& listener) {
    int error = 0;
    for (std::uint16_t port = info.port;; ++port) {
        auto candidate = std::make_unique<TcpListener>(info);
        error = candidate->listen(port);
        if (error == 0) {
            ZAR_TRACE(TR_COMM, "TCP Driver Ready for connections on Port %d \n", candidate->port());
            listener = std::move(candidate);
            return {};
        }
        ZAR_TRACE(TR_COMM, "TCP/IP Acceptor was unable to bind port %d\n", port);
        // A port that the system chose for one family may be taken in the other.
        const bool another = error == WSAEADDRINUSE && (info.nextPorts || info.port == 0);
        if (!another || port >= lastPort) break;
        if (info.port == 0) port = static_cast<std::uint16_t>(-1);
    }
    (void)errorLogWrite(formatText(u"TCP/IP Acceptor was unable to bind port %d: %s\n", info.port,
                                   psGetErrorText(static_cast<std::uint32_t>(error))));
    return rc::connectionClosed;
}

}  // namespace zar
