/*
 * Binds one TCP port, for IPv4 alone or for IPv6 and IPv4 together, and turns the connections that
 * arrive there into TcpTransport objects. listenTcp makes a new listener for each port it tries
 * and hands over the first that could bind. Its owner then waits in accept(), and stop(), called
 * directly or through the stop token of the waiting thread, ends that wait. The list of sockets is
 * filled before the listener is handed over and not changed until it is destroyed, so accept() and
 * stop() read it without a lock.
 */
#include "session/transport/tcp_listener.h"

#include <atomic>
#include <chrono>
#include <stop_token>
#include <vector>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "platform/network/sockets.h"
#include "session/codes.h"
#include "session/transport/tcp_transport.h"

namespace zar {
namespace {

using namespace std::chrono_literals;
using winsock::Address;
using winsock::Family;
using winsock::INVALID_SOCKET;
using winsock::SOCKET;

constexpr int backlog = 128;  // many clients may begin their backups at the same minute
// listenTcp looks no further once it has reached this port.
constexpr std::uint16_t lastPort = 32767;
constexpr auto pauseAfterError = 100ms;

class TcpListener final : public Listener {
public:
    explicit TcpListener(const ListenInfo& info) : info_(info) {}
    ~TcpListener() override {
        for (const SOCKET socket : sockets_) (void)winsock::closesocket(socket);
    }

    // 0, or the error for which this port can't be used by every family.
    int listen(std::uint16_t port) {
        if (info_.method == CommMethod::tcpip) return add(Family::ipv4, port);
        // IPv6 goes first; where the computer doesn't have it, IPv4 alone is enough.
        const int error = add(Family::ipv6, port);
        if (error != 0 && error != WSAEAFNOSUPPORT && error != WSAEADDRNOTAVAIL) return error;
        // port_ is what the IPv6 socket really got: asked for port 0 that may be 50123, and IPv4
        // must then take 50123 too. Without IPv6 it is still 0, and the port asked for counts.
        return add(Family::ipv4, port_ ? port_ : port);
    }

    void stop() override {
        // Set before the shutdown, so that an accept() woken by it finds the flag and doesn't take
        // the wake-up for an error.
        stopped_ = true;
        for (const SOCKET socket : sockets_) (void)winsock::shutdown(socket, winsock::Closing::both);
    }
    std::uint16_t port() const override { return port_; }

    Rc accept(std::unique_ptr<Transport>& connection, Limit limit) override {
        // If the stop was requested earlier, this runs stop() at once; the loop isn't entered and
        // the result is rc::finished.
        const std::stop_callback onStop(threadStopToken(), [this] { stop(); });
        const auto until = std::chrono::steady_clock::now() + limit.value_or(0ms);
        bool reported = false;
        while (!stopped_) {
            // Stays empty without a limit, and the wait then has no end of its own.
            std::optional<std::chrono::microseconds> left;
            if (limit)
                left =
                    std::max<std::chrono::microseconds>(std::chrono::duration_cast<std::chrono::microseconds>(
                                                            until - std::chrono::steady_clock::now()),
                                                        0us);
            std::size_t which = 0;
            const int ready = winsock::waitReady(sockets_, winsock::Ready::toRead, left, {}, &which);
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
        if (winsock::bind(socket, Address::anyOf(family, port)) != 0 ||
            winsock::listen(socket, backlog) != 0 || winsock::setNonBlocking(socket, true) != 0 ||
            winsock::getsockname(socket, own) != 0) {
            // Read before closesocket(), which may set an error of its own.
            const int error = winsock::WSAGetLastError();
            (void)winsock::closesocket(socket);
            return error;
        }
        sockets_.push_back(socket);
        port_ = own.port;
        return 0;
    }

    const ListenInfo info_;
    std::vector<SOCKET> sockets_;
    std::uint16_t port_ = 0;
    std::atomic<bool> stopped_{false};
};

}  // namespace

Rc listenTcp(const ListenInfo& info, std::unique_ptr<Listener>& listener) {
    int error = 0;
    for (std::uint16_t port = info.port;; ++port) {
        // A candidate that fails is destroyed at the end of its round, which also frees a port
        // that only its IPv6 socket had bound.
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
        // This is 65535, which the ++port of the loop turns into 0 again, so the system chooses
        // anew.
        if (info.port == 0) port = static_cast<std::uint16_t>(-1);
    }
    (void)errorLogWrite(formatText(u"TCP/IP Acceptor was unable to bind port %d: %s\n", info.port,
                                   psGetErrorText(static_cast<std::uint32_t>(error))));
    return rc::connectionClosed;
}

}  // namespace zar
