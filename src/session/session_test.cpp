#include "session/session.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "base/codes.h"
#include "base/trace/trace_flags.h"
#include "options/codes.h"
#include "platform/text/text.h"
#include "session/codes.h"
#include "session/session_functions.h"
#include "session/sign_on/attribute_ids.h"
#include "session/test_server.h"
#include "settings/client_options.h"
#include "wire/server_verbs.h"
#include "wire/sign_on_verbs.h"

namespace zar {
namespace {

class Session : public testing::Test {
protected:
    Session() {
        clientOptions options;
        options.commMethod = CommMethod::tsMem;
        set_ = std::make_shared<OptionSet>(options);
    }
    ~Session() override { clearTestFlags(); }

    // A session that is ready to open towards the server of the test.
    std::shared_ptr<SessionObject> make(Counted counted = Counted::yes) {
        auto session = new_SessionObject(set_, counted);
        SessionStartUp startUp;
        startUp.method = CommMethod::tsMem;
        startUp.nodeName = u"FRIDA";
        session->fillStartUp(startUp);
        EXPECT_EQ(session->init(), Rc());
        return session;
    }

    TestProcess process_;
    SessionTable table_;
    Present<SessionTable> tablePresent_{table_};
    std::shared_ptr<OptionSet> set_;
};

// Answers pings and counts the sessions that say goodbye.
struct PingServer {
    std::atomic<int> signOffs{0};
    TestServer server{Way::inProcess, [this](CommObject& client) {
                          ReceivedVerb verb;
                          while (client.receiveVerb(verb).ok()) {
                              if (verb.is<verb::SignOff>()) ++signOffs;
                              if (verb.is<verb::Ping>()) (void)client.sendVerb(verb.take());
                          }
                      }};
};

TEST_F(Session, opensSpeaksAndSignsOff) {
    PingServer peer;
    const auto session = make();
    ASSERT_EQ(session->open(), Rc());
    EXPECT_TRUE(session->isSignedOn());
    Received<verb::Ping> answer;
    EXPECT_EQ(ask(*session, verb::Ping(), answer), Rc());
    EXPECT_EQ(session->terminate(), rc::outOfSequence);  // while it is open

    // The refused call has closed the connection and parked the session.
    EXPECT_EQ(session->state(), sTRANSERR);
    peer.server.waitUntilServed(1);
    EXPECT_EQ(peer.signOffs, 0);
    EXPECT_EQ(session->close(), rc::outOfSequence);
    ASSERT_EQ(session->init(), Rc());
    ASSERT_EQ(session->open(), Rc());
    EXPECT_EQ(session->close(), Rc());
    peer.server.waitUntilServed(2);
    EXPECT_EQ(peer.signOffs, 1);
    EXPECT_EQ(session->close(), Rc());
    EXPECT_EQ(session->terminate(), Rc());
    EXPECT_EQ(session->state(), sUninit);
}

TEST_F(Session, refusedCallsAreReportedOnceAndLeadBackThroughInit) {
    const auto session = new_SessionObject(set_);
    EXPECT_EQ(session->sendVerb({}), rc::outOfSequence);
    EXPECT_EQ(session->state(), sTRANSERR);
    EXPECT_EQ(session->open(), rc::outOfSequence);
    SessionStartUp startUp;
    startUp.method = CommMethod::tsMem;
    session->fillStartUp(startUp);
    EXPECT_EQ(session->init(), Rc());
    EXPECT_EQ(session->state(), sInit);
}

TEST_F(Session, anErrorClosesItAndItCanBeOpenedAgain) {
    std::atomic<int> answers{0};
    TestServer server(Way::inProcess, [&](CommObject& client) {
        ReceivedVerb verb;
        for (int i = 0; i < answers; ++i)
            if (client.receiveVerb(verb).ok()) (void)client.sendVerb(verb.take());
        (void)client.receiveVerb(verb);
    });
    const auto session = make();
    for (answers = 0; answers < 3; ++answers) {
        ASSERT_EQ(session->open(), Rc());
        Received<verb::Ping> answer;
        Rc rc;
        while ((rc = ask(*session, verb::Ping(), answer)).ok()) {
        }
        EXPECT_TRUE(isCommFailure(rc)) << rc.number();
        EXPECT_TRUE(session->commError());
        EXPECT_EQ(session->state(), sInit);
    }
}

TEST_F(Session, anUnexpectedVerbEndsTheConversation) {
    TestServer server(Way::inProcess, [](CommObject& client) {
        ReceivedVerb verb;
        while (client.receiveVerb(verb).ok()) (void)send(client, verb::TimeQry());
    });
    const auto session = make();
    ASSERT_EQ(session->open(), Rc());
    Received<verb::Ping> answer;
    EXPECT_EQ(ask(*session, verb::Ping(), answer), rc::outOfSequence);
    EXPECT_EQ(session->state(), sInit);
    EXPECT_EQ(session->open(), Rc());
}

TEST_F(Session, openFailsWhereNobodyListens) {
    const auto session = make();
    for (int i = 0; i < 1000; ++i) {
        ASSERT_EQ(session->open(), rc::refused);
        ASSERT_EQ(session->state(), sInit);
    }
    EXPECT_EQ(process_.messages.rc().getMax(), 0);  // whoever asked for the session judges that
}

TEST_F(Session, modesChooseTheListener) {
    AcceptorObj lanFree([](CommObject&) {}), objectSet([](CommObject&) {});
    ASSERT_EQ(lanFree.acceptorInit(ListenInfo::inProcess(u"VS_LANFreeMode")), Rc());
    const auto session = new_SessionObject(set_);
    session->attr.mode = SessionMode::lanFree;
    ASSERT_EQ(session->init(), Rc());
    EXPECT_EQ(sessGetUint16(*session, 26), 5);
    EXPECT_EQ(session->open(), Rc());
    EXPECT_EQ(session->close(), Rc());
    session->attr.mode = SessionMode::objectSet;
    EXPECT_EQ(session->open(), rc::refused);
    ASSERT_EQ(objectSet.acceptorInit(ListenInfo::inProcess(u"VS_ObjectSetMode")), Rc());
    EXPECT_EQ(session->open(), Rc());
}

TEST_F(Session, theServersSessionsAreCounted) {
    {
        const auto one = new_SessionObject(set_), two = new_SessionObject(set_, Counted::no);
        const auto shared = one;
        EXPECT_EQ(table_.serverSessions(), 1u);
    }
    EXPECT_EQ(table_.serverSessions(), 0u);
}

// A provider whose server greets as it should, or not.
class Provider final : public ConnectionProvider {
public:
    bool serverInitiated() const override { return true; }
    Rc getConnection(CommMethod& method, std::unique_ptr<Transport>& connection) override {
        TransportPair pair = connectInProcess();
        method = CommMethod::tsMem;
        connection = std::move(pair.client);
        server = std::make_unique<CommObject>(method, std::move(pair.server));
        const Rc rc = polite ? send(*server, verb::NewClientSession()) : send(*server, verb::Ping());
        return rc.ok() ? server->flushVerbs() : rc;
    }
    std::unique_ptr<CommObject> server;
    bool polite = true;
};

TEST_F(Session, theServerMayOpenTheConnection) {
    Provider provider;
    const Present<ConnectionProvider> present(provider);
    const auto session = make();
    ASSERT_EQ(session->open(), Rc());
    EXPECT_EQ(session->attr.start, SessionStart::byServer);
    EXPECT_EQ(session->close(), Rc());
    ReceivedVerb last;
    EXPECT_EQ(provider.server->receiveVerb(last), Rc());
    EXPECT_TRUE(last.is<verb::SignOff>());
    provider.polite = false;
    EXPECT_EQ(session->open(), rc::outOfSequence);
    EXPECT_EQ(session->state(), sInit);
}

TEST_F(Session, checkedVerbsNeedTheServersFunction) {
    TestServer server(Way::inProcess, [](CommObject& client) {
        ReceivedVerb verb;
        while (client.receiveVerb(verb).ok()) (void)client.sendVerb(verb.take());
    });
    const auto session = make();
    ASSERT_EQ(session->open(), Rc());
    session->attr.crcProtocol = CrcProtocol::allVerbs;
    setTestFlag(TEST_CRC, true, 0x30000000 | 1 << 24 | 0x18);  // spoil pings
    Received<verb::Ping> answer;
    EXPECT_EQ(ask(*session, verb::Ping(), answer), Rc());  // not protected
    session->attr.serverFunctions.set(ServerFunction::version5_1);
    EXPECT_NE(ask(*session, verb::Ping(), answer), Rc());
}

TEST_F(Session, eventsWaitForTheirTime) {
    std::vector<std::uint16_t> events;
    TestServer server(Way::inProcess, [&](CommObject& client) {
        ReceivedVerb verb;
        verb::EventLog event;
        while (client.receiveVerb(verb).ok())
            if (verb.read(event).ok()) events.push_back(event.eventNum);
    });
    const auto session = make();
    std::array<std::uint8_t, 100> room;
    for (const std::uint16_t number : {14000, 14001, 14002, 14003}) {
        verb::EventLog event;
        event.eventNum = number;
        ASSERT_EQ(writeVerb(event, room), Rc());
        session->cacheEvent(number, VerbView::of(room)->bytes());
    }
    ASSERT_EQ(session->open(), Rc());
    session->attr.eventVector = {0xD0};  // the server does not want the third
    session->sendCachedEvents();
    session->sendCachedEvents();
    EXPECT_EQ(session->close(), Rc());
    server.waitUntilServed(1);
    EXPECT_EQ(events, (std::vector<std::uint16_t>{14000, 14001, 14003}));
}

TEST_F(Session, showsThatItWaits) {
    TestServer server(Way::inProcess, [](CommObject& client) {
        ReceivedVerb verb;
        (void)client.receiveVerb(verb);
    });
    const auto session = make();
    ASSERT_EQ(session->open(), Rc());
    EXPECT_EQ(session->waitingSince(), 0);
    std::thread other([&] {
        while (session->waitingSince() == 0) std::this_thread::yield();
        session->abort();
    });
    ReceivedVerb verb;
    EXPECT_EQ(session->receiveVerb(verb), rc::commAborted);
    other.join();
    EXPECT_EQ(session->waitingSince(), 0);
}

// --- Attributes ---

// Every attribute keeps its own value.
TEST_F(Session, attributesAreFoundByTheirNumbers) {
    const auto owner = new_SessionObject(set_);
    SessionObject& session = *owner;
    constexpr int last = 140;
    const auto value = [](int id) { return static_cast<std::uint8_t>(id % 100 + 3); };
    const auto isShared = [](int id) { return id == 5 || id == 8 || id == 38 || id == 39 || id == 75; };
    const auto label = [](int id) { return u"t" + toUtf16(std::to_string(id)); };
    for (int id = 0; id < last; ++id) {
        sessSetUint8(session, id, value(id));
        sessSetUint16(session, id, value(id));
        sessSetUint32(session, id, value(id));
        sessSetUint64(session, id, value(id));
        if (!isShared(id)) sessSetString(session, id, label(id));
    }
    int numbers = 0, texts = 0;
    for (int id = 0; id < last; ++id) {
        if (id == 23 || id == 31 || id == 32 || id == 36) continue;  // flags, and the session's own state
        const std::uint64_t found[] = {sessGetUint8(session, id), sessGetUint16(session, id),
                                       sessGetUint32(session, id), sessGetUint64(session, id)};
        const std::uint64_t none[] = {0xFF, 0xFFFF, 0xFFFFFFFF, ~std::uint64_t{0}};
        for (int i = 0; i < 4; ++i) {
            if (found[i] == none[i]) continue;
            EXPECT_EQ(found[i], value(id)) << id;
            ++numbers;
        }
        if (sessGetString(session, id) == label(id)) ++texts;
    }
    EXPECT_EQ(numbers, 54);
    EXPECT_EQ(texts, 23);
}

TEST_F(Session, namesFollowEachOther) {
    const auto owner = new_SessionObject(set_);
    SessionObject& session = *owner;
    sessSetString(session, 5, u"FRIDA");
    EXPECT_EQ(sessGetString(session, 38), u"FRIDA");
    sessSetString(session, 75, u"FRIDA");
    EXPECT_EQ(sessGetString(session, 75), u"");
    EXPECT_EQ(sessGetBool(session, 73), 0u);
    sessSetString(session, 75, u"DIEGO");
    EXPECT_EQ(sessGetBool(session, 73), 1u);
    EXPECT_EQ(sessGetString(session, 5), u"FRIDA");
    sessSetBool(session, 74, 1);
    EXPECT_EQ(sessGetString(session, 5), u"DIEGO");
    EXPECT_EQ(sessGetString(session, 38), u"DIEGO");
    EXPECT_EQ(sessGetString(session, 76), u"FRIDA");

    sessSetString(session, 8, std::u16string(64, u'a'));
    sessSetString(session, 8, std::u16string(65, u'b'));
    EXPECT_EQ(sessGetString(session, 8), std::u16string(64, u'a'));
    EXPECT_EQ(sessGetString(session, 39), std::u16string(64, u'a'));

    sessSetString(session, 34, u"SERVER1");
    EXPECT_EQ(sessGetString(session, 124), u"SERVER1");

    const auto twin = new_SessionObject(set_);
    sessSetOpenInfo(*twin, sessGetOpenInfo(session));
    EXPECT_EQ(sessGetString(*twin, 75), u"DIEGO");
    EXPECT_EQ(sessGetBool(*twin, 73), 1u);
    EXPECT_EQ(sessGetBool(*twin, 74), 0u);
}

TEST_F(Session, functionsNeedEverybodyOnTheWay) {
    using enum ServerFunction;
    const auto owner = new_SessionObject(set_);
    SessionObject& session = *owner;
    session.attr.serverFunctions = {archiveRetention, version5_3, version6_1};
    session.attr.agentFunctions = {version5_1, version6_1};
    struct {
        SessionMode mode;
        ServerFunction function;
        bool has;
        int rc;
    } const cases[] = {
        {SessionMode::direct, version5_3, true, 994},        {SessionMode::direct, version5_1, false, 996},
        {SessionMode::lanFree, version6_1, true, 995},       {SessionMode::lanFree, version5_1, false, 996},
        {SessionMode::lanFree, version5_3, false, 997},      {SessionMode::lanFree, nas, false, 998},
        {SessionMode::lanFree, archiveRetention, true, 994},
    };
    for (const auto& c : cases) {
        session.attr.mode = c.mode;
        EXPECT_EQ(sessTestFuncMap(session, c.function), c.has) << functionName(c.function);
        EXPECT_EQ(sessFuncNotSupportedRc(session, c.function), Rc(c.rc)) << functionName(c.function);
    }
}

TEST_F(Session, theServerNamesItsEvents) {
    const auto session = new_SessionObject(set_);
    std::vector<std::uint8_t> vector(125, 0xFF);
    vector[1] = 0x40;
    sessSetEventVector(*session, vector);
    for (const auto& [message, wanted] : std::initializer_list<std::pair<std::uint32_t, bool>>{
             {13999, false}, {14000, true}, {14008, false}, {14009, true}, {14999, true}, {15000, false}})
        EXPECT_EQ(sessTestEventVector(*session, message), wanted) << message;
    vector.pop_back();
    sessSetEventVector(*session, vector);
    EXPECT_FALSE(sessTestEventVector(*session, 14000));
}

}  // namespace
}  // namespace zar
