/*
 * Turns a server's name into addresses and connects to the first one that answers, starting the
 * attempts a little apart so that one silent address doesn't hold up the rest. Socket options are
 * set before connecting, and packets are made smaller if earlier connections got stuck. Errors are
 * left as the socket error for the caller to read. The last two functions share a note in the
 * Shutdown object that shortens waits once one was in vain while the program ends.
 */
#include "session/transport/tcp_connect.h"

#include <algorithm>

#include "base/current.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/threads/shutdown.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/network/sockets.h"
#include "platform/text/text.h"
#include "platform/this_computer.h"
#include "session/codes.h"
#include "session/transport/stuck_lines.h"

namespace zar {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;
using winsock::Address;
using winsock::Family;
using winsock::INVALID_SOCKET;
using winsock::Option;
using winsock::SOCKET;

constexpr auto headStart = 250ms;  // of an address over the next one

// Sets a buffer size and tells when the system grants less.
std::uint32_t setBufferSize(SOCKET socket, Option option, std::uint32_t wanted) {
    int granted = 0;
    (void)winsock::setsockopt(socket, option, static_cast<int>(wanted));
    // If the granted size can't be read, the wanted one is returned, and the caller reports
    // nothing.
    if (winsock::getsockopt(socket, option, granted) != 0) return wanted;
    return static_cast<std::uint32_t>(granted);
}

// An error that says nothing about the server, only that this address is not for us.
bool isNoRoute(int error) {
    return error == WSAENETUNREACH || error == WSAEADDRNOTAVAIL || error == WSAEAFNOSUPPORT;
}

// Connections that are being made at the same time.
class Attempts {
public:
    // Keeps a reference, so info has to outlive the attempts. Sockets still undecided belong to
    // this object and are closed with it; one that start or wait returns belongs to the caller.
    explicit Attempts(const TcpInfo& info) : info_(info) {}
    ~Attempts() {
        for (const SOCKET socket : sockets_) (void)winsock::closesocket(socket);
    }

    bool none() const { return sockets_.empty(); }
    int error() const { return error_; }

    // The socket when it is connected at once.
    SOCKET start(const Address& address) {
        ZAR_TRACE(TR_COMM, "TcpOpen: Trying to connect to server at:\n             %s Port #: %d\n",
                  address.text(), address.port);
        const SOCKET socket = winsock::socket(address.family, testFlag(TEST_DISABLETCPCLOSEONEXEC));
        if (socket == INVALID_SOCKET) return failed(INVALID_SOCKET, winsock::WSAGetLastError());
        // Before connect, because the receive buffer influences the window scaling that is agreed
        // on when the connection is made.
        SetSocketOptions(socket, info_);
        // connect then returns at once, which lets several attempts run side by side.
        if (winsock::setNonBlocking(socket, true) != 0) return failed(socket, winsock::WSAGetLastError());
        if (winsock::connect(socket, address) == 0) return socket;
        const int error = winsock::WSAGetLastError();
        if (error != WSAEWOULDBLOCK) return failed(socket, error);
        sockets_.push_back(socket);
        return INVALID_SOCKET;
    }

    // Waits for any of them to be decided.
    SOCKET wait(std::chrono::microseconds limit, const std::stop_token& stop) {
        std::size_t which = 0;
        // A socket becomes writable when its attempt has succeeded and also when it has failed;
        // the socket's own error tells which. Another result than 1 means that none was decided.
        if (winsock::waitReady(sockets_, winsock::Ready::toWrite, limit, stop, &which) != 1)
            return INVALID_SOCKET;
        const SOCKET socket = sockets_[which];
        // Taken out before it is judged, so that the destructor doesn't close it a second time.
        sockets_.erase(sockets_.begin() + static_cast<std::ptrdiff_t>(which));
        int error = 0;
        if (winsock::getsockopt(socket, Option::error, error) != 0) error = winsock::WSAGetLastError();
        return error ? failed(socket, error) : socket;
    }

private:
    SOCKET failed(SOCKET socket, int error) {
        // The first error stays, unless it was only a missing route: after unreachable, refused,
        // timed out, it is refused that is reported.
        if (error_ == 0 || (isNoRoute(error_) && !isNoRoute(error))) error_ = error;
        if (socket != INVALID_SOCKET) (void)winsock::closesocket(socket);
        return INVALID_SOCKET;
    }

    const TcpInfo& info_;
    std::vector<SOCKET> sockets_;
    int error_ = 0;
};

}  // namespace

Rc GetHostnameOrNumber(std::string_view server, std::uint16_t port, CommMethod method,
                       std::vector<Address>& addresses, const std::stop_token& stop) {
    addresses.clear();
    // An address in figures needs no lookup, and method does not filter it.
    if (const auto number = Address::parse(server, port)) {
        addresses.push_back(*number);
        return {};
    }
    const auto until = steady_clock::now() + connectLimit;
    int error =
        server.empty() ? WSAHOST_NOT_FOUND : winsock::getaddrinfo(server, port, Family::any, addresses);
    // Only a temporary failure is worth another try, once a second until connectLimit has passed
    // or a stop is wished.
    while (error == WSATRY_AGAIN && steady_clock::now() < until && !stop.stop_requested()) {
        if (psThreadDelay(1s).failed()) break;
        error = winsock::getaddrinfo(server, port, Family::any, addresses);
    }
    const auto isIpv4 = [](const Address& address) { return address.family == Family::ipv4; };
    // IPv6 addresses are dropped only if an IPv4 one remains, so a host that has nothing else can
    // still be reached.
    if (method == CommMethod::tcpip && std::ranges::any_of(addresses, isIpv4))
        std::erase_if(addresses, [&](const Address& address) { return !isIpv4(address); });
    if (error == 0) return {};
    ZAR_TRACE(TR_COMM, "GetHostnameOrNumber(): gethostbyname(): errno = %d.\n", error);
    // Set again, since tracing may have changed it and callers such as hostAddress read it.
    winsock::WSASetLastError(error);
    return rc::serverNotResolved;
}

SOCKET connectToAny(const std::vector<Address>& addresses, const TcpInfo& info, const std::stop_token& stop) {
    const auto until = steady_clock::now() + connectLimit;
    Attempts attempts(info);
    SOCKET socket = INVALID_SOCKET;
    auto next = addresses.begin();
    while (socket == INVALID_SOCKET && !stop.stop_requested()) {
        if (next != addresses.end()) {
            socket = attempts.start(*next++);
            // When this address failed at once and no other attempt is running, the next one
            // starts without a pause.
            if (socket != INVALID_SOCKET || attempts.none()) continue;
            // If the first two of three addresses stay silent, the second starts after 250 ms and
            // the third after 500 ms. An attempt that fails during the wait ends it early.
            socket = attempts.wait(headStart, stop);
            continue;
        }
        const auto left = std::chrono::duration_cast<std::chrono::microseconds>(until - steady_clock::now());
        // No address is left to start: the running attempts get the rest of the time, and if all
        // have failed there is nothing to wait for.
        if (attempts.none() || left <= 0us) break;
        socket = attempts.wait(left, stop);
    }
    // Non-blocking mode was needed for the attempts alone; the caller gets a blocking socket.
    if (socket != INVALID_SOCKET && winsock::setNonBlocking(socket, false) == 0) return socket;
    // Without an error from an attempt, time ran out or a stop was wished.
    winsock::WSASetLastError(attempts.error() ? attempts.error() : WSAETIMEDOUT);
    return INVALID_SOCKET;
}

void SetSocketOptions(SOCKET socket, const TcpInfo& info) {
    if (info.debug && winsock::setsockopt(socket, Option::debug, 1) != 0)
        ZAR_TRACE(TR_COMM, "SetSocketOptions(): setsockopt(SO_DEBUG): errno = %d \n",
                  winsock::WSAGetLastError());
    if (info.noDelay && winsock::setsockopt(socket, Option::noDelay, 1) != 0)
        ZAR_TRACE(TR_COMM, "SetSocketOptions(): setsockopt(SO_TCP_NODELAY): errno = %d \n",
                  winsock::WSAGetLastError());

    // A send size of its own goes before the general window size, and 0 leaves the system's
    // choice.
    const std::uint32_t sending = info.sendBuffSize.value_or(info.windowSize);
    if (sending != 0) {
        const std::uint32_t granted = setBufferSize(socket, Option::sendBuffer, sending);
        if (granted < sending && info.sendBuffSize)
            ZAR_TRACE(TR_CONFIG,
                      "TCPSENDBUFFSIZE value specified %d is not supported by OS. It is set to the allowed "
                      "size - %d.\n",
                      sending / 1024, granted / 1024);
        else if (granted < sending)
            nlPrintf(5246, sending / 1024, granted / 1024);
    }
    if (info.windowSize != 0) {
        const std::uint32_t granted = setBufferSize(socket, Option::receiveBuffer, info.windowSize);
        if (granted < info.windowSize && (info.sendBuffSize || granted >= sending))
            nlPrintf(5246, info.windowSize / 1024, granted / 1024);
    }
    const StuckLines* const lines = current<StuckLines>();
    // 0 leaves the packet size to the system. After one stuck connection it is 1200 bytes, after
    // more 536.
    if (const int most = lines ? lines->largestSegment() : 0; most != 0)
        (void)winsock::setLargestSegment(socket, most);
    if (winsock::setsockopt(socket, Option::keepAlive, 1) != 0)
        ZAR_TRACE(TR_COMM, "SetSocketOptions(): setsockopt(SO_KEEPALIVE) failed, errno = %d\n",
                  winsock::WSAGetLastError());
}

std::u16string hostAddress(std::u16string_view host, CommMethod method) {
    // An empty host stands for this computer. If the name can't be resolved, the result is an
    // empty string and a message says so.
    const std::string name = host.empty() ? systemName() : toUtf8(host);
    std::vector<Address> addresses;
    if (GetHostnameOrNumber(name, 0, method, addresses).ok()) return toUtf16(addresses.front().text());
    if (method == CommMethod::v6Tcpip)
        nlPrintf(1770, name, GetLastError(), psGetErrorText(GetLastError()));
    else
        (void)errorLogWrite("TcpCSPmtGetClientAddress: Unable to resolve client address.\n");
    return {};
}

std::chrono::seconds endingLimit() {
    const Shutdown* const shutdown = current<Shutdown>();
    // Three seconds for a wait while the program ends, and none once such a wait was in vain, so
    // that several silent partners don't add up.
    return std::chrono::seconds(shutdown && shutdown->waitedInVain ? 0 : 3);
}

void noteSilenceAtEnd() {
    // Silence counts only during a shutdown; at other times endingLimit is not to be shortened by
    // it.
    if (Shutdown* const shutdown = current<Shutdown>(); shutdown && shutdown->isWished())
        shutdown->waitedInVain = true;
}

}  // namespace zar
