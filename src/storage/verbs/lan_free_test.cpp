// A client whose virtual server passes its verbs on to a storage agent or to the server itself.
#include <gtest/gtest.h>

#include <atomic>
#include <fstream>

#include "base/current.h"
#include "localdb/codes.h"
#include "options/policy/policy_set.h"
#include "platform/names/path_map.h"
#include "session/conversation/server_settings.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/sign_on/sign_on.h"
#include "session/test_server.h"
#include "settings/client_options.h"
#include "storage/storage_server.h"
#include "storage/test_client.h"
#include "system/codes.h"
#include "vserver/virtual_server.h"

namespace zar {
namespace {

constexpr std::u16string_view node = u"TESTNODE";
constexpr std::string_view password = "TestPassword1";

// One of the two, at a folder that both have.
class Peer {
public:
    Peer(StorageSettings settings, std::shared_ptr<const TlsServer> tls)
        : server(u"C:\\storage", std::move(settings)) {
        server.setWatch([this](const ReceivedVerb& verb, std::uint16_t&) {
            inserts += verb.is<verb::BackInsEnhanced>();
            retrievals += verb.is<verb::ObjRtrv>();
            questions += verb.is<verb::BackQryEnhanced3>();
            const bool isData = verb.is<verb::Data>() || verb.is<verb::ExtData>();
            return isData && dies ? StorageServer::Intervention::dropLine : StorageServer::Intervention::none;
        });
        EXPECT_EQ(server.listenTcp(0, std::move(tls)), Rc());
    }
    ~Peer() { server.stop(); }

    StorageServer server;
    std::atomic<int> inserts{0}, retrievals{0}, questions{0};
    std::atomic<bool> dies{false};
};

class LanFree : public testing::Test {
protected:
    LanFree() {
        std::ofstream(LinuxPath(u"C:\\server.opt").c_str()) << "CLASS DIRECT 2 1 30 60\nLANFREE DIRECT\n";
        // Which everybody here trusts.
        const std::u16string certificate = keyDatabasePath(own());
        const std::vector<std::string> names = {"127.0.0.1"};
        EXPECT_EQ(makeServerCertificate(names, certificate, u"C:\\server.key"), Rc());
        Rc loaded;
        const auto tls = TlsServer::load(certificate, u"C:\\server.key", loaded);
        EXPECT_EQ(loaded, Rc());

        StorageSettings settings;
        std::u16string problem;
        EXPECT_EQ(readStorageSettings(u"C:\\server.opt", settings, problem), Rc());
        server_ = std::make_unique<Peer>(settings, tls);
        EXPECT_EQ(server_->server.registerNode(node, Secret(password)), Rc());
        const StorageSettings inForce = server_->server.settings();  // where classes have numbers
        direct_ = psqGetMCByName(&inForce.policy, u"DIRECT")->number;
        settings.agentOf = u"127.0.0.1";
        settings.agentOfPort = server_->server.port();
        settings.functions.set(ServerFunction::version4_2, false);
        agent_ = std::make_unique<Peer>(settings, tls);

        StorageTestClient client;
        CommInfo info;
        info.tcp.serverAddress = "127.0.0.1";
        info.tcp.port = server_->server.port();
        EXPECT_EQ(client.open(info), Rc());
        fileSpace_ = client.addFileSpace(u"\\\\pc1\\c$");
    }
    ~LanFree() override { session_.reset(); }

    static clientOptions own() {
        clientOptions options;
        options.configDir = u"C:\\";
        return options;
    }
    Rc open(std::string_view typed = password) {
        clientOptions options = own();
        options.commMethod = CommMethod::tcpip;
        options.tcpServerAddress = options.lanFreeTcpServerAddress = u"127.0.0.1";
        options.tcpPort = server_->server.port();
        options.enableLanFree = true;
        options.lanFreeCommMethod = CommMethod::tcpip;
        options.lanFreeSsl = true;
        options.lanFreeTcpPort = agent_->server.port();
        options.nodeName = node;
        options.password = Secret(typed);
        options.commRestartDuration = 0;
        session_ = new_SessionObject(std::make_shared<OptionSet>(options));
        const Rc rc = OpenSess(*session_);
        return rc.ok() ? psqSendQuery(*session_, node) : rc;
    }

    Rc store(std::u16string_view name, std::uint32_t mgmtClass, std::string_view content = "content") {
        Transaction transaction(*session_);
        if (const Rc rc = transaction.begin(); rc.failed()) return rc;
        verb::BackInsEnhanced insert;
        insert.fsID = fileSpace_;
        insert.objType = ObjType::file;
        insert.hl = std::u16string_view(u"\\");
        insert.ll = name;
        insert.mgmtClass = mgmtClass;
        insert.copyGroup = 1;
        const std::uint8_t info[30] = {11, 9, 22};
        insert.objInfo = info;
        if (const Rc rc = send(*session_, insert, Unicode::yes); rc.failed()) return rc;
        verb::Data data;
        data.data = {reinterpret_cast<const std::uint8_t*>(content.data()), content.size()};
        if (const Rc rc = send(*session_, data); rc.failed()) return rc;
        return transaction.end();
    }

    TestProcess process_;
    OptionSet options_{own()};
    Present<OptionSet> optionsPresent_{options_};
    VirtualServerHost virtualServer_;
    std::unique_ptr<Peer> server_, agent_;
    std::shared_ptr<SessionObject> session_;
    std::uint32_t fileSpace_ = 0, direct_ = 0;
    static constexpr std::uint32_t standard_ = 1;
};

}  // namespace

TEST_F(LanFree, theClassSaysWhichWayATransactionTakes) {
    ASSERT_EQ(open(), Rc());
    EXPECT_EQ(store(u"one", direct_), Rc());
    EXPECT_EQ(store(u"two", standard_), Rc());
    EXPECT_EQ(store(u"three", direct_), Rc());
    EXPECT_EQ(agent_->inserts, 2) << direct_ << process_.messages.shown();
    EXPECT_EQ(server_->inserts, 1);
    EXPECT_TRUE(process_.messages.shows("KMQ3380I"));

    // Questions stay with the server, which knows all of it.
    StorageTestClient client;
    CommInfo info;
    info.tcp.serverAddress = "127.0.0.1";
    info.tcp.port = server_->server.port();
    EXPECT_EQ(client.open(info), rc::dbDownlevel);  // the node does not go back to what it did before
    ASSERT_EQ(client.open(info, {.salted = true}), Rc());
    EXPECT_EQ(client.find(fileSpace_, u"\\", u"\x18").size(), 3u);
}

TEST_F(LanFree, theServerTakesOverFromAnAgentThatIsGone) {
    ASSERT_EQ(open(), Rc());
    EXPECT_EQ(store(u"one", direct_), Rc());
    agent_->dies = true;
    EXPECT_TRUE(isCommFailure(store(u"two", direct_)));
    agent_->server.stop();
    ASSERT_EQ(checkSession(*session_), Rc());
    EXPECT_EQ(store(u"two", direct_), Rc());
    EXPECT_EQ(server_->inserts, 1);
}

TEST_F(LanFree, aLostServerIsNoticed) {
    ASSERT_EQ(open(), Rc());
    server_->dies = true;
    EXPECT_TRUE(isCommFailure(store(u"one", standard_)));
}

TEST_F(LanFree, aRefusalIsOne) {
    EXPECT_EQ(open("something-else"), rc::authenticationFailure);
}

}  // namespace zar
