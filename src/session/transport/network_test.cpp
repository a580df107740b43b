/*
 * Tests connections through sockets of this machine: opening them, ports in use, silent partners,
 * crowds of strangers, and TLS with its key database. The other side is a TestServer that runs a
 * function for each connection, an acceptor of the test's own, or a bare socket that does nothing
 * by itself. Certificates are made on the spot by Issued, with whatever flaw a case needs. The Tls
 * tests go mostly through the fixture's connect, which starts a server, opens a client and sends
 * one Ping, and whose outcome depends on the certificate, the address, port_ and proof_.
 */
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>
#include <sys/socket.h>

#include <array>
#include <atomic>
#include <chrono>
#include <memory>
#include <thread>
#include <vector>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/threads/shutdown.h"
#include "base/win32_rc.h"
#include "platform/network/test_port.h"
#include "platform/test_speed.h"
#include "session/codes.h"
#include "session/prompts.h"
#include "session/test_server.h"
#include "session/transport/key_database.h"
#include "session/transport/tcp_connect.h"
#include "session/transport/tls_identity.h"
#include "settings/client_options.h"
#include "wire/data_verbs.h"
#include "wire/server_verbs.h"
#include "wire/sign_on_verbs.h"

namespace zar {
namespace {

using namespace std::chrono_literals;
using winsock::Address;
using winsock::Family;
using winsock::SOCKET;

// A socket that nobody accepts on: once its queue is full, it answers no more,
// like a computer that is switched off.
class DeadServer {
public:
    DeadServer() : listener_(winsock::socket(Family::ipv4)) {
        EXPECT_EQ(winsock::bind(listener_, Address::loopback(Family::ipv4, 0)), 0);
        // The smallest queue, so that the few connections below are enough to fill it.
        EXPECT_EQ(winsock::listen(listener_, 0), 0);
        // The system has chosen the port, and only now is it known.
        EXPECT_EQ(winsock::getsockname(listener_, address), 0);
        // The sockets don't block, since those for which the queue has no room never get
        // connected. Each has 20 ms to take its place, and they stay open until the destructor,
        // because a closed one could make room again.
        for (int i = 0; i < 4; ++i) {
            const SOCKET filler = winsock::socket(Family::ipv4);
            (void)winsock::setNonBlocking(filler, true);
            (void)winsock::connect(filler, address);
            (void)winsock::waitReady(filler, winsock::Ready::toWrite, 20ms);
            fillers_.push_back(filler);
        }
    }
    ~DeadServer() {
        for (const SOCKET filler : fillers_) (void)winsock::closesocket(filler);
        (void)winsock::closesocket(listener_);
    }

    Address address;

private:
    SOCKET listener_;
    std::vector<SOCKET> fillers_;
};

TEST(Network, aDeadAddressCostsAMoment) {
    TestProcess process;
    TestServer server(Way::tcp, [](CommObject&) {});
    const DeadServer dead;
    // The only address that works comes last, behind one that is silent and an IPv6 port that this
    // test doesn't serve.
    const std::vector<Address> addresses = {dead.address, Address::loopback(Family::ipv6, 9),
                                            Address::loopback(Family::ipv4, server.acceptor.port())};
    // Linux by itself goes on trying a silent address for about two minutes, so connectToAny has
    // to move on by its own means to stay below 30 seconds.
    EXPECT_TRUE(canTakeLessThan(30s, [&] {
        const SOCKET socket = connectToAny(addresses, TcpInfo());
        ASSERT_NE(socket, winsock::INVALID_SOCKET);
        Address peer;
        EXPECT_EQ(winsock::getpeername(socket, peer), 0);
        // Shows that the connection leads to the server and not to one of the addresses before it.
        EXPECT_EQ(peer.port, server.acceptor.port());
        (void)winsock::closesocket(socket);
    }));
}

// An open that waits can be ended, and keeps nobody else from opening.
TEST(Network, opensDoNotWaitForEachOther) {
    TestProcess process;
    TestServer server(Way::tcp, [](CommObject&) {});
    const DeadServer dead;
    EXPECT_TRUE(canTakeLessThan(30s, [&] {
        CommObject stuck;
        std::atomic<bool> ended{false};
        // Needs a thread of its own, as this open hangs. The result must be commAborted: a timeout
        // or a refusal would mean that it ended without the abort.
        std::thread waiting([&] {
            CommInfo info;
            info.tcp.serverAddress = "127.0.0.1";
            info.tcp.port = dead.address.port;
            EXPECT_EQ(stuck.open(info), rc::commAborted);
            ended = true;
        });
        // If an open held a lock that others need, the first of these would hang as long as the
        // stuck one.
        for (int i = 0; i < 100; ++i) {
            CommObject client;
            EXPECT_EQ(client.open(server.info()), Rc());
        }
        for (; !ended; std::this_thread::yield()) stuck.abort();  // it may not have begun yet
        waiting.join();
    }));
}

TEST(Network, failedOpensSayWhy) {
    TestProcess process;
    // Nobody listens there, and no other program gets it meanwhile.
    const winsock::KeptPort port;
    CommInfo info;
    info.tcp.serverAddress = "127.0.0.1";
    info.tcp.port = port.number();
    CommObject client;
    const Usage before = Usage::now();
    for (int i = 0; i < 1000; ++i) ASSERT_EQ(client.open(info), rc::connectionClosed);
    // A descriptor lost in each failed open would show here as a thousand more.
    EXPECT_EQ(Usage::now().descriptors, before.descriptors);
    const std::string shown = process.messages.shown();
    // Both searches find the same place if the message is there once. They would also agree if it
    // was missing, so the next line looks for the text.
    EXPECT_EQ(shown.find("KMQ5216I"), shown.rfind("KMQ5216I")) << shown;  // told once, not at each try
    EXPECT_TRUE(process.messages.shows("127.0.0.1, port " + std::to_string(port.number())));
    // The ending "invalid" is reserved for names that never resolve.
    info.tcp.serverAddress = "no-such-host.invalid";
    EXPECT_EQ(client.open(info), rc::serverNotResolved);
    info.tcp.serverAddress = "";
    EXPECT_EQ(client.open(info), rc::serverNotResolved);
}

TEST(Network, addressesAreNeverCut) {
    clientOptions options;
    CommInfo info;
    // 64 letters are the most that is taken. One more must fail, because a shortened name could be
    // that of another computer.
    const std::string name(64, 'a');
    EXPECT_EQ(setCommInfo(info, options, CommMethod::tcpip, false, {name, 0, {}}), Rc());
    EXPECT_EQ(info.tcp.serverAddress, name);
    EXPECT_EQ(setCommInfo(info, options, CommMethod::tcpip, false, {name + "b", 0, {}}),
              rc::invalidParameter);
    EXPECT_EQ(setCommInfo(info, options, static_cast<CommMethod>(4), false), rc::unknownCommMethod);
}

TEST(Network, aPortInUseIsRefusedOrTheNextOneTaken) {
    TestProcess process;
    const auto nobody = [](CommObject&) {};
    AcceptorObj first(nobody), second(nobody), third(nobody);
    ASSERT_EQ(first.acceptorInit(ListenInfo::tcp(0)), Rc());
    ListenInfo info = ListenInfo::tcp(first.port());
    // Without nextPorts a port in use ends in a failure.
    EXPECT_EQ(second.acceptorInit(info), rc::connectionClosed);
    if (first.port() < 32000) {
        info.nextPorts = true;
        EXPECT_EQ(third.acceptorInit(info), Rc());
        EXPECT_GT(third.port(), first.port());
        clientOptions options;
        // Only the options are given here: acceptorInit sets nextPorts itself and takes the port
        // to listen on from tcpClientPort.
        options.tcpClientPort = first.port();
        AcceptorObj fourth(nobody);
        EXPECT_EQ(fourth.acceptorInit(options, CommMethod::tcpip), Rc());
        EXPECT_GT(fourth.port(), first.port()) << "the server's port is none for those who listen";
    }
}

// --- TLS ---

struct Free {
    void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
    void operator()(X509* certificate) const { X509_free(certificate); }
    void operator()(BIO* bio) const { BIO_free(bio); }
};

// A certificate of any kind, signed by itself or by another one.
struct Issued {
    std::unique_ptr<EVP_PKEY, Free> key{EVP_EC_gen("P-256")};
    std::unique_ptr<X509, Free> certificate{X509_new()};

    struct Wish {
        std::string commonName = "server", alternatives = "";
        const Issued* issuer = nullptr;
        bool authority = false;
        int validDays = 1;
    };
    explicit Issued(const Wish& wish) {
        X509* made = certificate.get();
        // Key and certificate are made before the constructor's body runs, so a certificate
        // without an issuer can refer to itself here.
        const Issued& issuer = wish.issuer ? *wish.issuer : *this;
        // Shared by all certificates, so that two of the same issuer never have the same number.
        static long serial = 0;
        X509_set_version(made, X509_VERSION_3);
        ASN1_INTEGER_set(X509_get_serialNumber(made), ++serial);
        // Begins ten days ago, so that validDays = -1 gives a proper span from day -10 to day -1
        // that is simply over.
        X509_gmtime_adj(X509_getm_notBefore(made), -10L * 24 * 60 * 60);
        X509_gmtime_adj(X509_getm_notAfter(made), wish.validDays * 24L * 60 * 60);
        X509_set_pubkey(made, key.get());
        X509_NAME_add_entry_by_txt(X509_get_subject_name(made), "CN", MBSTRING_UTF8,
                                   reinterpret_cast<const unsigned char*>(wish.commonName.c_str()), -1, -1,
                                   0);
        // Has to follow the subject's name: with a certificate that signs itself this is the same
        // name, which would still be empty before.
        X509_set_issuer_name(made, X509_get_subject_name(issuer.certificate.get()));
        add(NID_basic_constraints, wish.authority ? "critical,CA:TRUE" : "CA:FALSE");
        if (!wish.alternatives.empty()) add(NID_subject_alt_name, wish.alternatives);
        // Comes last, since the signature covers the names, dates and extensions above. X509_sign
        // returns the signature's size, and 0 when it fails.
        EXPECT_GT(X509_sign(made, issuer.key.get(), EVP_sha256()), 0);
    }

    // Without a path for the key only the certificate is written, which is what a file of trusted
    // ones needs.
    void writeTo(std::u16string_view certificatePath, std::u16string_view keyPath = {}) const {
        const std::unique_ptr<BIO, Free> text(BIO_new(BIO_s_mem())), keyText(BIO_new(BIO_s_mem()));
        PEM_write_bio_X509(text.get(), certificate.get());
        PEM_write_bio_PrivateKey(keyText.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr);
        write(certificatePath, text.get());
        if (!keyPath.empty()) write(keyPath, keyText.get());
    }

private:
    void add(int kind, const std::string& value) {
        X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, nullptr, kind, value.c_str());
        ASSERT_NE(extension, nullptr) << value;
        X509_add_ext(certificate.get(), extension, -1);
        // X509_add_ext has put a copy into the certificate, so this one still has to be freed.
        X509_EXTENSION_free(extension);
    }
    static void write(std::u16string_view path, BIO* text) {
        char* data = nullptr;
        const long size = BIO_get_mem_data(text, &data);
        EXPECT_EQ(replaceFile(path, std::string_view(data, static_cast<std::size_t>(size))), Rc());
    }
};

// --- Patience ---

// A server that hangs stays connected, and new connections still reach its queue.
TEST(Network, aSilentServerIsWaitedForWhileItGreetsOthers) {
    TestProcess process;
    // Atomic, because the test and the server's connections use them from different threads.
    std::atomic<bool> hangs{false}, released{false};
    TestServer server(Way::tcp, [&](CommObject& client) {
        ReceivedVerb verb;
        while (client.receiveVerb(verb).ok()) {
            // The Ping never gets an answer: it takes the other branch and keeps its connection
            // there until released is set. An Identify is answered as long as hangs is false.
            if (verb.is<verb::Identify>() && !hangs)
                (void)send(client, verb::IdentifyResp());
            else
                while (!released) std::this_thread::yield();
        }
    });
    CommObject client;
    ASSERT_EQ(client.open(server.info()), Rc());
    int greeted = 0;
    client.whenSilent(50ms, [&](const std::stop_token& aborted) {
        // While the server still answers, an hour keeps a slow machine from spoiling the count;
        // once it hangs, one second is enough to find out.
        const bool greets = serverGreets(server.info(), hangs ? 1s : 1h, aborted);
        greeted += greets;
        // The first two silences find a server that greets, and greeted goes to 1 and 2. Then
        // hangs is set, the third greeting fails, greeted stays at 2, and the false that is
        // returned ends the wait for the Ping.
        hangs = greeted == 2;
        return greets;
    });
    Received<verb::Ping> answer;
    EXPECT_EQ(ask(client, verb::Ping(), answer), rc::connectionClosed);
    EXPECT_EQ(greeted, 2);
    // Lets the connections that still spin in the server's function come to their end.
    released = true;
}

// It greets others for as long as they like, and has forgotten this client.
TEST(Network, aServerThatStaysSilentIsGivenUpInTheEnd) {
    TestProcess process;
    TestServer server(Way::tcp, [](CommObject& client) {
        ReceivedVerb verb;
        while (client.receiveVerb(verb).ok()) {
        }
    });
    CommObject client;
    ASSERT_EQ(client.open(server.info()), Rc());
    int asked = 0;
    // The last argument limits the silence as a whole. With 0 minutes it is used up at the first
    // look, so the function is never asked and asked stays 0.
    client.whenSilent(
        50ms, [&](const std::stop_token&) { return ++asked > 0; }, 0min);
    Received<verb::Ping> answer;
    const Rc rc = ask(client, verb::Ping(), answer);
    // A result of its own, apart from connectionClosed, so that callers who try again after a lost
    // connection don't do so here.
    EXPECT_EQ(rc, rc::serverSilent);
    EXPECT_FALSE(isCommFailure(rc));  // nobody begins all over again
    EXPECT_EQ(asked, 0);
}

// A client whose other end the test holds, and sends until that fails.
struct HeldLine {
    HeldLine() {
        winsock::Address address = *winsock::Address::parse("127.0.0.1");
        EXPECT_EQ(winsock::bind(listener, address), 0);
        EXPECT_EQ(winsock::listen(listener, 1), 0);
        EXPECT_EQ(winsock::getsockname(listener, address), 0);
        CommInfo info;
        info.tcp.serverAddress = "127.0.0.1";
        info.tcp.port = address.port;
        // Succeeds although accept comes later, because the system completes connections for the
        // listener's queue by itself.
        EXPECT_EQ(client.open(info), Rc());
        held = winsock::accept(listener);
    }
    ~HeldLine() {
        for (const winsock::SOCKET socket : {held, listener}) (void)winsock::closesocket(socket);
    }

    // Comes back only with a failure. The function for silences always says that the server is
    // well, so what ends the sending has to come from this line itself.
    Rc sendAll() {
        client.whenSilent(
            50ms, [](const std::stop_token&) { return true; }, 1min);
        // Nobody reads at the other end, so verbs of this size soon fill the system's buffers and
        // a send has to wait.
        const std::vector<std::uint8_t> bytes(30000);
        verb::Data data;
        data.data = bytes;
        Rc rc;
        while (rc.ok()) rc = send(client, data);
        return rc;
    }

    const winsock::SOCKET listener = winsock::socket(winsock::Family::ipv4);
    winsock::SOCKET held = winsock::INVALID_SOCKET;
    CommObject client;
};

// Whoever has said that nothing more comes may still hold the line, and read no more.
TEST(Network, aServerThatHasClosedIsNotWaitedFor) {
    TestProcess process;
    // Only the sending half of the other end is closed below. The socket stays open and its
    // buffers fill up as before.
    HeldLine line;
    (void)winsock::shutdown(line.held, winsock::Closing::sending);
    EXPECT_EQ(line.sendAll(), rc::connectionClosed);
}

// A laptop comes into another network: the server greets others, and this line leads nowhere.
TEST(Network, aLineThatLeadsNowhereIsGivenUpSoonerThanByTheSystem) {
    TestProcess process;
    HeldLine line;
    // A filter that returns 0 lets no byte of a packet through. What the client sends is dropped
    // before the connection sees it and is never acknowledged, as if the way there was gone.
    sock_filter nothing = BPF_STMT(BPF_RET | BPF_K, 0);
    const sock_fprog arrives = {1, &nothing};
    ASSERT_EQ(setsockopt(static_cast<int>(line.held), SOL_SOCKET, SO_ATTACH_FILTER, &arrives, sizeof arrives),
              0);
    EXPECT_EQ(line.sendAll(), rc::connectionClosed);
}

// Who says something is known from then on.
void answerKnown(CommObject& client) {
    ReceivedVerb verb;
    while (client.receiveVerb(verb).ok()) {
        // Set before the answer goes out, so that a client which has its answer is surely no
        // stranger any more.
        client.partnerIsKnown = true;
        (void)client.sendVerb(verb.take());
    }
}
// Also false when the connection has been ended, by which the tests below see who was pushed out.
bool isServed(CommObject& client) {
    Received<verb::Ping> answer;
    return ask(client, verb::Ping(), answer).ok();
}

TEST(Network, aCrowdOfStrangersPushesOutItsEldest) {
    constexpr std::size_t more = 3;
    TestProcess process;
    TestServer server(Way::tcp, answerKnown);
    CommObject known;
    ASSERT_EQ(known.open(server.info()), Rc());
    // Makes this client known before the crowd comes, so that it doesn't count as the eldest
    // stranger.
    EXPECT_TRUE(isServed(known));
    std::vector<std::unique_ptr<CommObject>> strangers;
    // They only connect and say nothing, and so remain strangers. Three more than the limit means
    // that the first three have to go.
    for (std::size_t i = 0; i < AcceptorObj::mostStrangers + more; ++i) {
        strangers.push_back(std::make_unique<CommObject>());
        ASSERT_EQ(strangers.back()->open(server.info()), Rc());
    }
    server.waitUntilServed(more);
    // With more = 3, numbers 0 to 2 get no answer and the others do. Being answered makes those
    // others known.
    for (std::size_t i = 0; i < strangers.size(); ++i) EXPECT_EQ(isServed(*strangers[i]), i >= more) << i;
    // Ends strangers without any patience; the clients that have been answered must survive it.
    server.acceptor.endStrangers(0s);
    EXPECT_TRUE(isServed(known));
    EXPECT_TRUE(isServed(*strangers.back()));

    // Those that were pushed out are no longer counted, so that the next one is.
    while (server.acceptor.sessions() > AcceptorObj::mostStrangers + 1) std::this_thread::yield();
    CommObject late;
    // The crowd's remaining mostStrangers sessions and the first known client are there already,
    // so this one makes mostStrangers + 2.
    ASSERT_EQ(late.open(server.info()), Rc());
    while (server.acceptor.sessions() < AcceptorObj::mostStrangers + 2) std::this_thread::yield();
    // This client has connected but said nothing, so it is still a stranger and has to go.
    server.acceptor.endStrangers(0s);
    EXPECT_FALSE(isServed(late));
}

TEST(Network, aCrowdWithAnAddressForEachKeepsOutNobodyFromANetworkOfKnownClients) {
    TestProcess process;
    TestServer server(Way::tcp, answerKnown);
    const Address address = Address::loopback(Family::ipv4, server.acceptor.port());
    std::vector<SOCKET> crowd;
    for (std::size_t i = 1; i <= AcceptorObj::mostStrangers; ++i) {
        crowd.push_back(winsock::socket(Family::ipv4));
        ASSERT_EQ(winsock::bind(crowd.back(), *Address::parse("127.0.1." + std::to_string(i))), 0);
        ASSERT_EQ(winsock::connect(crowd.back(), address), 0);
    }
    while (server.acceptor.sessions() < AcceptorObj::mostStrangers) std::this_thread::yield();
    CommObject first;
    ASSERT_EQ(first.open(server.info()), Rc());
    EXPECT_TRUE(isServed(first)) << "nobody knows its network yet";

    std::array<CommObject, 20> house;
    // They are all open before the first one speaks, so twenty strangers come on top of a crowd
    // that has reached the limit. What lets them in is that their network is known from the client
    // before.
    for (CommObject& client : house) ASSERT_EQ(client.open(server.info()), Rc());
    for (CommObject& client : house) EXPECT_TRUE(isServed(client));
    for (const SOCKET socket : crowd) (void)winsock::closesocket(socket);
}

// Each connect brings up a fresh server, so a test plays several servers one after the other. What
// lasts between them is the key database on the test's machine.
class Tls : public testing::Test {
protected:
    // What a client that trusts the key database says of a server with this certificate.
    Rc connect(const Issued& server, std::string address = "127.0.0.1",
               std::u16string_view trusted = trust_) {
        server.writeTo(u"C:\\s.pem", u"C:\\s.key");
        Rc rc;
        ListenInfo listen = ListenInfo::tcp(port_);
        listen.tls = TlsServer::load(u"C:\\s.pem", u"C:\\s.key", rc);
        EXPECT_EQ(rc, Rc());
        // Sends the first verb back as it is, which serves as the answer to the Ping, and then
        // ends the session.
        AcceptorObj acceptor([](CommObject& client) {
            ReceivedVerb verb;
            if (client.receiveVerb(verb).ok()) (void)client.sendVerb(verb.take());
        });
        EXPECT_EQ(acceptor.acceptorInit(listen), Rc());
        EXPECT_EQ(acceptor.start(u"tls"), Rc());
        CommInfo info;
        info.method = CommMethod::v6Tcpip;
        info.tcp.serverAddress = std::move(address);
        info.tcp.port = acceptor.port();
        info.ssl = true;
        info.keyDatabase = trusted;
        CommObject client;
        // The chosen port holds for one connect. A test that wants the same address again has to
        // set it each time.
        port_ = 0;
        if (rc = client.open(info); rc.failed()) return rc;
        // Takes the place of a sign-on. Without proof_ the server is never kept, as if the sign-on
        // had failed.
        if (proof_)
            if (rc = client.keepServer(*proof_); rc.failed()) return rc;
        EXPECT_TRUE(client.sslInformation().starts_with(u"TLSv1.3 AES-")) << toUtf8(client.sslInformation());
        Received<verb::Ping> answer;
        return ask(client, verb::Ping(), answer);
    }

    static constexpr std::u16string_view trust_ = u"C:\\zarcert.kdb";
    std::uint16_t port_ = 0;            // 0: any
    std::optional<ServerProof> proof_;  // of the sign-on that follows
    TestProcess process_;
    const Issued authority_{{.commonName = "authority", .authority = true}};
};

TEST_F(Tls, theCertificateMustBeTrustedAndNameTheServer) {
    // Stands in the file without a "Met" line and so may vouch for servers at any address.
    authority_.writeTo(trust_);
    const Issued other{{.commonName = "other", .authority = true}};
    // The results tell the reasons apart: a certificate from an issuer who isn't in the file is
    // untrusted, while one that signed itself is merely unknown. The name is only looked for among
    // the alternatives once there are some.
    struct {
        const char* what;
        Issued::Wish wish;
        const char* address;
        Rc rc;
    } const cases[] = {
        {"by address", {.alternatives = "IP:127.0.0.1", .issuer = &authority_}, "127.0.0.1", {}},
        {"by IPv6 address", {.alternatives = "IP:::1", .issuer = &authority_}, "::1", {}},
        {"by name", {.alternatives = "DNS:LocalHost", .issuer = &authority_}, "localhost", {}},
        {"by common name", {.commonName = "localhost", .issuer = &authority_}, "localhost", {}},
        {"alternative names rule out the common one",
         {.commonName = "localhost", .alternatives = "DNS:other", .issuer = &authority_},
         "localhost",
         rc::certificateNamesOther},
        {"another address",
         {.alternatives = "IP:127.0.0.2", .issuer = &authority_},
         "127.0.0.1",
         rc::certificateNamesOther},
        {"expired",
         {.alternatives = "IP:127.0.0.1", .issuer = &authority_, .validDays = -1},
         "127.0.0.1",
         rc::certificateExpired},
        {"signed by somebody else",
         {.alternatives = "IP:127.0.0.1", .issuer = &other},
         "127.0.0.1",
         rc::certificateUntrusted},
        {"signed by itself", {.alternatives = "IP:127.0.0.1"}, "127.0.0.1", rc::certificateUnknown},
    };
    for (const auto& c : cases) {
        if (std::string_view(c.address) == "::1" && !winsock::hasIpv6()) continue;
        EXPECT_EQ(connect(Issued(c.wish), c.address).number(), c.rc.number()) << c.what;
    }
}

TEST_F(Tls, aCertificateInTheKeyDatabaseIsGoodForAnyAddress) {
    // The names are the same and the keys are not, so only a comparison of the certificates
    // themselves can tell the two apart.
    const Issued own{{.commonName = "somewhere"}}, sameName{{.commonName = "somewhere"}};
    own.writeTo(trust_);
    EXPECT_EQ(connect(own), Rc());
    EXPECT_EQ(connect(sameName), rc::certificateUnknown);
}

TEST_F(Tls, whoeverHasToEndWaitsOnceForASilentServer) {
    Shutdown shutdown;
    const Present<Shutdown> present(shutdown);
    (void)shutdown.askWork();
    const SOCKET silent = winsock::socket(Family::ipv4);
    ASSERT_EQ(winsock::bind(silent, Address::loopback(Family::ipv4, 0)), 0);
    // The system completes the connection, but nobody accepts it or answers the client's TLS
    // greeting.
    ASSERT_EQ(winsock::listen(silent, 5), 0);
    Address address;
    ASSERT_EQ(winsock::getsockname(silent, address), 0);
    CommInfo info;
    info.tcp.serverAddress = "127.0.0.1";
    info.tcp.port = address.port;
    info.ssl = true;
    info.keyDatabase = trust_;
    // There is time left before the first open, which uses it up while it waits. The second finds
    // a limit of 0 and must not wait again.
    EXPECT_GT(endingLimit(), 0s);
    EXPECT_TRUE(CommObject().open(info).failed());
    EXPECT_EQ(endingLimit(), 0s);
    EXPECT_TRUE(CommObject().open(info).failed());
    (void)winsock::closesocket(silent);
}

// It may be back in a moment, and is worth waiting for.
TEST_F(Tls, aServerThatDiesBeforeItHasShownACertificateIsGone) {
    // The function returns at once, which ends the connection without a word of TLS.
    const TestServer server(Way::tcp, [](CommObject&) {});
    CommInfo info = server.info();
    info.ssl = true;
    info.keyDatabase = trust_;
    CommObject client;
    const Rc rc = client.open(info);
    EXPECT_EQ(rc, rc::connectionClosed);
    EXPECT_TRUE(isCommFailure(rc));
}

// Somebody whose certificate the client has met, too, takes the server's place.
TEST_F(Tls, whoAnswersIsWhoWasMet) {
    // Agrees to servers that are new, refuses those whose certificate has changed, and counts
    // both, so that the test sees when people were asked at all.
    struct : SessionPrompts {
        int met = 0, changed = 0;
        Rc meetServer(const ServerMeeting& meeting) override {
            ++(meeting.hasChanged ? changed : met);
            return meeting.hasChanged ? rc::certificateRefused : rc::success;
        }
    } people;
    const Present<SessionPrompts> present(people);
    const Issued server{{}}, other{{}};
    // The server is met for the first time, so met is 1, but with proof_ still empty nothing is
    // written.
    EXPECT_EQ(connect(server), Rc());
    EXPECT_FALSE(process_.machine.exists("zarcert.kdb"));  // its sign-on has failed
    proof_ = ServerProof::password;
    const winsock::KeptPort port;
    const std::uint16_t address = port_ = port.number();
    // People are asked again, as nothing was kept, and met is 2. This time the server is written
    // down with its port.
    EXPECT_EQ(connect(server), Rc());
    // Another server at another port makes met 3, and now both certificates are in the file.
    EXPECT_EQ(connect(other), Rc());
    EXPECT_EQ(people.met, 3);
    port_ = address;
    // The certificate was met, but at a different address. Here it stands against the one that
    // belongs to this address, and that decides.
    EXPECT_EQ(connect(other), rc::certificateRefused);
    EXPECT_EQ(people.changed, 1);
    port_ = address;
    EXPECT_EQ(connect(server), Rc());
    // The port is a new one and the certificate an old acquaintance, so nobody is asked and met
    // stays 3.
    EXPECT_EQ(connect(server), Rc());  // it has moved
    EXPECT_EQ(people.met, 3);
    proof_ = ServerProof::none;
    // Without proof, having met the certificate elsewhere isn't enough: people are asked, and met
    // becomes 4.
    EXPECT_EQ(connect(other), Rc());  // anybody could say that of himself
    EXPECT_EQ(people.met, 4);

    // What was met vouches for nobody once people say whom to trust.
    const std::string met = process_.machine.read("zarcert.kdb");
    authority_.writeTo(trust_);
    // The authority comes last and has no "Met" line, so meetsServers is false from here on and
    // new servers can't be met.
    process_.machine.write("zarcert.kdb", met + process_.machine.read("zarcert.kdb"));
    EXPECT_EQ(connect(other), rc::certificateUnknown);
    port_ = address;
    // Its own "Met" entry still vouches for it at the address where it was met.
    EXPECT_EQ(connect(server), Rc());
}

TEST_F(Tls, serversThatTwoProgramsMeetAtOnceAreBothKnown) {
    const Issued one{{}}, other{{}};
    // Each has its own entries in memory, like programs that share nothing but the file.
    KeyDatabase ofOne(trust_), ofOther(trust_), later(trust_);
    EXPECT_EQ(ofOne.read(), rc::keyDatabaseMissing);
    EXPECT_EQ(ofOther.read(), rc::keyDatabaseMissing);
    EXPECT_EQ(ofOne.meet("one:1500", one.certificate.get()), Rc());
    // This one last read the file when it was missing. Only because meet reads again does the
    // first server survive the writing.
    EXPECT_EQ(ofOther.meet("other:1500", other.certificate.get()), Rc());
    EXPECT_EQ(later.read(), Rc());
    EXPECT_TRUE(later.hasMet("one:1500") && later.hasMet("other:1500"));
    // Differs from the name in the file by its case alone, so it is the same server and keeps its
    // certificate.
    EXPECT_EQ(ofOne.meet("OTHER:1500", one.certificate.get()), rc::certificateRefused);
}

TEST_F(Tls, theKeyDatabaseMustBeThere) {
    const Issued server{{}};
    EXPECT_EQ(connect(server, "127.0.0.1", u"C:\\none.kdb"), rc::keyDatabaseMissing);
    // Blank text counts as a missing file, which allows a new meeting, while the text further down
    // without a certificate counts as unreadable.
    ASSERT_EQ(replaceFile(trust_, "\n"), Rc());
    EXPECT_EQ(connect(server), rc::keyDatabaseMissing) << "the last one was taken out";
    ASSERT_EQ(replaceFile(trust_, "no certificate"), Rc());
    EXPECT_EQ(connect(server), rc::keyDatabaseUnreadable);
}

// Plain clients are welcome unless the server wants TLS; whoever speaks neither is let go.
TEST_F(Tls, theFirstByteTellsWhoSpeaksTls) {
    TestServer server(Way::tls, [](CommObject& client) {
        ReceivedVerb verb;
        if (client.receiveVerb(verb).ok()) (void)client.sendVerb(verb.take());
    });
    CommInfo info = server.info();
    info.ssl = false;
    CommObject client;
    // Succeeds, because a plain client has said nothing yet; the refusal comes with its first
    // verb.
    ASSERT_EQ(client.open(info), Rc());
    Received<verb::Ping> answer;
    EXPECT_EQ(ask(client, verb::Ping(), answer), rc::tlsRequired);  // and not that nobody is there
}

TEST(TlsNames, oneStarStandsForOneLabel) {
    // The star may stand for a part of a label, but for at least one letter and never for a dot.
    // Two stars, a star alone and a star in an address match nothing.
    struct {
        const char *name, *server;
        bool match;
    } const cases[] = {
        {"Backup.example.com", "backup.EXAMPLE.com", true},
        {"*.example.com", "backup.example.com", true},
        {"*.example.com", "a.backup.example.com", false},
        {"*.example.com", "example.com", false},
        {"*.example.com", ".example.com", false},
        {"b*p.example.com", "backup.example.com", true},
        {"*.*.com", "backup.example.com", false},
        {"*", "backup", false},
        {"*.0.0.1", "127.0.0.1", false},
        {"", "backup", false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(matchDNS(c.name, c.server), c.match) << c.name << " against " << c.server;
}

}  // namespace
}  // namespace zar
