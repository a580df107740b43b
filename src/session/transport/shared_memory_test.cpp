/*
 * Checks the shared memory transport from three sides: a ring whose counts were overwritten, the
 * choice between shared memory and TCP/IP, and a server that dies while a client waits for it. The
 * first works on the ring directly, the second runs two servers and asks which way was taken, and
 * the third forks a real server process so that it can be killed.
 */
#include "session/transport/shared_memory.h"

#include <gtest/gtest.h>

#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <cstring>
#include <thread>
#include <vector>

#include "base/text/format.h"
#include "base/trace/trace.h"
#include "platform/network/sockets.h"
#include "platform/processes/sync.h"
#include "platform/text/text.h"
#include "session/test_server.h"
#include "wire/sign_on_verbs.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

// Another process may have written anything there.
TEST(SharedRing, believesNoCountOfTheOtherEnd) {
    TestProcess process;
    const std::u16string name = u"TEST_" + toUtf16(process.machine.folder());
    SharedRing writer, reader;
    ASSERT_EQ(writer.create(name), Rc());
    // The name exists already, and a second writer must not get into the same ring.
    EXPECT_NE(SharedRing().create(name), Rc());
    ASSERT_EQ(reader.open(name), Rc());
    const SharedHandle segment(openSection((u"Global\\SHMEM" + name).c_str()));
    const std::span<BYTE> memory = sectionMemory(segment.get());
    // 52 bytes of fields, three slots of 1'048'582 and 4 bytes at the end.
    ASSERT_EQ(memory.size(), 3'145'802u);
    // Writes past the ring's own methods, straight into the segment, as a foreign process could.
    const auto put = [&](std::size_t offset, std::uint32_t value) {
        std::memcpy(&memory[offset], &value, sizeof value);
    };
    writer.forgetNames();
    // writer and reader keep their mapping and go on below, though the name is gone.
    EXPECT_NE(SharedRing().open(name), Rc());

    std::vector<std::uint8_t> room(2 * SharedRing::slotRoom);
    const std::vector<std::uint8_t> bytes = {1, 2, 3, 4, 5};
    writer.put(bytes);
    writer.publish();
    ASSERT_TRUE(reader.hasBytes());
    EXPECT_EQ(reader.take(std::span(room).first(4)), 4u);  // in two steps
    // One byte of five is left, so the slot still counts as full.
    EXPECT_TRUE(reader.hasBytes());
    EXPECT_EQ(reader.take(room), 1u);
    EXPECT_FALSE(reader.hasBytes());
    EXPECT_EQ(room[0], 5);

    // Nothing at all, one byte more than a slot holds, and the largest number there is.
    for (const std::uint32_t count : {0u, 1'048'577u, 0xFFFF'FFFFu}) {
        put(16, 1);
        put(4, 0xFFFF'FFF0);  // no slot has this number
        // All three slots get the count, so it doesn't matter to which one the number in head
        // leads. The step is 4 bytes of count, 1'048'576 of room and 2 more.
        for (const std::size_t slot : {0, 1, 2}) put(52 + slot * 1'048'582, count);
        EXPECT_EQ(reader.take(room), 0u) << count;
    }
}

// Who asks for a server on the network gets there sooner when it is the same machine's.
TEST(SharedMemory, isTakenForAServerOfThisMachine) {
    TestProcess process;
    const auto answer = [](CommObject& client) {
        ReceivedVerb verb;
        while (client.receiveVerb(verb).ok() && client.sendVerb(verb.take()).ok()) {
        }
    };
    // Both servers send back what they get, so the ping works either way and only method() tells
    // which one was reached.
    TestServer network(Way::tcp, answer), memory(Way::sharedMemory, answer);
    struct {
        const char* address;
        std::uint32_t port;
        CommMethod method;
    } const cases[] = {
        {"127.0.0.1", memory.acceptor.port(), CommMethod::sharedMem},
        {"localhost", memory.acceptor.port(), CommMethod::sharedMem},
        {"127.0.0.1", 0, CommMethod::tcpip},       // somebody has chosen TCP/IP
        {"127.0.0.1", 70'000, CommMethod::tcpip},  // nobody there
    };
    for (const auto& c : cases) {
        CommInfo info = network.info();
        info.tcp.serverAddress = c.address;
        info.shmPort = c.port;
        CommObject client;
        ASSERT_EQ(client.open(info), Rc()) << c.address;
        EXPECT_EQ(client.method(), c.method) << c.address << ' ' << c.port;
        Received<verb::Ping> received;
        EXPECT_EQ(ask(client, verb::Ping(), received), Rc());
    }
    EXPECT_FALSE(winsock::isOwnAddress("192.0.2.1"));  // nobody's
}

// Its names live on in the client that waits for its answer.
TEST(SharedMemory, nobodyWaitsForAKilledServer) {
    TestProcess process;
    // With an hour to wait, the client can come back in time only by noticing that the server is
    // gone.
    setTestFlag(TEST_SHMTIMEOUT, true, 60);  // minutes
    std::array<int, 2> ready;
    ASSERT_EQ(pipe(ready.data()), 0);
    const pid_t server = fork();
    if (server == 0) {
        // The child listens but does not call accept, so the greeting stays unanswered. It ends by
        // the signal and not through stop, and isClosed stays 0.
        std::unique_ptr<Listener> listener;
        if (listenSharedMemory(0, listener).failed()) _exit(1);
        const std::uint16_t port = listener->port();
        if (write(ready[1], &port, sizeof port) != sizeof port) _exit(1);
        pause();
        _exit(0);
    }
    std::uint16_t port = 0;
    ASSERT_EQ(read(ready[0], &port, sizeof port), static_cast<ssize_t>(sizeof port));
    SharedMemoryTransport client;
    std::jthread waiting([&] { EXPECT_NE(client.connect(port), Rc()); });
    {
        const SharedHandle meeting(openSection(formatText(u"Global\\SHMBUF_MASTER_MEM_%u", port).c_str()));
        // The state is 0 until the client has written its greeting; from then on it holds the area
        // open and waits. The block closes this mapping again before the kill.
        auto& state = reinterpret_cast<std::uint32_t&>(sectionMemory(meeting.get()).front());
        while (std::atomic_ref(state) == 0) std::this_thread::yield();
    }
    kill(server, SIGKILL);
    // The server has to be gone before the port is asked for again, as a living one would be
    // refused at once.
    waitpid(server, nullptr, 0);
    std::unique_ptr<Listener> next;  // it has the port as soon as the client has noticed
    // The client looks for the server about once a second, and create keeps trying for five, so
    // the port comes free in time.
    EXPECT_EQ(listenSharedMemory(port, next), Rc());
    waiting.join();
    setTestFlag(TEST_SHMTIMEOUT, false);
    for (const int end : ready) close(end);
}

}  // namespace
}  // namespace zar
