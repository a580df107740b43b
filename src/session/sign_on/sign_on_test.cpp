#include "session/sign_on/sign_on.h"

#include <gtest/gtest.h>

#include "base/current.h"
#include "base/text/strings.h"
#include "base/threads/shutdown.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "options/policy/policy_object.h"
#include "options/server_options.h"
#include "session/codes.h"
#include "session/conversation/server_settings.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/sign_on/authentication.h"
#include "session/sign_on/password_change.h"
#include "session/sign_on/password_utilities.h"
#include "session/test_peer.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"
#include "system/codes.h"

namespace zar {
namespace {

class SignOn : public testing::Test {
protected:
    ~SignOn() override { clearTestFlags(); }

    TestProcess process_;
    TestPrompts people_;
};

// Every server from the oldest to the newest, each with its own form of the sign-on.
TEST_F(SignOn, worksWithServersOfEveryAge) {
    using enum ServerFunction;
    const std::vector<ServerFunctions> servers = {
        {},
        {extendedData, version3},
        {extendedData, version3, version3_5, dbServer},
        {extendedData, version3, version3_5, dbServer, version5_1, signOnEnhanced2, version6_2},
        {extendedData, version3, version3_5, dbServer, version5_1, signOnEnhanced2, version6_2, aes,
         version6_3, version7_1},
    };
    for (const ServerFunctions& functions : servers)
        for (const std::uint8_t charSet : {CS_ASCII, CS_EBCDIC})
            for (const std::uint8_t authentication : {0, 1, 2}) {
                TestPeer peer;
                peer.functions = functions;
                peer.charSet = charSet;
                peer.authentication = authentication;
                const auto session = peer.session();
                ASSERT_EQ(OpenSess(*session), Rc()) << BytesToHexStr(functions.bytes) << int{authentication};
                EXPECT_TRUE(session->isSignedOn());
                EXPECT_EQ(session->attr.serverName, u"PEER");
                EXPECT_EQ(session->attr.sessionKeyEstablished, authentication == 1);
                EXPECT_EQ(session->attr.txnGroupLimit, 256);
            }
}

TEST_F(SignOn, aWrongPasswordIsAskedForThreeTimes) {
    TestPeer peer;
    clientOptions options = peer.options();
    options.password.clear();
    people_.passwords = {"wrong", "worse", "worst", "secret"};
    const auto session = peer.session(options);
    EXPECT_EQ(OpenSess(*session), rc::authenticationFailure);
    EXPECT_EQ(people_.asked, 3);
    EXPECT_EQ(std::ranges::count(people_.notices, SessionNotice::wrongPassword), 3);
    EXPECT_EQ(session->state(), sInit);
    EXPECT_TRUE(session->attr.password.empty());

    EXPECT_EQ(OpenSess(*session), Rc());  // the fourth one is right
    session->attr.noPasswordRetry = true;
    EXPECT_EQ(session->close(), Rc());
    session->attr.password = Secret("wrong");
    people_.asked = 0;
    people_.passwords = {"secret"};
    EXPECT_EQ(OpenSess(*session), rc::authenticationFailure);
    EXPECT_EQ(people_.asked, 0);
}

TEST_F(SignOn, aUserIdProvesItselfBesideTheNode) {
    TestPeer peer;
    clientOptions options = peer.options();
    options.password.clear();
    people_.userId = u"admin";
    people_.passwords = {"secret"};
    const auto session = peer.session(options);
    session->attr.signOnWithUserId = session->attr.interactive = true;
    ASSERT_EQ(OpenSess(*session), Rc());
    EXPECT_EQ(session->attr.userId, u"ADMIN");
    EXPECT_EQ(session->attr.authentication, 2);  // the user, not the node
    EXPECT_EQ(people_.asked, 1);

    peer.userIdVerdict = 4;  // locked
    EXPECT_EQ(session->close(), Rc());
    EXPECT_TRUE(OpenSess(*session).failed());
}

// Whoever poses as the server learns nothing, and is never taken for it.
TEST_F(SignOn, aServerThatDoesNotKnowThePasswordIsRefused) {
    for (const bool newest : {false, true}) {
        TestPeer peer;
        if (!newest) peer.functions = {ServerFunction::extendedData};  // DES, one part
        clientOptions options = peer.options();
        peer.password = "another";
        const auto session = peer.session(options);
        session->attr.noPasswordRetry = true;
        EXPECT_EQ(OpenSess(*session), rc::authenticationFailure);
        EXPECT_FALSE(session->attr.sessionKeyEstablished);
    }
}

// Whoever takes the place of a server that was there may say that he is an older one, or asks for nothing.
TEST_F(SignOn, whoHasAgreedOnAStrongProofDoesNotGoBack) {
    PasswordFile store(u"C:\\");
    const Present<PasswordFile> present(store);
    TestPeer peer(Way::tcp);
    const ServerFunctions older = peer.functions;
    clientOptions options = peer.options();
    options.passwordAccess = PasswordAccess::generate;
    people_.passwords = {"secret"};
    ASSERT_EQ(OpenSess(*peer.session(options)), Rc());  // an older one is as good as ever
    peer.functions.set(verb::saltedKeys);
    ASSERT_EQ(OpenSess(*peer.session(options)), Rc());
    EXPECT_EQ(people_.asked, 1);

    peer.forget();
    const auto signOn = [&] { return OpenSess(*peer.session(options)); };
    peer.functions = older;
    EXPECT_EQ(signOn(), rc::serverUnproven);
    peer.functions.set(verb::saltedKeys);
    for (const std::uint8_t authentication : {0, 2}) {
        peer.authentication = authentication;
        options.sslRequired = SslRequired::no;
        EXPECT_EQ(signOn(), rc::serverUnproven) << int{authentication};
    }
    EXPECT_EQ(peer.count("SignOnAuthEx") + peer.count("SignOnSimpleAuth"), 0);
    peer.authentication = 1;
    peer.salt = {1, 2, 3};  // its folder was made anew
    EXPECT_EQ(signOn(), Rc());
}

TEST_F(SignOn, aPeerThatVanishesIsNeverSignedOnTo) {
    TestPeer peer;
    ASSERT_EQ(OpenSess(*peer.session()), Rc());
    const int steps = static_cast<int>(peer.received().size());
    EXPECT_GE(steps, 5);
    for (int step = 1; step <= steps; ++step) {
        peer.vanishesAt = step;
        const auto session = peer.session();
        const Rc rc = OpenSess(*session);
        EXPECT_TRUE(isCommFailure(rc)) << "at verb " << step << " rc " << rc.number();
        EXPECT_EQ(session->state(), sInit);
        peer.vanishesAt = 0;
        EXPECT_EQ(OpenSess(*session), Rc());
    }
}

TEST_F(SignOn, nonsenseEndsTheSignOnAndTheNextOneWorks) {
    struct {
        const char* what;
        std::function<void(TestPeer&)> spoil;
    } const cases[] = {
        {"another verb",
         [](TestPeer& peer) {
             peer.on<verb::Identify>(
                 [](TestPeer::Client& c, const ReceivedVerb&) { return send(c.connection, verb::Ping()); });
         }},
        {"a field outside the verb",
         [](TestPeer& peer) {
             peer.on<verb::Identify>([](TestPeer::Client& c, const ReceivedVerb&) {
                 BufferLease buffer = c.connection.getBuffer();
                 verb::IdentifyResp answer;
                 answer.serverName = std::string_view("PEER");
                 if (Rc rc = writeVerb(answer, buffer.room()); rc.failed()) return rc;
                 buffer.room()[13] = 0x7F;  // the name's offset
                 return c.connection.sendVerb(std::move(buffer));
             });
         }},
        {"tokens of another length",
         [](TestPeer& peer) {
             peer.on<verb::SignOnAuthEx>([](TestPeer::Client& c, const ReceivedVerb&) {
                 const std::uint8_t bytes[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16};
                 verb::SignOnAuthEx answer;
                 answer.authMsgNode = answer.authMsgUserid = bytes;
                 return send(c.connection, answer);
             });
         }},
        {"a question for the password",
         [](TestPeer& peer) {
             peer.on<verb::Identify>([](TestPeer::Client& c, const ReceivedVerb&) {
                 return send(c.connection, verb::GetClientInfo());
             });
         }},
        {"no verdict",
         [](TestPeer& peer) {
             peer.on<verb::SignOnAuthEx>([](TestPeer::Client& c, const ReceivedVerb&) {
                 return send(c.connection, verb::BeginTxn());
             });
         }},
    };
    for (const auto& c : cases) {
        TestPeer bad(Way::tcp), good;
        c.spoil(bad);
        const auto session = bad.session();
        session->attr.noPasswordRetry = true;
        EXPECT_TRUE(OpenSess(*session).failed()) << c.what;
        EXPECT_FALSE(session->isSignedOn()) << c.what;
        EXPECT_EQ(bad.count("GetClientInfoResp"), 0) << c.what;
        EXPECT_EQ(OpenSess(*good.session()), Rc()) << c.what;
    }
}

TEST_F(SignOn, theServersResultsEndInTheirCodes) {
    struct {
        std::uint8_t code;
        int rc;
    } const cases[] = {{3, 53}, {10, 60}, {19, 0}, {21, 71}};
    for (const auto& c : cases) {
        TestPeer peer;
        peer.signOnResult = c.code;
        const auto session = peer.session();
        EXPECT_EQ(OpenSess(*session), Rc(c.rc)) << int{c.code};
        EXPECT_EQ(session->attr.toldToReconnect, c.code == 19);
    }
}

TEST_F(SignOn, tlsIsUsedWhereItIsRequired) {
    TestPeer plain(Way::tcp), safe(Way::tls);
    const auto openWith = [](TestPeer& peer, std::uint8_t authentication, SslRequired required) {
        peer.authentication = authentication;
        clientOptions options = peer.options();
        options.sslRequired = required;
        options.configDir = u"C:\\";
        const auto session = peer.session(options);
        return OpenSess(*session);
    };
    EXPECT_EQ(openWith(plain, 1, SslRequired::byDefault), Rc());
    EXPECT_EQ(openWith(plain, 1, SslRequired::yes), rc::tlsRequired);
    EXPECT_EQ(openWith(plain, 2, SslRequired::byDefault),
              rc::tlsRequired);  // the password itself would travel
    EXPECT_EQ(openWith(plain, 2, SslRequired::no), Rc());
}

TEST_F(SignOn, passwordsStayOutOfTraces) {
    process_.machine.write("trace/none", "");
    Trace trace(ProgramType::backup);
    const Present<Trace> present(trace);
    ASSERT_EQ(traceOpen("C:\\trace\\all.txt"), Rc());
    ASSERT_EQ(traceSetFlags("ALL"), Rc());
    for (const std::uint8_t authentication : {1, 2}) {
        TestPeer peer;
        peer.password = "PlantedSecret42";
        peer.authentication = authentication;
        const auto session = peer.session();
        ASSERT_EQ(OpenSess(*session), Rc());
        EXPECT_EQ(cuUpdatePassword(*session, Secret("FreshSecret43")), Rc());
    }
    traceClose();
    const std::string text = process_.machine.read("trace/all.txt");
    EXPECT_NE(text.find("SignOnEnhanced2"), std::string::npos) << text.substr(0, 2000);
    for (const std::string_view secret :
         {"PlantedSecret42", "FreshSecret43", "PLANTEDSECRET42", "FRESHSECRET43", "506C616E746564",
          "504C414E544544", "4672657368536563"})
        EXPECT_EQ(text.find(secret), std::string::npos) << secret;
}

// --- Settings of the server ---

TEST_F(SignOn, aCheckedSessionKnowsPolicyAndOptions) {
    TestPeer peer;
    std::vector<std::uint8_t> items(200);
    ByteWriter out(items);
    ASSERT_TRUE(optPutSenItem(out, {OptionId::compression, false, u"YES"}));
    items.resize(out.position());
    peer.optionData = {items};
    const auto session = peer.session();
    ASSERT_EQ(checkSession(*session, CheckFor::options), Rc());
    EXPECT_TRUE(session->options()->compression);
    const PolicySetPtr policy = session->policy->psqGetPolicySet();
    ASSERT_TRUE(policy);
    EXPECT_EQ(policy->domainName, u"STANDARD");

    // A live session is pinged at most, and not opened again.
    peer.forget();
    EXPECT_EQ(checkSession(*session), Rc());
    for (const std::string& verb : peer.received()) EXPECT_EQ(verb, "Ping");
}

// A test that sends without end would be one, too.
TEST_F(SignOn, nobodyIsHeardOutWithoutEnd) {
    const auto itemOf = [](std::size_t size) {
        std::vector<std::uint8_t> item(size + 100);
        ByteWriter out(item);
        EXPECT_TRUE(optPutSenItem(out, {OptionId::compression, false, std::u16string(size, u'x')}));
        item.resize(out.position());
        return item;
    };
    TestPeer peer;
    const auto session = peer.session();
    ASSERT_EQ(OpenSess(*session), Rc());
    peer.optionData.assign(2200, itemOf(8000));
    EXPECT_EQ(optSenQuery(*session), rc::outOfSequence);
    peer.server().waitUntilServed(1);  // it may still read what comes next

    const auto other = peer.session();
    ASSERT_EQ(OpenSess(*other), Rc());
    peer.optionData.assign(12'000, itemOf(1));
    Shutdown shutdown;
    const Present<Shutdown> present(shutdown);
    const StopAtInterrupt work([] {});
    ASSERT_TRUE(shutdown.askWork());
    EXPECT_EQ(optSenQuery(*other), rc::commEnded);
}

}  // namespace
}  // namespace zar
