// TCP sockets with Winsock's names and error numbers. They stand in a namespace of
// their own, since the C library has functions of the same names. Sockets are not
// inherited by programs, a broken connection raises no signal, and a listener that is
// started again gets its port back.
//
// Calls answer 0 or a count, or -1 with the reason in WSAGetLastError().
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "platform/types.h"

// clang-format off
inline constexpr int WSAEINTR = 10004;
inline constexpr int WSAEACCES = 10013;
inline constexpr int WSAEFAULT = 10014;
inline constexpr int WSAEINVAL = 10022;
inline constexpr int WSAEMFILE = 10024;
inline constexpr int WSAEWOULDBLOCK = 10035;
inline constexpr int WSAEALREADY = 10037;
inline constexpr int WSAENOTSOCK = 10038;
inline constexpr int WSAEMSGSIZE = 10040;
inline constexpr int WSAENOPROTOOPT = 10042;
inline constexpr int WSAEPROTONOSUPPORT = 10043;
inline constexpr int WSAEOPNOTSUPP = 10045;
inline constexpr int WSAEAFNOSUPPORT = 10047;
inline constexpr int WSAEADDRINUSE = 10048;
inline constexpr int WSAEADDRNOTAVAIL = 10049;
inline constexpr int WSAENETDOWN = 10050;
inline constexpr int WSAENETUNREACH = 10051;
inline constexpr int WSAENETRESET = 10052;
inline constexpr int WSAECONNABORTED = 10053;
inline constexpr int WSAECONNRESET = 10054;
inline constexpr int WSAENOBUFS = 10055;
inline constexpr int WSAEISCONN = 10056;
inline constexpr int WSAENOTCONN = 10057;
inline constexpr int WSAESHUTDOWN = 10058;
inline constexpr int WSAETIMEDOUT = 10060;
inline constexpr int WSAECONNREFUSED = 10061;
inline constexpr int WSAEHOSTDOWN = 10064;
inline constexpr int WSAEHOSTUNREACH = 10065;
inline constexpr int WSANOTINITIALISED = 10093;
inline constexpr int WSAHOST_NOT_FOUND = 11001;
inline constexpr int WSATRY_AGAIN = 11002;
inline constexpr int WSANO_RECOVERY = 11003;
inline constexpr int WSANO_DATA = 11004;
// clang-format on

namespace winsock {

using SOCKET = std::uintptr_t;
inline constexpr SOCKET INVALID_SOCKET = ~SOCKET{0};

// Address families by the numbers that records and peers of the engine hold.
enum class Family : WORD { any = 0, ipv4 = 2, ipv6 = 23 };

struct Address {
    Family family = Family::any;
    std::uint16_t port = 0;
    std::array<BYTE, 16> ip{};  // the first four bytes for IPv4
    std::uint32_t scope = 0;

    // "10.0.0.1", "fe80::1%2"; nothing when the text is no numeric address.
    static std::optional<Address> parse(std::string_view text, std::uint16_t port = 0);
    std::string text() const;                                 // without the port
    static Address anyOf(Family family, std::uint16_t port);  // to listen on every interface
    static Address loopback(Family family, std::uint16_t port);

    friend bool operator==(const Address&, const Address&) = default;
};

// "localhost", "127.0.0.1", "::1": what is sent there stays on this machine.
bool isLoopback(std::string_view host);
// A name or address by which this machine is known.
bool isOwnAddress(std::string_view host);

int WSAStartup(WORD version);  // 0 or an error number; calls nest
int WSACleanup();
int WSAGetLastError();
void WSASetLastError(int error);

SOCKET socket(Family family, bool inherit = false);  // a TCP socket
int connect(SOCKET socket, const Address& address);
int bind(SOCKET socket, const Address& address);  // an IPv6 socket leaves IPv4 alone
int listen(SOCKET socket, int backlog);
SOCKET accept(SOCKET socket, Address* peer = nullptr);
int recv(SOCKET socket, std::span<BYTE> room, bool peek = false);  // 0: the peer has finished
int send(SOCKET socket, std::span<const BYTE> bytes);
int closesocket(SOCKET socket);
int getpeername(SOCKET socket, Address& address);
int getsockname(SOCKET socket, Address& address);

enum class Closing { receiving = 0, sending = 1, both = 2 };
int shutdown(SOCKET socket, Closing what);

int setNonBlocking(SOCKET socket, bool on);
// The other end is closed, whatever it has sent before.
bool partnerHasLeft(SOCKET socket);
// For how long the other machine has confirmed nothing of what was sent to it, again and again: 0 when nothing
// waits for that.
std::chrono::milliseconds unconfirmedFor(SOCKET socket);

// Waits until the socket can be read or written; a closed or failed one counts as ready,
// and the next call tells why. 1 ready, 0 the time is over, -1 an error: WSAEINTR when
// the caller was asked to stop. No limit waits for ever.
enum class Ready { toRead, toWrite };
int waitReady(SOCKET socket, Ready what, std::optional<std::chrono::microseconds> limit,
              const std::stop_token& stop = {});
// Answers the index of the first of several that is ready.
int waitReady(std::span<const SOCKET> sockets, Ready what, std::optional<std::chrono::microseconds> limit,
              const std::stop_token& stop = {}, std::size_t* which = nullptr);

enum class Option {
    sendBuffer,  // bytes, as they were asked for
    receiveBuffer,
    sendTimeout,  // milliseconds, 0 for none
    receiveTimeout,
    noDelay,
    keepAlive,
    debug,
    linger,  // seconds to hold on to unsent data at close; -1 off
    error,   // read only: the pending error's number
};
int setsockopt(SOCKET socket, Option option, int value);
int getsockopt(SOCKET socket, Option option, int& value);

// 0 or an error number (WSAHOST_NOT_FOUND, WSATRY_AGAIN). The order is the resolver's.
int getaddrinfo(std::string_view host, std::uint16_t port, Family family, std::vector<Address>& addresses);
int getnameinfo(const Address& address, std::string& host);  // fails when the address has no name

// What the other machine has confirmed since the connection was made.
std::uint64_t confirmedBytes(SOCKET socket);
// How much a packet takes at most, both ways; before it is connected. 0, or -1 with the last error.
int setLargestSegment(SOCKET socket, int bytes);

}  // namespace winsock
