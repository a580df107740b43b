// The engine's own sessions and verbs against the storage server.
#include <gtest/gtest.h>

#include <set>

#include "base/codes.h"
#include "base/text/format.h"
#include "options/policy/policy_object.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/sign_on/sign_on.h"
#include "session/test_server.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"
#include "storage/test_server.h"
#include "system/codes.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_inserts.h"
#include "verbs/backup_queries.h"
#include "verbs/file_space_verbs.h"
#include "verbs/network_attributes.h"

namespace zar {
namespace {

std::shared_ptr<SessionObject> newSession(std::string_view password = TestStorageServer::password) {
    clientOptions options;
    options.commMethod = CommMethod::tsMem;
    options.nodeName = TestStorageServer::node;
    options.password = Secret(password);
    options.commRestartDuration = 0;
    return new_SessionObject(std::make_shared<OptionSet>(options));
}

TEST(ClientSessions, learnTheOptionsAndThePolicyOfTheServer) {
    TestProcess process;
    StorageSettings settings;
    settings.options = {{OptionId::compression, true, u"YES"}};
    TestStorageServer server(settings);
    const auto session = newSession();
    ASSERT_EQ(OpenSess(*session), Rc());
    ASSERT_EQ(checkSession(*session, CheckFor::options), Rc());
    EXPECT_EQ(session->attr.txnGroupLimit, 2048);
    EXPECT_TRUE(session->attr.sessionKeyEstablished);
    const PolicySetPtr policy = session->policy->psqGetPolicySet();
    ASSERT_TRUE(policy);
    EXPECT_EQ(policy->domainName, u"STANDARD");
    EXPECT_EQ(policy->defaultClass->backup->retainOnly, 365);

    EXPECT_EQ(OpenSess(*newSession("wrong")), rc::authenticationFailure);
}

// 10,000 files in 100 directories, named so that each kind of question has an exact answer.
TEST(ClientSessions, findExactlyWhatTheyAskFor) {
    TestProcess process;
    TestStorageServer server;
    const auto session = newSession();
    ASSERT_EQ(OpenSess(*session), Rc());
    ASSERT_EQ(checkSession(*session, CheckFor::options), Rc());
    ASSERT_EQ(cuFSAdd(*session, {.fsName = u"\\\\pc1\\c$", .fsType = u"EXT4"}), Rc());
    FileSpaceRecord fileSpace;
    {
        ASSERT_EQ(cuFSQry(*session, {}), Rc());
        AnswerLoop answers(*session);
        ASSERT_EQ(cuGetFSQryResp(answers, *session, fileSpace), Rc());
        EXPECT_EQ(fileSpace.fsName, u"\\\\pc1\\c$");
    }
    const auto spec = [&](std::u16string_view hl, std::u16string_view ll) {
        fileSpec_t spec = fmNewFileSpec(fileSpace.fsName, hl, ll);
        spec.fsID = fileSpace.fsID;
        spec.space.edit().fsCSType = 1;
        return spec;
    };
    const auto directory = [](int number) { return formatText(u"\\d%02d\u00E4 %%_'", number / 100); };
    const auto name = [](int number) {
        return formatText(u"\\%s%04d\u65E5.txt", number % 10 ? u"f" : u"F", number);
    };

    attrib_t attributes;
    std::vector<std::uint8_t> block;
    AttribToNet(attributes, block);
    for (int number = 0; number < 10'000;) {
        Transaction transaction(*session);
        ASSERT_EQ(transaction.begin(), Rc());
        for (int i = 0; i < 4000 && number < 10'000; ++i, ++number) {
            const fileSpec_t file = spec(directory(number), name(number));
            ASSERT_EQ(cuBackIns(*session, {.spec = file, .mgmtClass = 1, .copyGroup = 1, .objInfo = block}),
                      Rc());
        }
        ASSERT_EQ(transaction.end(), Rc());
    }
    {  // every tenth gets a second version
        Transaction transaction(*session);
        ASSERT_EQ(transaction.begin(), Rc());
        for (int number = 0; number < 10'000; number += 10) {
            const fileSpec_t file = spec(directory(number), name(number));
            ASSERT_EQ(cuBackIns(*session, {.spec = file, .mgmtClass = 1, .copyGroup = 1, .objInfo = block}),
                      Rc());
        }
        ASSERT_EQ(transaction.end(), Rc());
    }

    const auto found = [&](std::u16string_view hl, std::u16string_view ll,
                           ObjState state = ObjState::active) {
        std::multiset<std::u16string> names;
        const fileSpec_t pattern = spec(hl, ll);
        EXPECT_EQ(cuBackQryEnh(*session, {.spec = pattern, .objState = state}), Rc());
        BackupAnswers answers(*session);
        BackupObject object;
        Rc rc;
        while ((rc = cuGetBackQryResp(answers, object)).ok()) names.insert(object.hl + object.ll);
        EXPECT_TRUE(rc == rc::finished || rc == Rc(abortReason::noMatch)) << rc.number();
        EXPECT_EQ(answers.skipped(), 0u);
        return names;
    };
    const auto expected = [&](auto&& wanted, int copies = 1) {
        std::multiset<std::u16string> names;
        for (int number = 0; number < 10'000; ++number)
            for (int copy = 0; wanted(number) && copy < copies; ++copy)
                names.insert(directory(number) + name(number));
        return names;
    };
    EXPECT_EQ(found(directory(4200), u"\\*"), expected([](int n) { return n / 100 == 42; }));
    EXPECT_EQ(found(directory(4200), name(4217)), expected([](int n) { return n == 4217; }));
    EXPECT_EQ(found(directory(4200), u"\\F*"), expected([](int n) { return n / 100 == 42 && n % 10 == 0; }));
    EXPECT_EQ(found(u"*", u"\\?0?17*"), expected([](int n) { return n / 1000 == 0 && n % 100 == 17; }));
    EXPECT_EQ(found(u"*", u"\\*7\u65E5.txt"), expected([](int n) { return n % 10 == 7; }));
    EXPECT_EQ(found(u"*", u"\\*"), expected([](int) { return true; }));
    EXPECT_EQ(found(u"*", u"\\F*", ObjState::any), expected([](int n) { return n % 10 == 0; }, 2));
    EXPECT_EQ(found(u"*", u"\\*", ObjState::inactive), expected([](int n) { return n % 10 == 0; }));
    EXPECT_TRUE(found(u"\\d42", u"\\*").empty());
}

}  // namespace
}  // namespace zar
