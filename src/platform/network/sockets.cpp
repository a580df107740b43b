#include "platform/network/sockets.h"

#include <linux/tcp.h>  // the C library knows fewer fields of tcp_info
#include <netdb.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstring>
#include <utility>

#include "platform/errors.h"
#include "platform/table.h"

namespace winsock {
namespace {

int errorFromErrno(int number) {
    switch (number) {
        // clang-format off
        case EINTR:           return WSAEINTR;
        case EBADF:           return WSAENOTSOCK;
        case EACCES:
        case EPERM:           return WSAEACCES;
        case EFAULT:          return WSAEFAULT;
        case EINVAL:          return WSAEINVAL;
        case EMFILE:
        case ENFILE:          return WSAEMFILE;
        case EAGAIN:
        case EINPROGRESS:     return WSAEWOULDBLOCK;
        case EALREADY:        return WSAEALREADY;
        case ENOTSOCK:        return WSAENOTSOCK;
        case EMSGSIZE:        return WSAEMSGSIZE;
        case ENOPROTOOPT:     return WSAENOPROTOOPT;
        case EPROTONOSUPPORT: return WSAEPROTONOSUPPORT;
        case EOPNOTSUPP:      return WSAEOPNOTSUPP;
        case EAFNOSUPPORT:    return WSAEAFNOSUPPORT;
        case EADDRINUSE:      return WSAEADDRINUSE;
        case EADDRNOTAVAIL:   return WSAEADDRNOTAVAIL;
        case ENETDOWN:        return WSAENETDOWN;
        case ENETUNREACH:     return WSAENETUNREACH;
        case ENETRESET:       return WSAENETRESET;
        case ECONNABORTED:    return WSAECONNABORTED;
        case EPIPE:
        case ECONNRESET:      return WSAECONNRESET;
        case ENOMEM:
        case ENOBUFS:         return WSAENOBUFS;
        case EISCONN:         return WSAEISCONN;
        case ENOTCONN:        return WSAENOTCONN;
        case ETIMEDOUT:       return WSAETIMEDOUT;
        case ECONNREFUSED:    return WSAECONNREFUSED;
        case EHOSTDOWN:       return WSAEHOSTDOWN;
        case EHOSTUNREACH:    return WSAEHOSTUNREACH;
        default:              return WSAEINVAL;
            // clang-format on
    }
}

constexpr std::pair<int, int> lookupErrors[] = {{0, 0},
                                                {EAI_AGAIN, WSATRY_AGAIN},
                                                {EAI_NONAME, WSAHOST_NOT_FOUND},
                                                {EAI_NODATA, WSANO_DATA},
                                                {EAI_FAMILY, WSAEAFNOSUPPORT},
                                                {EAI_MEMORY, WSAENOBUFS}};

int lookupError(int number) {
    return zar::valueIn(lookupErrors, number, WSANO_RECOVERY);
}

// Leaves the reason for a failed system call behind and passes its result on.
int result(ssize_t value) {
    if (value < 0) WSASetLastError(errorFromErrno(errno));
    return static_cast<int>(value);
}

int fail(int error) {
    WSASetLastError(error);
    return -1;
}

int number(SOCKET socket) {
    return socket > INT_MAX ? -1 : static_cast<int>(socket);
}

SOCKET socketOf(int descriptor) {
    return descriptor < 0 ? INVALID_SOCKET : static_cast<SOCKET>(descriptor);
}

int linuxFamily(Family family) {
    return family == Family::ipv6 ? AF_INET6 : family == Family::ipv4 ? AF_INET : AF_UNSPEC;
}

// An address as the kernel takes it.
class KernelAddress {
public:
    KernelAddress() = default;
    explicit KernelAddress(const Address& address) {
        if (address.family == Family::ipv6) {
            auto& to = as<sockaddr_in6>();
            to.sin6_family = AF_INET6;
            to.sin6_port = htons(address.port);
            to.sin6_scope_id = address.scope;
            std::memcpy(&to.sin6_addr, address.ip.data(), 16);
            size = sizeof to;
        } else {
            auto& to = as<sockaddr_in>();
            to.sin_family = AF_INET;
            to.sin_port = htons(address.port);
            std::memcpy(&to.sin_addr, address.ip.data(), 4);
            size = sizeof to;
        }
    }

    Address address() const {
        Address result;
        if (storage_.ss_family == AF_INET6) {
            const auto& from = reinterpret_cast<const sockaddr_in6&>(storage_);
            result = {Family::ipv6, ntohs(from.sin6_port), {}, from.sin6_scope_id};
            std::memcpy(result.ip.data(), &from.sin6_addr, 16);
        } else if (storage_.ss_family == AF_INET) {
            const auto& from = reinterpret_cast<const sockaddr_in&>(storage_);
            result = {Family::ipv4, ntohs(from.sin_port), {}, 0};
            std::memcpy(result.ip.data(), &from.sin_addr, 4);
        }
        return result;
    }

    sockaddr* get() { return reinterpret_cast<sockaddr*>(&storage_); }

    socklen_t size = sizeof(sockaddr_storage);

private:
    template <class Kind>
    Kind& as() {
        return reinterpret_cast<Kind&>(storage_);
    }
    sockaddr_storage storage_ = {};
};

std::atomic<int> started{0};

constexpr auto stopCheck = std::chrono::milliseconds(50);  // between looks at a stop request

}  // namespace

std::optional<Address> Address::parse(std::string_view text, std::uint16_t port) {
    addrinfo hints = {};
    hints.ai_flags = AI_NUMERICHOST;
    hints.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    if (text.empty() || ::getaddrinfo(std::string(text).c_str(), nullptr, &hints, &found) != 0)
        return std::nullopt;
    KernelAddress kernel;
    std::memcpy(kernel.get(), found->ai_addr, found->ai_addrlen);
    freeaddrinfo(found);
    Address address = kernel.address();
    address.port = port;
    return address;
}

std::string Address::text() const {
    KernelAddress kernel(*this);
    char text[NI_MAXHOST];
    return ::getnameinfo(kernel.get(), kernel.size, text, sizeof text, nullptr, 0, NI_NUMERICHOST) == 0 ? text
                                                                                                        : "";
}

Address Address::anyOf(Family family, std::uint16_t port) {
    return {family, port, {}, 0};
}

Address Address::loopback(Family family, std::uint16_t port) {
    return *parse(family == Family::ipv6 ? "::1" : "127.0.0.1", port);
}

bool isLoopback(std::string_view host) {
    const std::optional<Address> address = Address::parse(host);
    if (!address) return strcasecmp(std::string(host).c_str(), "localhost") == 0;
    return address->family == Family::ipv4 ? address->ip[0] == 127
                                           : address->ip == Address::loopback(Family::ipv6, 0).ip;
}

bool isOwnAddress(std::string_view host) {
    if (isLoopback(host)) return true;
    std::vector<Address> addresses;
    if (getaddrinfo(host, 0, Family::any, addresses) != 0) return false;
    // Only an own address can be listened on.
    return std::ranges::all_of(addresses, [](const Address& address) {
        const SOCKET probe = socket(address.family);
        const bool isOwn = probe != INVALID_SOCKET && bind(probe, address) == 0;
        if (probe != INVALID_SOCKET) (void)closesocket(probe);
        return isOwn;
    });
}

int WSAStartup(WORD) {
    ++started;
    return 0;
}

int WSACleanup() {
    int count = started;
    while (count > 0 && !started.compare_exchange_weak(count, count - 1)) {
    }
    return count > 0 ? 0 : fail(WSANOTINITIALISED);
}

int WSAGetLastError() {
    return static_cast<int>(GetLastError());
}

void WSASetLastError(int error) {
    SetLastError(static_cast<DWORD>(error));
}

SOCKET socket(Family family, bool inherit) {
    const int descriptor =
        ::socket(linuxFamily(family), SOCK_STREAM | (inherit ? 0 : SOCK_CLOEXEC), IPPROTO_TCP);
    return socketOf(result(descriptor));
}

int connect(SOCKET socket, const Address& address) {
    KernelAddress to(address);
    if (::connect(number(socket), to.get(), to.size) == 0) return 0;
    if (errno != EINTR) return result(-1);
    // The connection goes on being made: its outcome is the socket's pending error.
    int error = 0;
    if (waitReady(socket, Ready::toWrite, std::nullopt) < 0 || getsockopt(socket, Option::error, error) != 0)
        return -1;
    return error ? fail(error) : 0;
}

int bind(SOCKET socket, const Address& address) {
    const int on = 1;
    const auto allowReuse = [&] { ::setsockopt(number(socket), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on); };
    if (address.port) allowReuse();
    if (address.family == Family::ipv6)
        ::setsockopt(number(socket), IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on);
    KernelAddress to(address);
    const int outcome = result(::bind(number(socket), to.get(), to.size));
    // A port that the kernel chooses must be nobody's; who wants it later may have it.
    if (!address.port) allowReuse();
    return outcome;
}

int listen(SOCKET socket, int backlog) {
    return result(::listen(number(socket), backlog));
}

SOCKET accept(SOCKET socket, Address* peer) {
    KernelAddress from;
    const int descriptor = accept4(number(socket), from.get(), &from.size, SOCK_CLOEXEC);
    if (descriptor >= 0 && peer) *peer = from.address();
    return socketOf(result(descriptor));
}

int recv(SOCKET socket, std::span<BYTE> room, bool peek) {
    return result(::recv(number(socket), room.data(), std::min<std::size_t>(room.size(), INT_MAX),
                         peek ? MSG_PEEK : 0));
}

int send(SOCKET socket, std::span<const BYTE> bytes) {
    return result(
        ::send(number(socket), bytes.data(), std::min<std::size_t>(bytes.size(), INT_MAX), MSG_NOSIGNAL));
}

int closesocket(SOCKET socket) {
    const int closed = ::close(number(socket));
    return closed != 0 && errno == EINTR ? 0 : result(closed);
}

int getpeername(SOCKET socket, Address& address) {
    KernelAddress from;
    const int outcome = result(::getpeername(number(socket), from.get(), &from.size));
    if (outcome == 0) address = from.address();
    return outcome;
}

int getsockname(SOCKET socket, Address& address) {
    KernelAddress from;
    const int outcome = result(::getsockname(number(socket), from.get(), &from.size));
    if (outcome == 0) address = from.address();
    return outcome;
}

int shutdown(SOCKET socket, Closing what) {
    const int how = what == Closing::receiving ? SHUT_RD : what == Closing::sending ? SHUT_WR : SHUT_RDWR;
    return result(::shutdown(number(socket), how));
}

int setNonBlocking(SOCKET socket, bool on) {
    int value = on;
    return result(ioctl(number(socket), FIONBIO, &value));
}

namespace {

short eventOf(Ready what) {
    return what == Ready::toRead ? POLLIN : POLLOUT;
}

int waitFor(std::span<pollfd> sockets, std::optional<std::chrono::microseconds> limit,
            const std::stop_token& stop) {
    using namespace std::chrono;
    const auto until = steady_clock::now() + limit.value_or(0us);
    for (;;) {
        if (stop.stop_requested()) return fail(WSAEINTR);
        nanoseconds time =
            limit ? std::max<nanoseconds>(until - steady_clock::now(), 0ns) : nanoseconds::max();
        const bool last = !stop.stop_possible() || time <= stopCheck;
        if (!last) time = stopCheck;
        const timespec wait = {time.count() / 1'000'000'000, time.count() % 1'000'000'000};
        const int ready = ppoll(sockets.data(), sockets.size(), limit || !last ? &wait : nullptr, nullptr);
        if (ready > 0) return 1;
        if (ready < 0 && errno != EINTR) return result(ready);
        if (ready == 0 && last && limit) return 0;
    }
}

// All 0 where the system doesn't tell.
tcp_info lineOf(SOCKET socket) {
    tcp_info line = {};
    socklen_t size = sizeof line;
    (void)::getsockopt(number(socket), IPPROTO_TCP, TCP_INFO, &line, &size);
    return line;
}

}  // namespace

// While a thread sends, Linux does not note that the other end has closed. Who asks for the state of the line
// waits until it has.
bool partnerHasLeft(SOCKET socket) {
    (void)lineOf(socket);
    pollfd end = {number(socket), POLLRDHUP, 0};
    return poll(&end, 1, 0) == 1;
}

std::chrono::milliseconds unconfirmedFor(SOCKET socket) {
    const tcp_info line = lineOf(socket);
    const bool repeats = line.tcpi_retransmits > 0 || line.tcpi_probes > 0;
    return std::chrono::milliseconds(repeats ? line.tcpi_last_ack_recv : 0);
}

std::uint64_t confirmedBytes(SOCKET socket) {
    return lineOf(socket).tcpi_bytes_acked;
}

int waitReady(SOCKET socket, Ready what, std::optional<std::chrono::microseconds> limit,
              const std::stop_token& stop) {
    pollfd wait = {number(socket), eventOf(what), 0};
    if (wait.fd < 0) return fail(WSAENOTSOCK);
    const int ready = waitFor({&wait, 1}, limit, stop);
    return ready == 1 && wait.revents & POLLNVAL ? fail(WSAENOTSOCK) : ready;
}

int waitReady(std::span<const SOCKET> sockets, Ready what, std::optional<std::chrono::microseconds> limit,
              const std::stop_token& stop, std::size_t* which) {
    std::vector<pollfd> waits;
    for (const SOCKET socket : sockets) waits.push_back({number(socket), eventOf(what), 0});
    const int ready = waitFor(waits, limit, stop);
    const auto first =
        std::find_if(waits.begin(), waits.end(), [](const pollfd& wait) { return wait.revents != 0; });
    if (ready == 1 && which) *which = static_cast<std::size_t>(first - waits.begin());
    return ready;
}

namespace {

using Place = std::pair<int, int>;  // level and name
constexpr std::pair<Option, Place> places[] = {
    {Option::sendBuffer, {SOL_SOCKET, SO_SNDBUF}},    {Option::receiveBuffer, {SOL_SOCKET, SO_RCVBUF}},
    {Option::sendTimeout, {SOL_SOCKET, SO_SNDTIMEO}}, {Option::receiveTimeout, {SOL_SOCKET, SO_RCVTIMEO}},
    {Option::noDelay, {IPPROTO_TCP, TCP_NODELAY}},    {Option::keepAlive, {SOL_SOCKET, SO_KEEPALIVE}},
    {Option::debug, {SOL_SOCKET, SO_DEBUG}},          {Option::linger, {SOL_SOCKET, SO_LINGER}},
    {Option::error, {SOL_SOCKET, SO_ERROR}}};

Place placeOf(Option option) {
    return zar::valueIn(places, option, {-1, -1});
}

int setValue(SOCKET socket, Option option, const auto& value) {
    const auto [level, name] = placeOf(option);
    return result(::setsockopt(number(socket), level, name, &value, sizeof value));
}

int getValue(SOCKET socket, Option option, auto& value) {
    const auto [level, name] = placeOf(option);
    socklen_t size = sizeof value;
    return result(::getsockopt(number(socket), level, name, &value, &size));
}

}  // namespace

int setsockopt(SOCKET socket, Option option, int value) {
    switch (option) {
        case Option::sendTimeout:
        case Option::receiveTimeout:
            return setValue(socket, option, timeval{value / 1000, value % 1000 * 1000});
        case Option::linger:
            return setValue(socket, option, ::linger{value >= 0, std::max(value, 0)});
        case Option::error:
            return fail(WSAENOPROTOOPT);
        case Option::keepAlive:
            // The system would ask after two hours. Whoever waits for a machine that was started
            // anew, or over a router that has forgotten the connection, knows after two minutes.
            for (const auto& [name, wanted] :
                 {std::pair(TCP_KEEPIDLE, 60), std::pair(TCP_KEEPINTVL, 15), std::pair(TCP_KEEPCNT, 4)})
                ::setsockopt(number(socket), IPPROTO_TCP, name, &wanted, sizeof wanted);
            return setValue(socket, option, value);
        default:
            return setValue(socket, option, value);
    }
}

int getsockopt(SOCKET socket, Option option, int& value) {
    int outcome;
    switch (option) {
        case Option::sendTimeout:
        case Option::receiveTimeout: {
            timeval time = {};
            outcome = getValue(socket, option, time);
            value = static_cast<int>(time.tv_sec * 1000 + time.tv_usec / 1000);
            return outcome;
        }
        case Option::linger: {
            ::linger time = {};
            outcome = getValue(socket, option, time);
            value = time.l_onoff ? time.l_linger : -1;
            return outcome;
        }
        default:
            outcome = getValue(socket, option, value);
    }
    // The kernel doubles what it is asked for, to have room for its own records.
    if (option == Option::sendBuffer || option == Option::receiveBuffer) value /= 2;
    if (option == Option::error && value) value = errorFromErrno(value);
    return outcome;
}

int getaddrinfo(std::string_view host, std::uint16_t port, Family family, std::vector<Address>& addresses) {
    addresses.clear();
    addrinfo hints = {};
    hints.ai_family = linuxFamily(family);
    hints.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    const int error = lookupError(::getaddrinfo(std::string(host).c_str(), nullptr, &hints, &found));
    if (error) return WSASetLastError(error), error;
    for (const addrinfo* entry = found; entry; entry = entry->ai_next) {
        KernelAddress kernel;
        std::memcpy(kernel.get(), entry->ai_addr, entry->ai_addrlen);
        addresses.push_back(kernel.address());
        addresses.back().port = port;
    }
    freeaddrinfo(found);
    return 0;
}

int getnameinfo(const Address& address, std::string& host) {
    KernelAddress kernel(address);
    char name[NI_MAXHOST] = "";
    const int error =
        lookupError(::getnameinfo(kernel.get(), kernel.size, name, sizeof name, nullptr, 0, NI_NAMEREQD));
    host = error ? "" : name;
    if (error) WSASetLastError(error);
    return error;
}

int setLargestSegment(SOCKET socket, int bytes) {
    return ::setsockopt(number(socket), IPPROTO_TCP, TCP_MAXSEG, &bytes, sizeof bytes);
}

}  // namespace winsock
