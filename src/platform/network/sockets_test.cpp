/*
 * Runs the socket functions over real loopback connections and checks their results, error
 * numbers, waits, options and inheritance, then numeric addresses and look-ups. In the connection
 * tests listenOn binds and listens, a client connects to the address it answers, and accept gives
 * the server's end. Socket closes its descriptor when its scope ends, so the order of declarations
 * decides the order of closing, which matters where a thread still uses a socket.
 */
#include "platform/network/sockets.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <thread>
#include <vector>

#include "platform/network/test_port.h"
#include "platform/processes/process.h"

namespace winsock {
namespace {

using namespace std::chrono_literals;

// The span points into the text and copies nothing, so the text must outlive it.
std::span<const BYTE> bytes(std::string_view text) {
    return {reinterpret_cast<const BYTE*>(text.data()), text.size()};
}

class Socket {
public:
    explicit Socket(SOCKET socket) : socket_(socket) {}
    ~Socket() {
        if (socket_ != INVALID_SOCKET) closesocket(socket_);
    }
    Socket(const Socket&) = delete;
    Socket& operator=(const Socket&) = delete;
    operator SOCKET() const { return socket_; }
    // Leaves INVALID_SOCKET behind, so that the destructor does not close the number again when it
    // may already belong to another descriptor.
    void close() { closesocket(std::exchange(socket_, INVALID_SOCKET)); }

private:
    SOCKET socket_;
};

// With port 0 the kernel picks a free port, and getsockname writes it over the 0, so that callers
// get an address they can connect to.
Address listenOn(SOCKET listener, Family family, std::uint16_t port = 0) {
    Address address = Address::loopback(family, port);
    EXPECT_EQ(bind(listener, address), 0) << WSAGetLastError();
    EXPECT_EQ(listen(listener, 5), 0);
    EXPECT_EQ(getsockname(listener, address), 0);
    return address;
}

// Takes all numbers below 2000, which is more than select() could tell apart.
class ManyDescriptors {
public:
    // The soft limit becomes 4000, or the hard limit if that is lower, to leave room for 2000
    // duplicates and the test's sockets. dup answers the lowest free number, so the gaps fill from
    // below and later sockets get 2000 or more. If dup fails sooner, the test goes on with fewer.
    ManyDescriptors() {
        rlimit limit;
        getrlimit(RLIMIT_NOFILE, &limit);
        limit.rlim_cur = std::min<rlim_t>(limit.rlim_max, 4000);
        setrlimit(RLIMIT_NOFILE, &limit);
        while (all_.size() < 2000) {
            const int next = dup(0);
            if (next < 0) break;
            all_.push_back(next);
        }
    }
    ~ManyDescriptors() {
        for (const int each : all_) ::close(each);
    }
    ManyDescriptors(const ManyDescriptors&) = delete;
    ManyDescriptors& operator=(const ManyDescriptors&) = delete;

private:
    std::vector<int> all_;
};

TEST(Sockets, carryBytesOverBothFamilies) {
    const ManyDescriptors open;
    for (const Family family : {Family::ipv4, Family::ipv6}) {
        const Socket listener(socket(family));
        if (family == Family::ipv6 && bind(listener, Address::loopback(family, 0)) != 0)
            continue;  // no IPv6 here
        const Socket other(socket(family));
        const Address address = listenOn(other, family);
        EXPECT_EQ(address.family, family);
        const Socket client(socket(family));
        ASSERT_EQ(connect(client, address), 0) << WSAGetLastError();
        Address peer;
        const Socket server(accept(other, &peer));
        Address mine;
        ASSERT_EQ(getsockname(client, mine), 0);
        EXPECT_EQ(peer, mine);
        EXPECT_EQ(send(client, bytes("hello")), 5);
        ASSERT_EQ(waitReady(server, Ready::toRead, 1h), 1);
        BYTE buffer[10];
        // Peeking leaves the five bytes in place, so the next recv gets the same five.
        EXPECT_EQ(recv(server, buffer, true), 5);
        EXPECT_EQ(recv(server, buffer), 5);
        EXPECT_EQ(shutdown(client, Closing::sending), 0);
        EXPECT_EQ(recv(server, buffer), 0);
    }
}

TEST(Sockets, failuresHaveWinsockNumbers) {
    const KeptPort port;
    Address closed;
    {
        const Socket listener(socket(Family::ipv4));
        closed = listenOn(listener, Family::ipv4, port.number());
        const Socket second(socket(Family::ipv4));
        // KeptPort holds this port too, but it never listens and so did not hinder listenOn; this
        // bind fails because the first listener is listening.
        EXPECT_EQ(bind(second, closed), -1);
        EXPECT_EQ(WSAGetLastError(), WSAEADDRINUSE);
    }
    const Socket client(socket(Family::ipv4));
    EXPECT_EQ(connect(client, closed), -1);
    EXPECT_EQ(WSAGetLastError(), WSAECONNREFUSED);
    EXPECT_EQ(send(client, bytes("x")), -1);  // and no signal
    EXPECT_EQ(setNonBlocking(client, true), 0);
    const Socket listener(socket(Family::ipv4));
    ASSERT_EQ(connect(client, listenOn(listener, Family::ipv4)), -1);
    EXPECT_EQ(WSAGetLastError(), WSAEWOULDBLOCK);
    // The socket becomes writable when the attempt to connect has ended, well or badly; only the
    // pending error, 0 here, tells that it succeeded.
    ASSERT_EQ(waitReady(client, Ready::toWrite, 1h), 1);
    int error = -1;
    EXPECT_EQ(getsockopt(client, Option::error, error), 0);
    EXPECT_EQ(error, 0);
    BYTE byte;
    EXPECT_EQ(recv(client, {&byte, 1}), -1);
    EXPECT_EQ(WSAGetLastError(), WSAEWOULDBLOCK);
    EXPECT_EQ(recv(INVALID_SOCKET, {&byte, 1}), -1);
    EXPECT_EQ(WSAGetLastError(), WSAENOTSOCK);
}

TEST(Sockets, aListenerGetsItsPortBack) {
    const KeptPort port;
    // The second and third rounds must bind a port on which the kernel still remembers the
    // connection that the round before closed from the server's side.
    for (int round = 0; round < 3; ++round) {
        const Socket listener(socket(Family::ipv4));
        const Address address = listenOn(listener, Family::ipv4, port.number());
        const Socket client(socket(Family::ipv4));
        ASSERT_EQ(connect(client, address), 0);
        Socket server(accept(listener));
        server.close();  // this side then remembers the connection for a while
        BYTE byte;
        EXPECT_EQ(recv(client, {&byte, 1}), 0);
    }
}

// Each round closes the client in mid-stream and asks at once whether the server's end knows. The
// reads before that go from 20 in round 0 to 39 in round 19 and then start over, so the close
// falls at different points.
TEST(Sockets, knowWhoHasLeftWhileTheyAreSentTo) {
    const Socket listener(socket(Family::ipv4));
    const Address address = listenOn(listener, Family::ipv4);
    int unnoticed = 0;
    for (int round = 0; round < 300; ++round) {
        Socket client(socket(Family::ipv4));
        ASSERT_EQ(connect(client, address), 0);
        const Socket server(accept(listener));
        EXPECT_FALSE(partnerHasLeft(server));
        // Declared after server, so it is joined before that socket is closed; the client's close
        // makes send fail and ends the loop. One block would not be enough: 20 reads can take up
        // to 20 * 65536 = 1310720 bytes.
        const std::jthread sender([&] {
            const std::string much(300'000, 'x');
            while (send(server, bytes(much)) > 0) continue;
        });
        std::vector<BYTE> room(65536);
        for (int i = 0; i < 20 + round % 20; ++i) EXPECT_GT(recv(client, room), 0);
        client.close();
        unnoticed += !partnerHasLeft(server);
    }
    EXPECT_EQ(unnoticed, 0);
}

TEST(Sockets, waitsEndInTimeOrWhenAsked) {
    const Socket listener(socket(Family::ipv4));
    listenOn(listener, Family::ipv4);
    EXPECT_EQ(waitReady(listener, Ready::toRead, 0us), 0);
    const SOCKET all[] = {listener, listener};
    EXPECT_EQ(waitReady(all, Ready::toRead, 2ms), 0);
    std::jthread waiter([&](const std::stop_token& stop) {
        EXPECT_EQ(waitReady(listener, Ready::toRead, std::nullopt, stop), -1);
        EXPECT_EQ(WSAGetLastError(), WSAEINTR);
    });
    // This may come before the thread has begun to wait. The token stays set, so the wait must end
    // in either order; the thread is joined before listener closes.
    waiter.request_stop();
}

TEST(Sockets, optionsReadBackAsTheyWereSet) {
    const Socket client(socket(Family::ipv4));
    struct {
        Option option;
        int value;
    } const cases[] = {{Option::sendBuffer, 32768}, {Option::receiveBuffer, 32768},
                       {Option::sendTimeout, 1500}, {Option::noDelay, 1},
                       {Option::keepAlive, 1},      {Option::linger, 3},
                       {Option::linger, -1}};
    // All cases share one socket, so linger goes from 3 to off. Linux itself reports double the
    // buffer size it was given, 65536 for 32768, yet 32768 must come back.
    for (const auto& c : cases) {
        int value = 0;
        EXPECT_EQ(setsockopt(client, c.option, c.value), 0);
        EXPECT_EQ(getsockopt(client, c.option, value), 0);
        EXPECT_EQ(value, c.value);
    }
}

TEST(Sockets, programsDoNotInheritThem) {
    const auto inherited = [] {  // whoever started the tests may have left some, too
        // /proc/self is ls itself, so this counts the sockets that reached a started program.
        zar::Program program = zar::commandLine(u"ls -l /proc/self/fd | grep -c socket:");
        program.output = zar::Program::Output::capture;
        return std::stoi(zar::run(program)->output);
    };
    const int before = inherited();
    const Socket kept(socket(Family::ipv4));
    EXPECT_EQ(inherited(), before);
    const Socket given(socket(Family::ipv4, true));
    EXPECT_EQ(inherited(), before + 1);
}

TEST(Addresses, haveTextAndAreFound) {
    for (const std::string_view text : {"127.0.0.1", "::1", "fe80::1:2"})
        EXPECT_EQ(Address::parse(text)->text(), text);
    EXPECT_EQ(Address::parse("localhost"), std::nullopt);
    std::vector<Address> found;
    ASSERT_EQ(getaddrinfo("127.0.0.1", 1500, Family::any, found), 0);
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0], Address::loopback(Family::ipv4, 1500));
    // Names under .invalid are reserved and never exist.
    EXPECT_NE(getaddrinfo("no.such.host.invalid", 1500, Family::any, found), 0);
    std::string name;
    EXPECT_NE(getnameinfo(*Address::parse("192.0.2.1"), name), 0);
    EXPECT_EQ(name, "");
}

}  // namespace
}  // namespace winsock
