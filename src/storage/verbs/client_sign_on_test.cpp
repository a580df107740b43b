// The engine's own client and this server, from the sign-on to a new password.
#include <gtest/gtest.h>

#include "base/text/strings.h"
#include "options/policy/policy_object.h"
#include "session/conversation/server_questions.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/sign_on/authentication.h"
#include "session/sign_on/password_change.h"
#include "session/sign_on/sign_on.h"
#include "session/test_server.h"
#include "settings/client_options.h"
#include "storage/test_server.h"
#include "system/codes.h"

namespace zar {
namespace {

class ClientSignOn : public testing::Test {
protected:
    std::shared_ptr<SessionObject> session(std::string_view password) {
        clientOptions options;
        options.commMethod = CommMethod::tsMem;
        options.nodeName = TestStorageServer::node;
        options.password = Secret(password);
        return new_SessionObject(std::make_shared<OptionSet>(options));
    }

    TestProcess process_;
    TestStorageServer server_;
};

TEST_F(ClientSignOn, knowsItsPolicyAndChangesItsPassword) {
    const auto client = session(TestStorageServer::password);
    ASSERT_EQ(checkSession(*client, CheckFor::options), Rc());
    EXPECT_TRUE(client->policy->psqGetPolicySet());
    EXPECT_TRUE(client->attr.sessionKeyEstablished);
    ServerTime time;
    EXPECT_EQ(cuGetServerTime(*client, time), Rc());
    EXPECT_EQ(cuUpdatePassword(*client, Secret("AnotherPassword2")), Rc());
    EXPECT_EQ(OpenSess(*session(TestStorageServer::password)), rc::authenticationFailure);
    EXPECT_EQ(OpenSess(*session("AnotherPassword2")), Rc());
}

TEST_F(ClientSignOn, worksWithEveryFormOfTheSignOn) {
    using enum ServerFunction;
    for (const ServerFunctions& functions : std::vector<ServerFunctions>{
             {extendedData},
             {extendedData, version3},
             {extendedData, version3, version3_5},
             {extendedData, version3, version3_5, signOnEnhanced2, version5_1, version6_2}}) {
        server_.announce(functions);
        EXPECT_EQ(checkSession(*session(TestStorageServer::password), CheckFor::options), Rc())
            << BytesToHexStr(functions.bytes);
    }
}

}  // namespace
}  // namespace zar
