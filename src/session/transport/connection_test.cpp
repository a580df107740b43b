/*
 * Checks that conversations between two ends hold over each transport the test parameter names,
 * and that damaged input is refused. In the parameterised tests a TestServer runs a handler on its
 * own side while the test drives a CommObject as the client, so data the two share is atomic or
 * read only once the session is over. The Damaged and Crc tests skip the listener and build
 * CommObjects straight on the two ends of an in-process pair. The Listeners tests drive
 * AcceptorObj itself: naming, refusal, and carrying on after a failed session.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <latch>
#include <thread>
#include <vector>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/text/hex_text.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "platform/network/test_port.h"
#include "platform/test_speed.h"
#include "platform/time.h"
#include "session/codes.h"
#include "session/test_server.h"
#include "session/transport/pipe_transport.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "wire/data_verbs.h"
#include "wire/server_verbs.h"
#include "wire/sign_on_verbs.h"
#include "wire/transaction_verbs.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr std::uint32_t dataVerb = 0x21000;

// Sends every verb back until the client signs off.
void echo(CommObject& client) {
    // Without this flag a long verb is refused: longVerbsNeedBothEndsToAgree shows 32769 bytes of
    // type 0x100 turned down where 32768 pass.
    client.largeVerbs = true;
    ReceivedVerb verb;
    // take() passes the received buffer on to sendVerb, so an echo needs no second buffer. A
    // SignOff ends the loop and is not sent back.
    while (client.receiveVerb(verb).ok() && !verb.is<verb::SignOff>())
        if (client.sendVerb(verb.take()).failed()) return;
}

// Fills the verb with a pattern and then writes the header over its start, so size must at least
// cover the header. The i / 251 term keeps the pattern from repeating every 256 bytes: byte 0 is
// 0, byte 256 is 1793 mod 256 = 1, so a piece put in the wrong place shows up in a comparison. An
// empty lease is returned as it is, and callers see the failure when they send it.
BufferLease makeVerb(VerbParty& party, std::uint32_t code, std::size_t size) {
    BufferLease buffer = party.getBuffer();
    if (!buffer) return buffer;
    for (std::size_t i = 0; i < size; ++i) buffer.room()[i] = static_cast<std::uint8_t>(i * 7 + i / 251);
    EXPECT_TRUE(putVerbHeader(buffer.room(), code, size));
    return buffer;
}

// Works against any handler that sends verbs back, since the echoed Ping is itself the expected
// answer. Tests also use it to find out whether a connection is still usable.
Rc ping(VerbParty& party) {
    Received<verb::Ping> answer;
    return ask(party, verb::Ping(), answer);
}

class Connection : public testing::TestWithParam<Way> {
protected:
    // GTEST_SKIP in SetUp keeps the test body from running, so a machine without IPv6 reports
    // these cases as skipped, not failed.
    void SetUp() override {
        if (GetParam() == Way::tcp6 && !winsock::hasIpv6()) GTEST_SKIP() << "no IPv6 here";
    }

    TestProcess process_;
};

TEST_P(Connection, carriesVerbsOfEverySizeBothWays) {
    TestServer server(GetParam(), echo);
    CommObject client;
    ASSERT_EQ(client.open(server.info()), Rc());
    EXPECT_EQ(client.isPrivate(), GetParam() != Way::tcp && GetParam() != Way::tcp6);

    // 12 is the bare extended header, which a type as large as dataVerb needs; 13 adds a single
    // byte of content. The others sit on or next to powers of two, up to 1048576, where off-by-one
    // errors in splitting and joining would appear.
    for (const std::size_t size : {12u, 13u, 16384u, 16385u, 65536u, 1048575u, 1048576u}) {
        BufferLease buffer = makeVerb(client, dataVerb, size);
        // Copied before sending, because sendVerb takes the lease and the buffer can no longer be
        // read afterwards.
        const std::vector<std::uint8_t> sent(buffer.room().begin(),
                                             buffer.room().begin() + static_cast<std::ptrdiff_t>(size));
        ASSERT_EQ(client.sendVerb(std::move(buffer)), Rc());
        ReceivedVerb answer;
        ASSERT_EQ(client.receiveVerb(answer), Rc()) << size;
        ASSERT_TRUE(std::ranges::equal(answer.view().bytes(), sent)) << size;
    }
    EXPECT_EQ(client.close(), Rc());
    EXPECT_TRUE(server.acceptor.stop(1h));
}

// Many verbs on their way at once, none lost, none overtaken, and the last one
// of a closing client arrives.
TEST_P(Connection, keepsTheOrderAndDeliversTheLastVerb) {
    constexpr std::uint32_t verbs = 3000;
    std::vector<std::size_t> sizes;
    std::atomic<bool> signedOff{false};
    // Reads until receiving fails instead of stopping at SignOff, so a verb arriving late or twice
    // would still be counted. Only the session thread touches sizes while the session runs.
    TestServer server(GetParam(), [&](CommObject& client) {
        client.largeVerbs = true;
        ReceivedVerb verb;
        while (client.receiveVerb(verb).ok()) {
            if (verb.is<verb::SignOff>())
                signedOff = true;
            else
                sizes.push_back(verb.view().size());
        }
    });
    CommObject client;
    ASSERT_EQ(client.open(server.info()), Rc());
    // Mixes sizes so that big verbs travel among small ones: i = 1 gives 12 + 7919 % 2000 = 1931,
    // i = 50 gives 12 + 395950 = 395962. The result is never below 12, the length of the extended
    // header.
    const auto sizeOf = [](std::uint32_t i) { return 12 + i * 7919 % (i % 50 == 0 ? 1000000 : 2000); };
    for (std::uint32_t i = 0; i < verbs; ++i)
        ASSERT_EQ(client.sendVerb(makeVerb(client, dataVerb, sizeOf(i))), Rc());
    // The SignOff goes out as part of close, with nothing flushed beforehand; close has to deliver
    // it and the verbs sent before it.
    BufferLease last = client.getBuffer();
    ASSERT_EQ(writeVerb(verb::SignOff(), last.room()), Rc());
    EXPECT_EQ(client.close(std::move(last)), Rc());

    // Must come before stop, which ends running sessions and could cut off verbs still unread. It
    // also ensures the handler is done with sizes before the test reads it.
    server.waitUntilServed(1);
    EXPECT_TRUE(server.acceptor.stop(1h));
    EXPECT_TRUE(signedOff);
    ASSERT_EQ(sizes.size(), verbs);
    for (std::uint32_t i = 0; i < verbs; ++i) ASSERT_EQ(sizes[i], sizeOf(i)) << i;
}

TEST_P(Connection, packsVerbsOnTheirWay) {
    const auto pack = [](CommObject& line) { line.packs = line.packsData = true; };
    std::atomic<int> refused{0};
    TestServer server(GetParam(), [&](CommObject& client) {
        pack(client);
        echo(client);
        // Reached once echo has returned. Only the conversation over tcp sends something after the
        // SignOff, and that has to be refused here.
        ReceivedVerb verb;
        if (client.receiveVerb(verb) == rc::outOfSequence) ++refused;
    });
    CommObject client;
    ASSERT_EQ(client.open(server.info()), Rc());
    pack(client);
    constexpr std::uint32_t verbs = 2000;
    const auto sizeOf = [](std::uint32_t i) { return 12 + i * 7919 % (i % 50 == 0 ? 300000 : 2000); };
    // Buffers are few: who waits for one has none himself.
    std::vector<std::vector<std::uint8_t>> sent;
    // Keeps copies, not leases: each lease ends with its round of the loop, so the sender thread
    // finds buffers to borrow.
    for (std::uint32_t i = 0; i < verbs; ++i) {
        const BufferLease verb = makeVerb(client, dataVerb, sizeOf(i));
        sent.emplace_back(verb.room().begin(), verb.room().begin() + sizeOf(i));
    }
    // Called before the second thread starts, since from then on one thread sends on this client
    // while another receives.
    client.goBothWays();
    std::thread sender([&] {
        for (std::uint32_t i = 0; i < verbs; ++i)
            ASSERT_EQ(client.sendVerb(makeVerb(client, dataVerb, sizeOf(i))), Rc());
        // Packed verbs may still be gathered at this end when the loop is over; without the flush
        // the receiving loop could wait for the last ones forever.
        ASSERT_EQ(client.flushVerbs(), Rc());
    });
    for (std::uint32_t i = 0; i < verbs; ++i) {
        ReceivedVerb verb;
        ASSERT_EQ(client.receiveVerb(verb), Rc()) << i;
        ASSERT_TRUE(std::ranges::equal(verb.view().bytes(), sent[i])) << i;
    }
    sender.join();
    if (GetParam() == Way::tcp) {  // what is none of them ends the conversation
        // The SignOff takes the server out of echo, and the next verb meets its extra receiveVerb.
        // That one calls itself PackedVerbs but holds only makeVerb's pattern, so unpacking fails
        // with outOfSequence and refused becomes 1.
        ASSERT_EQ(client.sendVerb(makeVerb(client, verb::SignOff::code, 4)), Rc());
        ASSERT_EQ(client.sendVerb(makeVerb(client, verb::PackedVerbs::code, 500)), Rc());
        ASSERT_EQ(client.flushVerbs(), Rc());
        server.waitUntilServed(1);
        EXPECT_EQ(refused, 1);
    }
    EXPECT_EQ(client.close(), Rc());
    EXPECT_TRUE(server.acceptor.stop(1h));
}

// More is on its way than fits between the two ends, so that neither thread can do the other's work.
TEST_P(Connection, oneThreadSendsWhileAnotherReceives) {
    TestServer server(GetParam(), echo);
    CommObject client;
    ASSERT_EQ(client.open(server.info()), Rc());
    client.goBothWays();
    constexpr std::uint32_t verbs = 400;
    // Every third verb may be nearly 1000000 bytes long, i = 3 for instance 23769 and i = 399
    // 159693, which keeps far more under way than small verbs would.
    const auto sizeOf = [](std::uint32_t i) { return 12 + i * 7919 % (i % 3 == 0 ? 1000000 : 2000); };
    std::thread sender([&] {
        for (std::uint32_t i = 0; i < verbs; ++i) {
            ASSERT_EQ(client.sendVerb(makeVerb(client, dataVerb, sizeOf(i))), Rc());
            // Flushes after verbs 0, 7, 14 and so on, so flushing also happens while the other
            // thread is receiving.
            if (i % 7 == 0) {
                ASSERT_EQ(client.flushVerbs(), Rc());
            }
        }
        ASSERT_EQ(client.flushVerbs(), Rc());
    });
    ReceivedVerb verb;
    for (std::uint32_t i = 0; i < verbs; ++i) {
        if (const Rc rc = client.receiveVerb(verb); rc.failed()) {
            ADD_FAILURE() << "verb " << i << ": " << rc.number();
            // A sender blocked on a full connection would never return once nobody receives.
            // Aborting frees it, and leaving by break instead of an ASSERT still reaches the join.
            client.abort();
            break;
        }
        EXPECT_EQ(verb.view().size(), sizeOf(i));
    }
    sender.join();
}

// The peer vanishes after any number of verbs, in the middle of sending or of
// waiting: both notice, and the next client is served.
TEST_P(Connection, noticesAVanishedPeer) {
    // Says how many verbs the handler answers before it goes. Atomic, because the test's thread
    // sets it while session threads read it.
    std::atomic<int> steps{0};
    TestServer server(GetParam(), [&](CommObject& client) {
        ReceivedVerb verb;
        for (int i = 0; i < steps; ++i)
            if (client.receiveVerb(verb).failed() || client.sendVerb(verb.take()).failed()) return;
        // Odd counts break the connection off, even ones let the handler simply return, so both
        // kinds of ending are seen.
        if (steps % 2) client.abort();
    });
    for (steps = 0; steps < 6; ++steps) {
        CommObject client;
        ASSERT_EQ(client.open(server.info()), Rc());
        int answered = 0;
        Rc rc;
        while ((rc = ping(client)).ok()) ++answered;
        // An abort may overtake the last answer, hence the margin of one: with steps = 3 the
        // client counts 2 or 3 answers before ping fails.
        EXPECT_LE(answered, steps);
        EXPECT_GE(answered, steps - 1);
        EXPECT_TRUE(isCommFailure(rc)) << rc.number();
    }
}

TEST_P(Connection, anotherThreadEndsAWait) {
    TestServer server(GetParam(), [](CommObject& client) {
        ReceivedVerb verb;
        while (client.receiveVerb(verb).ok()) {
        }
    });
    for (int round = 0; round < 20; ++round) {
        CommObject client;
        ASSERT_EQ(client.open(server.info()), Rc());
        std::thread other([&] {
            // Odd rounds give the receiver time to be waiting already; in even rounds the abort
            // may come before the wait begins. Both must end in commAborted.
            if (round % 2) std::this_thread::sleep_for(1ms);
            client.abort();
        });
        ReceivedVerb verb;
        EXPECT_EQ(client.receiveVerb(verb), rc::commAborted);
        other.join();
        // An aborted client stays unusable but can still be closed, and closing makes it ready to
        // be opened again.
        EXPECT_NE(ping(client), Rc());
        EXPECT_EQ(client.close(), Rc());
        client.abort();  // nothing is open
        EXPECT_EQ(client.open(server.info()), Rc());
    }
}

TEST_P(Connection, aThreadThatIsAskedToStopDoesNotWait) {
    std::latch connected(1);
    TestServer server(GetParam(), [&](CommObject& client) {
        connected.count_down();
        ReceivedVerb verb;
        (void)client.receiveVerb(verb);
    });
    ManagedThread waiter;
    ASSERT_EQ(BeginNamedThread(waiter, u"waiter",
                               [&] {
                                   CommObject client;
                                   if (Rc rc = client.open(server.info()); rc.failed()) return rc;
                                   ReceivedVerb verb;
                                   return client.receiveVerb(verb);
                               }),
              Rc());
    // The handler has started, so the connection is made. Whether the client already waits in
    // receiveVerb is left open; the request to stop must end the call either way.
    connected.wait();
    waiter.requestStop();
    ASSERT_TRUE(waiter.join(1h));
    EXPECT_EQ(waiter.result(), rc::abortedByUser);
}

// A server that is stopped ends the sessions it serves and those still waiting.
TEST_P(Connection, aStoppedServerLetsEverybodyGo) {
    auto server = std::make_unique<TestServer>(GetParam(), [](CommObject& client) {
        ReceivedVerb verb;
        while (client.receiveVerb(verb).ok()) {
        }
    });
    std::vector<std::thread> clients;
    std::atomic<int> connected{0};
    // Copied out because clients may still be opening connections after the server object has been
    // destroyed.
    const CommInfo info = server->info();
    for (int i = 0; i < 40; ++i)
        clients.emplace_back([&] {
            CommObject client;
            // Counted before open, so the loop below knows only that all 40 threads are running.
            // With at least 10 sessions begun, the remaining clients may be served, queued or
            // refused when the stop comes.
            ++connected;
            if (client.open(info).failed()) return;
            // Who comes as the server goes learns of it by speaking, as every client does first.
            (void)send(client, verb::Ping());
            ReceivedVerb verb;
            EXPECT_TRUE(isCommFailure(client.receiveVerb(verb)));
        });
    while (connected < 40 || server->acceptor.sessions() < 10) std::this_thread::yield();
    EXPECT_TRUE(server->acceptor.stop(1h));
    server.reset();
    for (std::thread& client : clients) client.join();
}

TEST_P(Connection, openingAndClosingLeavesNothingBehind) {
    TestServer server(GetParam(), echo);
    const auto cycles = [&](int count) {
        std::vector<std::thread> clients;
        for (int thread = 0; thread < 8; ++thread)
            clients.emplace_back([&, thread] {
                // Deals the rounds out to eight threads: thread 3 takes 3, 11, 19 and so on. Every
                // i with i % 3 == 1 aborts; the others ping and leave the closing to the
                // destructor.
                for (int i = thread; i < count; i += 8) {
                    CommObject client;
                    EXPECT_EQ(client.open(server.info()), Rc());
                    if (i % 3 == 1)
                        client.abort();
                    else
                        EXPECT_EQ(ping(client), Rc());
                }
            });
        for (std::thread& client : clients) client.join();
    };
    const bool inFull = GetParam() == Way::inProcess || GetParam() == Way::tcp;
    // Sanitizers take long to forget the memory that a connection had.
    const bool slow = isSanitized && GetParam() == Way::sharedMemory;
    // Without sanitizers the in-process and tcp ways run 10000 rounds and the others 300. With
    // them it is 300, or 40 for shared memory.
    const int count = slow ? 40 : !isSanitized && inFull ? 10000 : 300;
    // A first run at a tenth of the length lets pools, threads and caches reach their usual size,
    // so that the measurement starts after one-time costs.
    cycles(count / 10);
    const Usage before = Usage::now();
    cycles(count);
    const Usage after = Usage::backTo(before);
    EXPECT_LE(after.threads, before.threads);
    EXPECT_LE(after.descriptors, before.descriptors);
    if (!isSanitized) {  // freed memory stays for a while
        EXPECT_LE(after.memory, before.memory + 16384);
    }
}

// Runs each TEST_P above once for each entry of everyWay. The names become part of the test names,
// so they must be unique and made of letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(Over, Connection, testing::ValuesIn(everyWay),
                         [](const auto& info) { return wayName(info.param); });

// What is on its way can be watched at every level, but no secret with it.
TEST(Traces, showVerbsAndHideSecrets) {
    TestProcess process;
    Trace trace(ProgramType::backup);
    const Present<Trace> present(trace);
    ASSERT_EQ(traceOpen("C:\\trace.txt"), Rc());
    ASSERT_EQ(traceSetFlags("ALL", true), Rc());
    const std::string password = "Sesame-Sesame-42";
    for (const Way way : everyWay) {
        if (way == Way::tcp6 && !winsock::hasIpv6()) continue;
        TestServer server(way, echo);
        CommObject client;
        ASSERT_EQ(client.open(server.info()), Rc());
        verb::GetClientInfoResp info;
        info.verifier = std::string_view(password);
        Received<verb::GetClientInfoResp> answer;
        EXPECT_EQ(ask(client, info, answer), Rc());
        // Proves that the secret really travelled both ways; otherwise its absence from the trace
        // would mean nothing.
        EXPECT_EQ(answer->verifier.secret().reveal(), password);
    }
    traceClose();
    clearTraceClasses();
    const std::string written = process.machine.read("trace.txt");
    // The verb's name must be there, or an empty trace would pass the searches that follow.
    EXPECT_NE(written.find("GetClientInfoResp"), std::string::npos);
    EXPECT_EQ(written.find("Sesame"), std::string::npos);
    for (const HexMode mode : {HexMode::digits, HexMode::groups}) {
        // Looks for the first four bytes as hex too, since a dump of the buffer would reveal them
        // without spelling out the text.
        const std::span bytes(reinterpret_cast<const std::uint8_t*>(password.data()), 4);
        // Trailing blanks or line ends belong to the formatting; left in, they could keep the
        // search from matching digits in the middle of a dump line.
        std::string hex = pkHexFormat(bytes, mode);
        while (!hex.empty() && std::isspace(static_cast<unsigned char>(hex.back()))) hex.pop_back();
        EXPECT_EQ(written.find(hex), std::string::npos) << hex;
    }
}

// --- Damaged verbs ---

// Hands bytes to a client as if a server had sent them.
class Damaged : public testing::Test {
protected:
    // Delivers the bytes twice, once as a whole buffer in process and once as a stream over a
    // socket. Both must agree on success or failure, though the codes may differ; the caller gets
    // the stream's code.
    Rc receive(const std::vector<std::uint8_t>& bytes) {
        TransportPair pair = connectInProcess();
        BufferLease buffer = pair.server->pool()->borrow();
        std::ranges::copy(bytes, buffer.room().begin());
        EXPECT_EQ(pair.server->give(std::move(buffer), bytes.size()), Rc());
        EXPECT_EQ(pair.server->flush(), Rc());
        CommObject client(CommMethod::tsMem, std::move(pair.client));
        ReceivedVerb verb;
        const Rc whole = client.receiveVerb(verb);

        const Rc stream = receiveFromSocket(bytes, false);
        EXPECT_EQ(whole.ok(), stream.ok());
        return stream;
    }

    // Plays the server with a bare socket, so bytes that sendVerb would not produce can be sent.
    // Port 0 lets the system choose a free port, which getsockname then reads back. Listening
    // starts before the thread does, so the client can connect at once.
    Rc receiveFromSocket(const std::vector<std::uint8_t>& bytes, bool largeVerbs) {
        using namespace winsock;
        const SOCKET listener = socket(Family::ipv4);
        Address address;
        EXPECT_EQ(bind(listener, Address::loopback(Family::ipv4, 0)), 0);
        EXPECT_EQ(listen(listener, 1), 0);
        EXPECT_EQ(getsockname(listener, address), 0);
        std::thread server([&] {
            const SOCKET client = accept(listener);
            (void)winsock::send(client, bytes);
            (void)shutdown(client, Closing::sending);
            BYTE byte;
            (void)recv(client, {&byte, 1});
            (void)closesocket(client);
        });
        CommInfo info;
        info.tcp.serverAddress = "127.0.0.1";
        info.tcp.port = address.port;
        info.largeVerbs = largeVerbs;
        Rc rc;
        {
            // The inner scope destroys the client before the join. The server thread waits in recv
            // until this end closes, so joining with the client alive would hang.
            CommObject client;
            EXPECT_EQ(client.open(info), Rc());
            ReceivedVerb verb;
            rc = client.receiveVerb(verb);
        }
        server.join();
        (void)closesocket(listener);
        return rc;
    }

    TestProcess process_;
};

TEST_F(Damaged, verbsAreRefused) {
    // Short headers are a two-byte length, the type and 0xA5; extended ones have 0, 0, 8, 0xA5,
    // then four bytes of type and four of length. The sound verb comes first to show that the
    // others fail because of their damage and not because of the setup.
    struct {
        const char* what;
        std::vector<std::uint8_t> bytes;
        Rc rc;
    } const cases[] = {
        {"a sound verb", {0, 4, 0x18, 0xA5}, {}},
        {"wrong magic", {0, 4, 0x18, 0xA6}, rc::outOfSequence},
        {"length 0", {0, 0, 0x18, 0xA5}, rc::outOfSequence},
        {"shorter than its header", {0, 3, 0x18, 0xA5}, rc::outOfSequence},
        {"extended, shorter than its header", {0, 0, 8, 0xA5, 0, 0, 1, 0, 0, 0, 0, 11}, rc::outOfSequence},
        {"extended, longer than any buffer",
         {0, 0, 8, 0xA5, 0, 0, 0x1B, 0, 0xFF, 0xFF, 0xFF, 0xFF},
         rc::outOfSequence},
        {"a CRC verb without its fields", {0, 0, 8, 0xA5, 0, 3, 0, 0, 0, 0, 0, 12}, rc::outOfSequence},
    };
    for (const auto& c : cases) EXPECT_EQ(receive(c.bytes), c.rc) << c.what;
}

TEST_F(Damaged, verbsOfManyStrangersLeaveRoomInTheLog) {
    class StoppedClock : public Clock {
        std::chrono::steady_clock::time_point steady() override { return now_; }
        // Declared before present_, so the time is fixed before the clock can be asked for it. As
        // it never advances, no interval measured by it runs out during the test.
        const std::chrono::steady_clock::time_point now_ = std::chrono::steady_clock::now() + 24h;
        const Present<Clock> present_{*this};
    } clock;
    Logs logs;
    const Present<Logs> present(logs);
    ASSERT_EQ(utOpenLog(logs.error, u"C:\\e.log", {.countsRepeated = true}), Rc());
    constexpr int strangers = 100;
    for (int i = 0; i < strangers; ++i) {
        TransportPair pair = connectInProcess();
        BufferLease buffer = pair.server->pool()->borrow();
        // Each stranger sends another type, 0 to 99, with a wrong last byte. The lines would
        // therefore differ in their text, yet they must be counted as repeats of the first.
        std::ranges::copy(std::array<std::uint8_t, 4>{0, 4, static_cast<std::uint8_t>(i), 0},
                          buffer.room().begin());
        ASSERT_EQ(pair.server->give(std::move(buffer), 4), Rc());
        ASSERT_EQ(pair.server->flush(), Rc());
        CommObject client(CommMethod::tsMem, std::move(pair.client));
        ReceivedVerb verb;
        EXPECT_EQ(client.receiveVerb(verb), rc::outOfSequence);
    }
    ASSERT_EQ(logs.error.close(), Rc());
    const std::string log = process_.machine.read("e.log");
    EXPECT_NE(log.find("length=0004, verb=00,magic=00"), log.npos) << log;
    EXPECT_EQ(log.find("verb=01"), log.npos) << log;
    EXPECT_LT(std::ranges::count(log, '\n'), strangers / 2) << log;
    EXPECT_NE(log.find(" times more)"), log.npos) << log;
}

TEST_F(Damaged, longVerbsNeedBothEndsToAgree) {
    // Pairs around each limit. Type 0x100 may have 32768 bytes, and 1048576 if large verbs are
    // agreed. Type 0x1B00 may have 1048584 even without that, but one byte more is refused even
    // with it.
    struct {
        std::uint32_t code;
        std::uint32_t size;
        bool large, taken;
    } const cases[] = {
        {0x100, 32768, false, true},    {0x100, 32769, false, false},   {0x100, 1048576, true, true},
        {0x1B00, 1048584, false, true}, {0x1B00, 1048585, true, false},
    };
    for (const auto& c : cases) {
        std::vector<std::uint8_t> verb(c.size);
        ASSERT_TRUE(putVerbHeader(verb, c.code, c.size));
        EXPECT_EQ(receiveFromSocket(verb, c.large), c.taken ? rc::success : rc::outOfSequence) << c.size;
    }
}

// --- The CRC verb ---

class Crc : public testing::Test {
protected:
    // Test flags outlive the fixture's objects, so a flag left set would spoil verbs in later
    // tests.
    ~Crc() override { clearTestFlags(); }

    // What the client gets for a data verb of the server's, spoiled as the flag says.
    Rc transfer(std::uint32_t flag, std::uint32_t code = dataVerb,
                CrcProtocol protocol = CrcProtocol::dataVerbs) {
        TransportPair pair = connectInProcess();
        CommObject server(CommMethod::tsMem, std::move(pair.server));
        CommObject client(CommMethod::tsMem, std::move(pair.client));
        server.crc = protocol;
        // Set before sendVerb, because the damage is done while the verb is being sent. A flag of
        // 0 switches it off.
        setTestFlag(TEST_CRC, flag != 0, static_cast<std::int32_t>(flag));
        EXPECT_EQ(server.sendVerb(makeVerb(server, code, 100)), Rc());
        EXPECT_EQ(server.flushVerbs(), Rc());
        ReceivedVerb verb;
        return client.receiveVerb(verb);
    }

    TestProcess process_;
};

TEST_F(Crc, damagedVerbsAreNoticed) {
    EXPECT_EQ(transfer(0), Rc());
    // When is 1 and n is 0x500, so only that type is hit; what is 0 and the mask becomes 1, so the
    // last byte is changed. It takes allVerbs, as 0x500 is not a data verb and would otherwise
    // travel without a CRC.
    EXPECT_EQ(transfer(0x00000000 | 0x01 << 24 | 0x500, 0x500, CrcProtocol::allVerbs), rc::crcMismatch);
    EXPECT_EQ(transfer(0x10000000), rc::crcMismatch);
    // Changes the announced type from 0x21000 to 0x1021000, so the verb that follows is not the
    // one expected, which is reported differently from a wrong CRC.
    EXPECT_EQ(transfer(0x20000000), rc::unexpected);
    EXPECT_EQ(transfer(0x30000000), rc::crcMismatch);
    EXPECT_EQ(transfer(0x10000000, 0x500), Rc());  // not protected
}

TEST_F(Crc, theOtherEndCanStopIt) {
    TransportPair pair = connectInProcess();
    CommObject server(CommMethod::tsMem, std::move(pair.server));
    CommObject client(CommMethod::tsMem, std::move(pair.client));
    client.crc = CrcProtocol::allVerbs;
    verb::CRC stop;
    stop.crcVer = 1;
    // The client asks only for the Ping: it must act on the CRC verb inside receive, without
    // handing it to the caller.
    ASSERT_EQ(send(server, stop), Rc());
    ASSERT_EQ(send(server, verb::Ping()), Rc());
    ASSERT_EQ(server.flushVerbs(), Rc());
    Received<verb::Ping> ping;
    EXPECT_EQ(receive(client, ping), Rc());
    EXPECT_EQ(client.crc, CrcProtocol::none);
}

// --- Who listens ---

TEST(Listeners, areFoundByName) {
    TestProcess process;
    const auto answers = [](std::uint8_t number) {
        return [number](CommObject& client) {
            verb::MediaMountResp answer;
            answer.resp = number;
            (void)send(client, answer);
        };
    };
    // Each acceptor answers with its own number, which tells the client who took the call.
    AcceptorObj unnamed(answers(1)), named(answers(2)), second(answers(3));
    ASSERT_EQ(unnamed.acceptorInit(ListenInfo::inProcess(u"")), Rc());
    ASSERT_EQ(named.acceptorInit(ListenInfo::inProcess(u"VS_LQMode")), Rc());
    EXPECT_EQ(second.acceptorInit(ListenInfo::inProcess(u"VS_LQMode")), rc::alreadyExists);
    ASSERT_EQ(unnamed.start(u"one"), Rc());
    ASSERT_EQ(named.start(u"two"), Rc());

    const auto whoAnswers = [](std::u16string name) {
        CommInfo info;
        info.method = CommMethod::tsMem;
        info.listenerName = std::move(name);
        CommObject client;
        if (Rc rc = client.open(info); rc.failed()) return rc;
        Received<verb::MediaMountResp> answer;
        // 99 means connected but left without an answer, which keeps that case apart from a
        // refusal and from the numbers 1 to 3.
        return receive(client, answer).ok() ? Rc(answer->resp) : Rc(99);
    };
    EXPECT_EQ(whoAnswers(u""), Rc(1));
    EXPECT_EQ(whoAnswers(u"VS_LQMode"), Rc(2));
    EXPECT_EQ(whoAnswers(u"VS_FMMode"), rc::refused);
    // Gives the name free: clients are refused from then on, and the acceptor turned away earlier
    // can now take it.
    named.acceptorTerm();
    EXPECT_EQ(whoAnswers(u"VS_LQMode"), rc::refused);
    EXPECT_EQ(second.acceptorInit(ListenInfo::inProcess(u"VS_LQMode")), Rc());
}

TEST(Listeners, goOnWhenASessionHasNoMemory) {
    TestProcess process;
    std::atomic<int> begun = 0;
    AcceptorObj acceptor([&](CommObject& client) {
        // Only the first session fails. Its client still connects but gets no answer, while the
        // second client must be served as usual.
        if (++begun == 1) throw std::bad_alloc();
        verb::MediaMountResp answer;
        answer.resp = 1;
        (void)send(client, answer);
    });
    ASSERT_EQ(acceptor.acceptorInit(ListenInfo::inProcess(u"VS_LQMode")), Rc());
    ASSERT_EQ(acceptor.start(u"one"), Rc());
    for (const bool fails : {true, false}) {
        CommInfo info;
        info.method = CommMethod::tsMem;
        info.listenerName = u"VS_LQMode";
        CommObject client;
        ASSERT_EQ(client.open(info), Rc());
        Received<verb::MediaMountResp> answer;
        EXPECT_EQ(receive(client, answer).failed(), fails);
    }
    EXPECT_TRUE(acceptor.stop(std::chrono::minutes(5)));
}

TEST(Listeners, optionsMayNameAPipe) {
    TestProcess process;
    clientOptions options;
    options.namedPipeName = u"\\\\.\\pipe\\accepting";
    AcceptorObj acceptor([](CommObject& client) {
        verb::MediaMountResp answer;
        answer.resp = 1;
        (void)send(client, answer);
    });
    ASSERT_EQ(acceptor.acceptorInit(options, CommMethod::namedPipes), Rc());
    ASSERT_EQ(acceptor.start(u"pipes"), Rc());
    // Three clients in turn show that the pipe accepts again after a session. Both ends take its
    // name from the same options.
    for (int client = 0; client < 3; ++client) {
        CommInfo info;
        ASSERT_EQ(setCommInfo(info, options, CommMethod::namedPipes, false), Rc());
        CommObject connection;
        ASSERT_EQ(connection.open(info), Rc());
        Received<verb::MediaMountResp> answer;
        EXPECT_EQ(receive(connection, answer), Rc());
    }
    EXPECT_TRUE(acceptor.stop(std::chrono::minutes(5)));
}

TEST(Listeners, methodsToComeAreUnknown) {
    TestProcess process;
    for (const int method : {0, 2, 4, 7}) {
        CommInfo info;
        info.method = static_cast<CommMethod>(method);
        CommObject client;
        // A known method gets as far as looking for its pipe and fails because nobody listens; an
        // unknown one is turned down by its number.
        const bool isKnown = info.method == CommMethod::namedPipes;
        EXPECT_EQ(client.open(info), isKnown ? rc::pipeFailed : rc::unknownCommMethod) << method;
        AcceptorObj acceptor([](CommObject&) {});
        ListenInfo listen;
        listen.method = info.method;
        // Compares only whether the method was unknown, since a known one may succeed or fail here
        // for other reasons.
        EXPECT_EQ(acceptor.acceptorInit(listen) == rc::unknownCommMethod, !isKnown) << method;
    }
}

}  // namespace
}  // namespace zar
