#include "session/session_check.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "base/codes.h"
#include "base/trace/trace_flags.h"
#include "options/codes.h"
#include "options/policy/policy_object.h"
#include "session/codes.h"
#include "session/conversation/server_events.h"
#include "session/conversation/server_questions.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "session/sign_on/sign_on.h"
#include "session/test_peer.h"
#include "settings/client_options.h"
#include "wire/dedup_verbs.h"
#include "wire/proxy_verbs.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

class SessionCheck : public testing::Test {
protected:
    ~SessionCheck() override { clearTestFlags(); }

    TestProcess process_;
    TestPrompts people_;
};

TEST_F(SessionCheck, aBrokenSessionIsOpenedAgain) {
    TestPeer peer;
    const auto session = peer.session();
    ASSERT_EQ(checkSession(*session), Rc());
    session->breakOff();
    EXPECT_EQ(PingSess(*session), PingAnswer::dead);
    EXPECT_EQ(checkSession(*session), Rc());
    EXPECT_EQ(PingSess(*session), PingAnswer::alive);
}

TEST_F(SessionCheck, aBusySessionIsLeftAlone) {
    TestPeer peer;
    const auto session = peer.session();
    ASSERT_EQ(checkSession(*session), Rc());
    peer.forget();
    const SessionLock lock(*session);
    std::thread([&] {
        EXPECT_EQ(PingSess(*session), PingAnswer::busy);
        EXPECT_EQ(checkSession(*session), Rc());
    }).join();
    EXPECT_TRUE(peer.received().empty());
}

TEST_F(SessionCheck, aRestartTriesAsLongAsItMay) {
    TestPeer peer;
    const auto session = peer.session();
    ASSERT_EQ(OpenSess(*session), Rc());
    std::vector<RestartEvent> events;
    int repairAfter = 2;
    const RestartNotify notify = [&](SessionObject&, RestartEvent event, std::u16string_view) {
        events.push_back(event);
        if (event == RestartEvent::waiting && --repairAfter == 0) peer.vanishesAt = 0;
        return rc::success;
    };
    peer.vanishesAt = 1;
    session->breakOff();
    EXPECT_EQ(ReopenSess(*session, notify, {0ms, false, 1ms}), rc::noRestart);  // none is wished
    EXPECT_TRUE(events.empty());

    EXPECT_EQ(ReopenSess(*session, notify, {1h, false, 1ms}), Rc());
    EXPECT_TRUE(session->isSignedOn());
    EXPECT_EQ(events.front(), RestartEvent::begins);
    EXPECT_EQ(events.back(), RestartEvent::succeeded);
    EXPECT_EQ(session->attr.reopenCount, 1u);

    peer.vanishesAt = 1;
    session->breakOff();
    EXPECT_EQ(ReopenSess(*session, notify, {1ms, false, 1ms}), rc::noRestart);
    EXPECT_EQ(events.back(), RestartEvent::failed);
    const RestartNotify stops = [](SessionObject&, RestartEvent event, std::u16string_view) {
        return event == RestartEvent::waiting ? rc::abortedByUser : rc::success;
    };
    EXPECT_EQ(ReopenSess(*session, stops, {1h, true, 1ms}), rc::abortedByUser);
}

TEST_F(SessionCheck, workIsRepeatedWhenItsConnectionBreaks) {
    TestPeer peer;
    clientOptions options = peer.options();
    options.commRestartDuration = 60;
    const auto session = peer.session(options);
    ASSERT_EQ(OpenSess(*session), Rc());
    SessionKeeper keeper(session);
    int runs = 0;
    const auto work = [&] {
        if (++runs < 3) session->breakOff();
        return session->isSignedOn() ? cuPing(*session) : rc::connectionClosed;
    };
    EXPECT_EQ(keeper.run(work), Rc());
    EXPECT_EQ(runs, 3);
    EXPECT_EQ(keeper.run([] { return rc::notFound; }), rc::notFound);
    const auto hopeless = [&] {
        session->breakOff();
        return rc::connectionClosed;
    };
    EXPECT_EQ(keeper.run(hopeless), rc::connectionClosed);
    ASSERT_EQ(OpenSess(*session), Rc());
    peer.forget();
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < 5000; ++i) ASSERT_EQ(keeper.keepAlive(), Rc());
    const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
    EXPECT_GE(peer.count("Ping"), 1);
    EXPECT_LE(peer.count("Ping"), 1 + took.count());  // one a second
}

TEST_F(SessionCheck, theReplicaServesWhereTheServerFails) {
    TestPeer server(Way::tcp), replica(Way::tcp);
    clientOptions options = server.options();
    ReplServer entry;
    entry.name = u"REPLICA";
    entry.address = replica.options().tcpServerAddress;
    entry.tcpPort = 0;
    entry.sslPort = replica.options().tcpPort;  // the only one that it names
    entry.used = true;
    options.replServers = {entry};
    options.myReplicationServers = {u"replica"};
    options.failOverMode = true;
    server.vanishesAt = 1;
    const auto session = server.session(options);
    ASSERT_EQ(checkSession(*session), Rc());
    EXPECT_EQ(session->attr.mode, SessionMode::failover);
    EXPECT_TRUE(session->attr.onFailoverServer);
    session->breakOff();
    EXPECT_EQ(checkSession(*session), Rc());  // it stays there
    EXPECT_EQ(replica.count("Identify"), 2);

    server.vanishesAt = 0;
    session->breakOff();
    EXPECT_EQ(checkSession(*session), Rc());
    EXPECT_EQ(replica.count("Identify"), 3);
    session->breakOff();
    EXPECT_EQ(checkSession(*session, CheckFor::options), Rc());  // new work
    EXPECT_EQ(session->attr.mode, SessionMode::direct);
    EXPECT_FALSE(session->attr.onFailoverServer);

    // Whoever has worked with the node's own server does not change.
    server.vanishesAt = 0;
    const auto loyal = server.session(options);
    ASSERT_EQ(checkSession(*loyal), Rc());
    server.vanishesAt = 1;
    loyal->breakOff();
    EXPECT_TRUE(isCommFailure(checkSession(*loyal)));
}

TEST_F(SessionCheck, withoutAStorageAgentTheDirectWayIsTaken) {
    TestPeer peer;
    clientOptions options = peer.options();
    options.enableLanFree = true;
    options.commMethod = CommMethod::tsMem;
    const auto session = peer.session(options);
    EXPECT_EQ(session->attr.mode, SessionMode::lanFree);
    ASSERT_EQ(checkSession(*session), Rc());
    EXPECT_EQ(session->attr.mode, SessionMode::direct);
    EXPECT_TRUE(session->attr.lanFreeFailureReported);
}

TEST_F(SessionCheck, actsForAnotherNode) {
    TestPeer peer;
    std::atomic<int> refuses{0};
    const TestPeer::Answer answer = [&](TestPeer::Client& client, const ReceivedVerb&) {
        verb::ProxyNodeOpResp response;
        response.opRc = static_cast<std::uint16_t>(refuses.load());
        response.txnGroupLimit = 7;
        return send(client.connection, response);
    };
    peer.on<verb::ProxyNodeBegin>(answer);
    peer.on<verb::ProxyNodeEnd>(answer);
    const auto session = peer.session();
    SessionNames& names = session->attr.names;
    names.setAsNode(u"DIEGO");
    ASSERT_EQ(checkSession(*session, CheckFor::options), Rc());
    EXPECT_TRUE(names.proxy);
    EXPECT_EQ(names.node(), u"DIEGO");
    EXPECT_EQ(session->attr.txnGroupLimit, 7);

    session->breakOff();  // the next session acts for it again
    ASSERT_EQ(checkSession(*session), Rc());
    EXPECT_TRUE(names.proxy);
    names.setAsNode(u"");
    ASSERT_EQ(checkSession(*session), Rc());
    EXPECT_FALSE(names.proxy);
    EXPECT_EQ(names.fromNode(), u"FRIDA");

    refuses = 3;
    names.setAsNode(u"DIEGO");
    EXPECT_EQ(checkSession(*session), Rc(5704));
    EXPECT_FALSE(session->isSignedOn());
}

// --- The servers for a fail-over ---

class FailoverList : public SessionCheck {
protected:
    static constexpr std::string_view file = "* mine\nTCPPORT 1500\n";

    FailoverList() {
        process_.machine.write("zar.opt", file);
        peer_.enhancedResponse.numReplServers = 1;
        name(0, "REPLICA", "replica.example.com", "1500");
    }
    void name(std::size_t i, std::string_view server, std::string_view address, std::string_view port,
              std::string_view sslPort = "1542") {
        static constexpr std::uint8_t guid[16] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16};
        verb::ReplServer& record = peer_.enhancedResponse.replServers[i];
        record.serverName = server;
        record.hlAddress = address;
        record.llAddress = port;
        record.SSLPORT = sslPort;
        record.GUID = guid;
    }
    Options signOn() {
        clientOptions options = peer_.options();
        options.optionsFilePath = u"C:\\zar.opt";
        const auto session = peer_.session(options);
        EXPECT_EQ(OpenSess(*session), Rc());
        return session->options();
    }
    TestPeer peer_;
};

TEST_F(FailoverList, goesIntoTheOptions) {
    peer_.enhancedResponse.numReplServers = 3;
    name(1, "SECOND", "10.0.0.2", "70000", "");  // no port
    name(2, "THIRD", "10.0.0.3", "");            // that of TLS alone
    const Options options = signOn();
    ASSERT_EQ(options->replServers.size(), 2u);
    EXPECT_EQ(options->replServers[0].name, u"REPLICA");
    EXPECT_EQ(options->replServers[0].sslPort, 1542);
    EXPECT_EQ(options->replServers[1].name, u"THIRD");
    EXPECT_TRUE(options->failOverMode);
    const std::string written = process_.machine.read("zar.opt");
    EXPECT_NE(written.find("replica.example.com"), std::string::npos);
    EXPECT_NE(written.find("* mine"), std::string::npos);
}

TEST_F(FailoverList, cannotAddLinesToTheOptionsFile) {
    struct {
        std::string_view server, address;
    } const cases[] = {
        {"A\nPRESCHEDULECMD evil", "a"}, {"A", "a\r\nPRESCHEDULECMD evil"}, {"A B", "a"}, {"", "a"}};
    for (const auto& c : cases) {
        name(0, c.server, c.address, "1500");
        const Options options = signOn();
        EXPECT_TRUE(options->replServers.empty()) << c.server;
        EXPECT_EQ(process_.machine.read("zar.opt"), file) << c.server;
    }
}

// --- Events ---

TEST_F(SessionCheck, theServerHearsOfWhatItAskedFor) {
    TestPeer peer;
    std::vector<std::uint8_t> vector(125);
    vector[(14048 - 14000) / 8] = 0x80 >> (14048 - 14000) % 8;
    peer.enhancedResponse.eventVector = vector;
    const auto session = peer.session();
    ASSERT_EQ(checkSession(*session), Rc());
    EXPECT_EQ(cuLogEvent(eventTo::server, session.get(), 14049), Rc());
    EXPECT_EQ(cuLogEvent(eventTo::serverLater, session.get(), 14048), Rc());
    EXPECT_EQ(cuLogEvent(eventTo::server, session.get(), 14048), Rc());
    EXPECT_EQ(cuPing(*session), Rc());
    EXPECT_EQ(peer.count("EventLog"), 1);
    EXPECT_EQ(session->close(), Rc());
    peer.server().waitUntilServed(1);
    EXPECT_EQ(peer.count("EventLog"), 2);
}

TEST_F(SessionCheck, deduplicationNeedsParametersThatCanWork) {
    TestPeer peer;
    verb::DedupParmsQryResp parameters;
    parameters.version = 1;
    parameters.distDedup = 1;
    parameters.rabinMask = 0xFFF;
    parameters.minChunkSize = 100;
    parameters.maxChunkSize = 1000;
    peer.on<verb::DedupParmsQry>(
        [&](TestPeer::Client& client, const ReceivedVerb&) { return send(client.connection, parameters); });
    clientOptions options = peer.options();
    options.deduplication = true;
    const auto session = peer.session(options);
    ASSERT_EQ(checkSession(*session), Rc());
    EXPECT_EQ(session->attr.dedupTier3.maxChunkSize, 1000u);
    EXPECT_EQ(session->attr.dedupTier2FileSize, 1023998976u);
    parameters.minChunkSize = 2000;
    EXPECT_EQ(checkSession(*peer.session(options)), rc::outOfSequence);
}

}  // namespace
}  // namespace zar
