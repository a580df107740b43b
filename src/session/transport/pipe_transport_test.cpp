/*
 * Runs both ends of a pipe within one process, on a TestMachine made anew in each test. The tests
 * cover transfers in both directions, background writes, waits that must end by limit or abort,
 * and a listener with several clients. Where one end would block until the other acts, that other
 * end runs in a std::async thread.
 */
#include "session/transport/pipe_transport.h"

#include <gtest/gtest.h>

#include <future>
#include <numeric>
#include <vector>

#include "platform/test_machine.h"
#include "session/codes.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr std::u16string_view name = u"\\\\.\\pipe\\transport";

TEST(PipeTransport, bringsBytesBothWays) {
    const TestMachine machine;
    PipeTransport server, client;
    ASSERT_EQ(server.create(name), Rc());
    // Larger than the 32768 bytes asked for as pipe buffer, and sent as 24 pieces of 8192 and one
    // of 3392.
    std::vector<std::uint8_t> sent(200'000), got(sent.size());
    std::iota(sent.begin(), sent.end(), std::uint8_t{1});
    auto answer = std::async(std::launch::async, [&] {
        std::vector<std::uint8_t> all(sent.size());
        if (const Rc rc = server.accept(1h); rc.failed()) return rc;
        if (const Rc rc = server.read(all); rc.failed()) return rc;
        return server.write(all);
    });
    ASSERT_EQ(client.open(name), Rc());
    EXPECT_TRUE(client.isPartnerTrusted());
    EXPECT_EQ(client.write(sent), Rc());
    EXPECT_EQ(client.peek({got.data(), 4}, 1h), Rc());
    EXPECT_EQ(client.read(got), Rc()) << "with what was only looked at";
    EXPECT_EQ(answer.get(), Rc());
    EXPECT_EQ(got, sent);

    // Everything has been read by now, so the pipe is connected but empty.
    EXPECT_EQ(client.peek({got.data(), 4}, 1ms), rc::pipeTimedOut);
    EXPECT_TRUE(client.isConnected());
    server.disconnect();
    EXPECT_FALSE(client.isConnected());
    EXPECT_EQ(client.read({got.data(), 1}), rc::pipeFailed);
    // Reading notices the lost partner in peek and writing in WriteFile, hence the two different
    // codes.
    EXPECT_EQ(client.write(sent), rc::pipeBroken);
}

TEST(PipeTransport, writesWithoutWaiting) {
    const TestMachine machine;
    PipeTransport server, client;
    ASSERT_EQ(server.create(name), Rc());
    ASSERT_EQ(client.open(name), Rc());
    ASSERT_TRUE(server.accept(1h).ok() || server.isConnected());
    std::vector<std::uint8_t> sent(4'000'000), got(sent.size());  // more than a pipe holds
    std::iota(sent.begin(), sent.end(), std::uint8_t{1});
    // Nobody reads yet, so the write can't finish within its first millisecond.
    EXPECT_EQ(client.writeAsync(sent), rc::writePending);
    EXPECT_EQ(server.read(got), Rc());
    EXPECT_EQ(client.flush(), Rc());
    EXPECT_EQ(got, sent);

    server.disconnect();
    Rc rc = client.writeAsync(sent);
    // The failure may show within that millisecond or only later; either way it must arrive
    // exactly once.
    if (rc == rc::writePending) rc = client.flush();
    EXPECT_EQ(rc, rc::pipeBroken);
}

TEST(PipeTransport, waitsNoLongerThanItShould) {
    const TestMachine machine;
    PipeTransport server, client;
    EXPECT_EQ(client.open(name, true), rc::pipeFailed);
    ASSERT_EQ(server.create(name), Rc());
    EXPECT_TRUE(server.accept(1ms).failed());
    ASSERT_EQ(client.open(name), Rc());
    (void)client.close();  // came and went
    // A client that has already left isn't served; accept goes on waiting for another until its
    // limit.
    EXPECT_TRUE(server.accept(1ms).failed());
    server.abort();
    // The abort came before the call and still ends the hour's wait.
    EXPECT_TRUE(server.accept(1h).failed());
}

TEST(PipeListener, servesSeveralClientsAtOnceUntilItStops) {
    const TestMachine machine;
    std::unique_ptr<Listener> listener, other;
    ASSERT_EQ(listenPipe(name, listener), Rc());
    EXPECT_EQ(listenPipe(name, other), rc::alreadyExists);
    std::vector<std::unique_ptr<Transport>> served;
    auto serving = std::async(std::launch::async, [&] {
        std::unique_ptr<Transport> one;
        while (listener->accept(one, {}).ok()) served.push_back(std::move(one));
    });
    PipeTransport clients[3];
    for (PipeTransport& client : clients) EXPECT_EQ(client.open(name), Rc());
    while (serving.wait_for(1ms) != std::future_status::ready) {
        PipeTransport last;
        // Only one free end exists at a time, so this client gets in only after the third one's
        // end was handed over. Stopping then can't cut off any of the three. Later rounds may fail
        // to open, and just wait for the serving thread to end.
        if (last.open(name).ok()) listener->stop();
    }
    EXPECT_GE(served.size(), 3u);
}

}  // namespace
}  // namespace zar
