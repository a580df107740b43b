#include "vserver/virtual_server.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <optional>
#include <thread>
#include <vector>

#include "base/codes.h"
#include "base/text/hex_text.h"
#include "base/trace/trace.h"
#include "session/session.h"
#include "session/sign_on/password_cipher.h"
#include "session/sign_on/sign_on.h"
#include "session/test_server.h"
#include "settings/client_options.h"
#include "vserver/lan_free_codec.h"
#include "vserver/object_set_codec.h"
#include "vserver/sign_on_codec.h"
#include "wire/all_verbs.h"
#include "wire/catalogue.h"
#include "wire/test_verbs.h"

namespace zar {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr std::string_view password = "Sesame-Sesame-42";

// Lets in whoever knows the password.
class TestPolicy : public SignOnPolicy {
public:
    void identify(verb::IdentifyResp& identity) override {
        identity.funcMap = virtualServerFunctions;
        identity.serverName = std::string_view("TEST");
    }
    void admit(const ClientFacts&, verb::SignOnResp& answer, verb::SignOnEResp&) override {
        answer.authentication = 1;
        answer.txnGroupLimit = 40;
    }
    Secret passwordKey(const ClientFacts&, std::uint8_t cipherType) override {
        Rc rc;
        Secret key;
        const std::unique_ptr<Crypto> crypto = new_Crypto(cipherType, rc);
        EXPECT_EQ(zar::passwordKey(*crypto, Secret(password), CS_ASCII, KeyType::authentication, key), Rc());
        return key;
    }
    dsDate signedOn(const ClientFacts&) override { return dsDate(2026, 1, 2); }
};

void echo(QzcVirtualServerSession& session) {
    ReceivedVerb verb;
    while (session.receiveVerb(verb).ok())
        if (session.sendVerb(verb.take()).failed()) return;
}

class VirtualServer : public testing::Test {
protected:
    VirtualServer() { EXPECT_EQ(server_.addMode({u"VS_Echo", "echo", echo}), Rc()); }

    static Rc open(CommObject& client, std::u16string_view listener) {
        CommInfo info;
        info.method = CommMethod::tsMem;
        info.listenerName = listener;
        return client.open(info);
    }
    static Rc ping(CommObject& client) {
        Received<verb::Ping> answer;
        return ask(client, verb::Ping(), answer);
    }

    TestProcess process_;
    VirtualServerHost server_;
};

}  // namespace

TEST_F(VirtualServer, startsWithTheFirstSessionAndOnlyOnce) {
    EXPECT_FALSE(server_.ccIsVirtualServerRunning());
    server_.ccCheckStopVirtualServer();
    CommObject client;
    EXPECT_EQ(open(client, u"VS_Unknown"), rc::refused);
    ASSERT_EQ(open(client, u"VS_Echo"), Rc());
    EXPECT_TRUE(server_.ccCheckStartVirtualServer());
    EXPECT_EQ(ping(client), Rc());

    EXPECT_EQ(server_.addMode({u"VS_Echo", "other", echo}), rc::alreadyExists);
    ASSERT_EQ(server_.addMode({u"VS_Later", "later", echo}), Rc());
    CommObject later;
    ASSERT_EQ(open(later, u"VS_Later"), Rc());
    EXPECT_EQ(ping(later), Rc());
}

TEST_F(VirtualServer, aTakenNameStartsNoMode) {
    AcceptorObj other([](CommObject&) {});
    ASSERT_EQ(other.acceptorInit(ListenInfo::inProcess(u"VS_LQMode")), Rc());
    EXPECT_FALSE(server_.ccCheckStartVirtualServer());
    EXPECT_FALSE(server_.ccIsVirtualServerRunning());
    other.acceptorTerm();
    EXPECT_TRUE(server_.ccCheckStartVirtualServer());
}

TEST_F(VirtualServer, stopsWithSessionsOpenAndStartsAgain) {
    Usage before;
    for (int round = 0; round < 110; ++round) {
        CommObject silent, busy;
        ASSERT_EQ(open(silent, u"VS_Echo"), Rc());
        ASSERT_EQ(open(busy, u"VS_Echo"), Rc());
        std::atomic<bool> speaking{false};
        std::thread client([&] {
            while (ping(busy).ok()) speaking = true;
        });
        while (!speaking) std::this_thread::yield();
        server_.ccCheckStopVirtualServer();
        EXPECT_FALSE(server_.ccIsVirtualServerRunning());
        client.join();
        if (round == 10) before = Usage::now();
    }
    const Usage after = Usage::backTo(before);
    EXPECT_LE(after.threads, before.threads);
    EXPECT_LE(after.descriptors, before.descriptors);
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
    EXPECT_LE(after.memory, before.memory + 8192);
#endif
}

TEST_F(VirtualServer, passesEveryVerbUnchanged) {
    CommObject client;
    ASSERT_EQ(open(client, u"VS_Echo"), Rc());
    client.largeVerbs = true;
    verb::All::forEach([&]<class Verb> {
        if constexpr (Verb::code != verb::CRC::code) {  // the connection's own
            for (std::uint32_t seed = 0; seed < 20; ++seed) {
                RandomVerb random(seed);
                BufferLease buffer = client.getBuffer();
                ASSERT_EQ(writeVerb(random.make<Verb>(), buffer.room(), TextRules().with(Unicode::yes)),
                          Rc());
                const ByteView sent = VerbView::of(buffer.room())->bytes();
                const std::vector<std::uint8_t> copy(sent.begin(), sent.end());
                ASSERT_EQ(client.sendVerb(std::move(buffer)), Rc());
                ReceivedVerb answer;
                ASSERT_EQ(client.receiveVerb(answer), Rc()) << trVerbName(Verb::code);
                ASSERT_TRUE(std::ranges::equal(answer.view().bytes(), copy)) << trVerbName(Verb::code);
            }
        }
    });
}

// --- What comes from outside ---

namespace {

template <class Verb>
void use(const Parsed<Verb>& request) {
    static thread_local std::vector<std::uint8_t> room(1 << 18);
    (void)writeVerb(*request, room, request.rules);  // goes through every name
}
template <class Verb>
void tryOne(const QzcVirtualServerSession& session, const ReceivedVerb& verb,
            const RequestParser<Verb>& parse) {
    Parsed<Verb> request;
    if (verb.is<Verb>() && parse(session, verb, request).ok()) use(request);
}
template <class Verb, auto decides>
void tryOne(const QzcVirtualServerSession& session, const ReceivedVerb& verb,
            const ObjectSetParser<Verb, decides>& parse) {
    Parsed<Verb> request;
    if (verb.is<Verb>() && parse(session, verb, request).ok()) use(request);
}
template <class... Operations>
void tryAll(const QzcVirtualServerSession& session, const ReceivedVerb& verb,
            const Operations&... operations) {
    (tryOne(session, verb, operations), ...);
}

// Reads each verb with the operation that is made for it, and answers with a Ping.
void readEverything(QzcVirtualServerSession& session) {
    ReceivedVerb verb;
    while (session.receiveVerb(verb).ok()) {
        tryAll(session, verb, vscuGetSignOnEnhanced, vscuGetCSQryPending, vscuGetProxyNodeBegin,
               vscuGetProxyNodeQry, vscuGetRegisterCad, vscuGetObjectSetFsQueryRequest);
        Parsed<verb::SignOn> signOn;
        Parsed<verb::ObjectNoQueryRestore> restore;
        Parsed<verb::AdmCmd> command;
        Secret text;
        InsertBinding binding;
        RestartInfo info;
        (void)vscuGetSignOn(session, verb, signOn);
        (void)vscuGetObjectNoQueryRestoreRequest(session, verb, restore);
        (void)vscuGetAdmCmd(session, verb, command, text);
        (void)vscuReadMCFromVerb(session, verb, nullptr, binding);
        (void)vscuReadRestInfoFromVerb(verb, info);
        (void)vscuInsertRestInfoIntoVerb(session, verb, {1, u"agent", false});
        if (vscuSendPingResp(session).failed()) return;
    }
}

// Sound verbs and what becomes of them on a bad way.
class Mutations {
public:
    explicit Mutations(std::uint32_t seed) : random_(seed) {
        verb::All::forEach([&]<class Verb> {
            for (int form = 0; form < 3; ++form) any_.push_back(sound<Verb>());
        });
        signOn_ = {sound<verb::Identify>(), sound<verb::SignOn>(), sound<verb::SignOnEnhanced>(),
                   sound<verb::SignOnAuthEx>(), sound<verb::SignOnAuthEx>()};
    }
    std::uint32_t below(std::uint32_t limit) { return random_.below(limit); }

    // Hands over one verb with up to seven bytes changed, mostly in its fixed part.
    bool give(BufferTransport& line, const std::vector<std::uint8_t>& verb, bool& announcesAnother) {
        BufferLease buffer = line.pool()->borrow();
        if (!buffer) return false;
        std::memcpy(buffer.room().data(), verb.data(), verb.size());
        const auto size = static_cast<std::uint32_t>(verb.size());
        for (std::uint32_t hits = below(8); hits > 0; --hits) {
            const std::uint32_t first = below(400) == 0 ? 0 : std::min(size - 1, 4u);
            const std::uint32_t end = below(3) == 0 ? size : std::min(size, 64u);
            buffer.room()[first + below(end - first)] =
                static_cast<std::uint8_t>(below(3) == 0 ? 0xFF : below(256));
        }
        const std::optional<VerbView> view = VerbView::of(buffer.room());
        announcesAnother = view && view->is<verb::CRC>();
        return line.give(std::move(buffer), size).ok();
    }
    const std::vector<std::uint8_t>& any() { return any_[below(static_cast<std::uint32_t>(any_.size()))]; }
    const std::vector<std::vector<std::uint8_t>>& signOn() const { return signOn_; }

private:
    template <class Verb>
    std::vector<std::uint8_t> sound() {
        std::vector<std::uint8_t> room(1 << 16);
        EXPECT_EQ(writeVerb(random_.make<Verb>(), room), Rc());
        room.resize(VerbView::of(room)->size());
        return room;
    }

    RandomVerb random_;
    std::vector<std::vector<std::uint8_t>> any_, signOn_;
};

}  // namespace

// Each verb gets an answer or an ended session. Some clients vanish in the middle.
TEST_F(VirtualServer, survivesWhateverClientsSend) {
    TestPolicy policy;
    const auto signOn = [&](QzcVirtualServerSession& session) {
        (void)signOnClient(session.line(), policy, session.signedOn);
    };
    ASSERT_EQ(server_.addMode({u"VS_Reader", "reader", readEverything}), Rc());
    ASSERT_EQ(server_.addMode({u"VS_SignOn", "sign-on", signOn}), Rc());
    ASSERT_TRUE(server_.ccCheckStartVirtualServer());
    Usage stopped = Usage::now();
    --stopped.threads;

    Mutations mutations(11u + static_cast<unsigned>(GTEST_FLAG_GET(random_seed)));
    std::size_t sent = 0;
    const auto until = Clock::now() + 4s;
    while (sent < 1'000'000 && Clock::now() < until) {
        std::unique_ptr<Transport> client;
        bool announcesAnother = false;
        ASSERT_EQ(process_.listeners.open(u"VS_SignOn", 17, client), Rc());
        for (const auto& verb : mutations.signOn()) {
            if (mutations.below(5) == 0 || !mutations.give(*client->buffers(), verb, announcesAnother)) break;
            ++sent;
        }

        ASSERT_EQ(process_.listeners.open(u"VS_Reader", 17, client), Rc());
        BufferTransport& line = *client->buffers();
        BufferLease answer;
        bool open = true;
        while (open && mutations.below(1000) != 0) {
            int awaited = 0;
            for (int ahead = 0; open && ahead < 7; ++ahead) {
                open = mutations.give(line, mutations.any(), announcesAnother);
                awaited += !announcesAnother;
                ++sent;
            }
            for (; open && awaited > 0; --awaited) open = line.take(answer).ok();
        }
    }
    server_.ccCheckStopVirtualServer();
    EXPECT_LE(Usage::backTo(stopped).threads, stopped.threads);
    RecordProperty("verbs", std::to_string(sent));
}

// --- The engine's own client ---

TEST_F(VirtualServer, servesTheEnginesClientAndShowsNoSecret) {
    constexpr std::string_view command = "update node frida Open-Sesame";
    Trace trace(ProgramType::backup);
    const Present<Trace> present(trace);
    ASSERT_EQ(traceOpen("C:\\trace.txt"), Rc());
    ASSERT_EQ(traceSetFlags("ALL", true), Rc());

    TestPolicy policy;
    std::string heard;
    ASSERT_EQ(server_.addMode({u"", "unnamed",
                               [&](QzcVirtualServerSession& session) {
                                   ReceivedVerb verb;
                                   Parsed<verb::AdmCmd> request;
                                   Secret text;
                                   ASSERT_EQ(signOnClient(session.line(), policy, session.signedOn), Rc());
                                   session.commandsEnciphered = true;
                                   ASSERT_EQ(session.receiveVerb(verb), Rc());
                                   ASSERT_EQ(vscuGetAdmCmd(session, verb, request, text), Rc());
                                   heard = text.reveal().substr(0, command.size());
                                   ASSERT_EQ(vscuSendAdmCmdResp(session, u"done"), Rc());
                                   ASSERT_EQ(vscuSendAdmCmdResp(session, std::uint16_t{0}), Rc());
                                   (void)session.receiveVerb(verb);
                               }}),
              Rc());
    ASSERT_TRUE(server_.ccCheckStartVirtualServer());

    clientOptions options;
    options.commMethod = CommMethod::tsMem;
    options.nodeName = u"FRIDA";
    options.password = Secret(password);
    const auto client = new_SessionObject(std::make_shared<OptionSet>(options));
    ASSERT_EQ(OpenSess(*client), Rc());
    const std::string key(client->attr.sessionKey.reveal());
    ASSERT_FALSE(key.empty());

    Secret enciphered;
    ASSERT_EQ(sessionCipher(CipherMode::encrypt, client->attr.cipherType, client->attr.sessionKey,
                            Secret(command).revealBytes(), enciphered),
              Rc());
    verb::AdmCmd question;
    question.command = enciphered;
    Received<verb::AdmCmdResp> answer;
    ASSERT_EQ(ask(*client, question, answer), Rc());
    EXPECT_EQ(answer->piece.size(), 3u + 4);
    ASSERT_EQ(receive(*client, answer), Rc());
    EXPECT_EQ(answer->piece.front(), 255);
    EXPECT_EQ(heard, command);
    server_.ccCheckStopVirtualServer();

    traceClose();
    clearTraceClasses();
    const std::string written = process_.machine.read("trace.txt");
    EXPECT_NE(written.find("AdmCmdResp"), std::string::npos);
    for (const std::string_view secret :
         {std::string_view("esame"), std::string_view("ESAME"), command, std::string_view(key)}) {
        EXPECT_EQ(written.find(secret), std::string::npos);
        const std::span bytes(reinterpret_cast<const std::uint8_t*>(secret.data()), 4);
        EXPECT_EQ(written.find(pkHexFormat(bytes, HexMode::groups).substr(0, 8)), std::string::npos);
    }
}

}  // namespace zar
