// Archives and access rules, as the engine's own sessions use them.
#include <gtest/gtest.h>

#include "base/codes.h"
#include "options/policy/policy_object.h"
#include "session/conversation/object_requests.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/sign_on/access_rules.h"
#include "session/sign_on/sign_on.h"
#include "session/test_server.h"
#include "settings/client_options.h"
#include "storage/test_server.h"
#include "verbs/archive_inserts.h"
#include "verbs/archive_queries.h"
#include "verbs/archive_updates.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_inserts.h"
#include "verbs/backup_queries.h"
#include "verbs/backup_updates.h"
#include "verbs/file_space_verbs.h"
#include "verbs/network_attributes.h"
#include "wire/data_verbs.h"

namespace zar {
namespace {

struct StoredArchives : testing::Test {
    using Session = std::shared_ptr<SessionObject>;

    StoredArchives() {
        spec.space.edit().fsCSType = 1;
        start({});
    }
    void start(const StorageSettings& settings) {
        server.server().setSettings(cleanedWhenTold(settings));
        client = session(TestStorageServer::node, TestStorageServer::password);
        if (spec.fsID == 0) {
            EXPECT_EQ(cuFSAdd(*client, {.fsName = spec.fs.view(), .fsType = u"EXT4"}), Rc());
            EXPECT_EQ(cuFSQry(*client, {}), Rc());
            AnswerLoop answers(*client);
            FileSpaceRecord record;
            EXPECT_EQ(cuGetFSQryResp(answers, *client, record), Rc());
            spec.fsID = record.fsID;
        }
    }
    Session session(std::u16string_view node, std::string_view password) {
        clientOptions options;
        options.commMethod = CommMethod::tsMem;
        options.nodeName = node;
        options.password = Secret(password);
        options.commRestartDuration = 0;
        Session session = new_SessionObject(std::make_shared<OptionSet>(options));
        EXPECT_EQ(checkSession(*session, CheckFor::options), Rc());
        return session;
    }
    // Another node of this server.
    Session other(std::u16string_view node) {
        EXPECT_EQ(server.server().registerNode(node, Secret("OtherPassword1")), Rc());
        return session(node, "OtherPassword1");
    }

    Rc data() {
        verb::ExtData data;
        const std::uint8_t content[] = {'x'};
        data.data = content;
        return send(*client, data);
    }
    Rc archive(std::u16string_view name, std::u16string_view description,
               std::u16string_view mgmtClass = {}) {
        spec.ll = name;
        const PolicySetPtr policy = client->policy->psqGetPolicySet();
        std::vector<std::uint8_t> block;
        AttribToNet(attrib_t(), block);
        Transaction transaction(*client);
        EXPECT_EQ(transaction.begin(), Rc());
        EXPECT_EQ(cuArchIns(*client, {.spec = spec,
                                      .mgmtClass = psqGetMCByName(policy.get(), mgmtClass)->number,
                                      .description = description,
                                      .objInfo = block}),
                  Rc());
        EXPECT_EQ(data(), Rc());
        return transaction.end();
    }
    Rc backup(std::u16string_view name) {
        spec.ll = name;
        std::vector<std::uint8_t> block;
        AttribToNet(attrib_t(), block);
        Transaction transaction(*client);
        EXPECT_EQ(transaction.begin(), Rc());
        EXPECT_EQ(cuBackIns(*client, {.spec = spec, .mgmtClass = 1, .copyGroup = 1, .objInfo = block}), Rc());
        EXPECT_EQ(data(), Rc());
        return transaction.end();
    }

    std::vector<BackupObject> find(ArchiveQuery query, SessionObject& asking) {
        std::vector<BackupObject> found;
        EXPECT_EQ(cuArchQry(asking, query), Rc());
        BackupAnswers answers(asking);
        BackupObject object;
        while (cuGetArchQryResp(answers, object).ok()) found.push_back(object);
        return found;
    }
    std::vector<BackupObject> find(std::u16string_view name, std::u16string_view description = {}) {
        spec.ll = name;
        return find({.spec = spec, .description = description}, *client);
    }
    Rc signal(RetentionSignal signal, const std::vector<std::uint64_t>& ids) {
        Transaction transaction(*client);
        EXPECT_EQ(transaction.begin(), Rc());
        EXPECT_EQ(cuSignalObj(*client, signal, ids), Rc());
        return transaction.end();
    }
    Rc remove(std::uint64_t id) {
        Transaction transaction(*client);
        EXPECT_EQ(transaction.begin(), Rc());
        EXPECT_EQ(cuArchDel(*client, id), Rc());
        return transaction.end();
    }
    Rc removeAsBackup(std::uint64_t id) {
        Transaction transaction(*client);
        EXPECT_EQ(transaction.begin(), Rc());
        EXPECT_EQ(cuObjectDel(*client, Repository::backup, id), Rc());
        return transaction.end();
    }
    // Whether the server gives the object's data away.
    bool canRetrieve(SessionObject& asking, std::uint64_t id, Repository from) {
        EXPECT_EQ(cuBeginTxn(asking), Rc());
        EXPECT_EQ(cuObjRtrv(asking, {.ids = {&id, 1}, .repository = from}), Rc());
        AnswerLoop answers(asking);
        bool came = false;
        while (answers.next().ok()) came |= answers.verb().is<verb::ExtData>();
        return came;
    }
    StorageSettings settings(std::string_view lines) { return settingsWith(process.machine, lines); }

    TestProcess process;
    TestStorageServer server;
    fileSpec_t spec = fmNewFileSpec(u"\\\\pc1\\c$", u"\\d", u"");
    Session client;
};

TEST_F(StoredArchives, stayWhateverHappensToBackups) {
    for (int i = 0; i < 3; ++i) {
        ASSERT_EQ(backup(u"\\a"), Rc());
        ASSERT_EQ(archive(u"\\a", u"May"), Rc());
    }
    const std::vector<BackupObject> kept = find(u"\\a");
    ASSERT_EQ(kept.size(), 3u);
    EXPECT_EQ(kept[0].description, u"May");
    EXPECT_EQ(kept[0].record.expDate.year(), kept[0].record.insDate.year() + 1);
    EXPECT_EQ(kept[0].record.retentionInitiated, retention::runs);

    // Other classes, no backups any more, and all that is over goes.
    start(settings("CLASS OTHER 1 0 0 0 DEFAULT\nARCHIVE OTHER 0\nARCHIVE STANDARD 0\n"));
    ASSERT_EQ(cuFSDel(*client, spec.fsID, Repository::backup), Rc());
    ASSERT_EQ(archive(u"\\gone", u"May"), Rc());
    EXPECT_EQ(find(u"\\gone").size(), 1u);
    EXPECT_EQ(server.server().expire(), Rc());
    EXPECT_EQ(find(u"\\gone").size(), 0u);
    ASSERT_EQ(find(u"\\a").size(), 3u);
    EXPECT_TRUE(canRetrieve(*client, kept[0].record.objId, Repository::archive));

    ASSERT_EQ(remove(kept[0].record.objId), Rc());
    EXPECT_EQ(remove(kept[0].record.objId), Rc(abortReason::noMatch));
    EXPECT_EQ(find(u"\\a").size(), 2u);
    ASSERT_EQ(cuFSDel(*client, spec.fsID, Repository::archive), Rc());
    EXPECT_EQ(find(u"\\a").size(), 0u);
    EXPECT_EQ(server.server().expire(), Rc());
    EXPECT_EQ(server.server().reclaim(), Rc());
}

TEST_F(StoredArchives, areHeldAndWaitForEvents) {
    start(settings("CLASS CASES 1 1 1 1\nARCHIVE CASES 0 EVENT 0\nARCHIVE STANDARD 0\n"));
    ASSERT_EQ(archive(u"\\waits", u"", u"CASES"), Rc());
    ASSERT_EQ(archive(u"\\held", u""), Rc());
    const BackupObject waiting = find(u"\\waits").at(0), held = find(u"\\held").at(0);
    EXPECT_EQ(waiting.record.retentionInitiated, retention::waitsForEvent);
    EXPECT_EQ(waiting.record.expDate, neverDate);
    ASSERT_EQ(signal(RetentionSignal::hold, {waiting.record.objId, held.record.objId}), Rc());
    EXPECT_EQ(find(u"\\held").at(0).record.objHeld, 1);
    EXPECT_EQ(server.server().expire(), Rc());
    EXPECT_EQ(remove(held.record.objId), rc::objectHeld);
    EXPECT_EQ(removeAsBackup(held.record.objId), Rc(abortReason::noMatch));
    EXPECT_EQ(cuFSDel(*client, spec.fsID), rc::objectHeld);
    EXPECT_EQ(cuFSDel(*client, spec.fsID, Repository::archive), rc::objectHeld);
    EXPECT_EQ(find(u"\\*").size(), 2u);

    ASSERT_EQ(signal(RetentionSignal::release, {waiting.record.objId, held.record.objId}), Rc());
    EXPECT_EQ(server.server().expire(), Rc());
    EXPECT_EQ(find(u"\\held").size(), 0u);
    EXPECT_EQ(find(u"\\waits").size(), 1u);  // its event has not come
    ASSERT_EQ(signal(RetentionSignal::event, {waiting.record.objId}), Rc());
    EXPECT_EQ(server.server().expire(), Rc());
    EXPECT_EQ(find(u"\\*").size(), 0u);
    EXPECT_EQ(signal(RetentionSignal::event, {held.record.objId}), Rc(abortReason::noMatch));
}

TEST_F(StoredArchives, areFoundByDescriptionAndGetOtherNames) {
    ASSERT_EQ(archive(u"\\a", u"May 2026"), Rc());
    ASSERT_EQ(archive(u"\\b", u"May 2026"), Rc());
    ASSERT_EQ(archive(u"\\a", u"June 2026"), Rc());
    EXPECT_EQ(find(u"\\*", u"May 2026").size(), 2u);
    EXPECT_EQ(find(u"\\a", u"May*").size(), 1u);
    EXPECT_EQ(find(u"\\*", u"*2026").size(), 3u);
    EXPECT_EQ(find(u"\\*", u"may 2026").size(), 0u);
    const dsDate tomorrow(9999, 1, 1);
    spec.ll = u"\\*";
    EXPECT_EQ(find({.spec = spec, .inserted = {.from = tomorrow}}, *client).size(), 0u);
    EXPECT_EQ(find({.spec = spec, .expires = {.from = tomorrow}}, *client).size(), 0u);
    EXPECT_EQ(find({.spec = spec, .expires = {.to = tomorrow}}, *client).size(), 3u);
    fileSpec_t anywhere = spec;
    anywhere.fsID = 0;
    anywhere.hl = u"*";
    EXPECT_EQ(find({.spec = anywhere, .description = u"May 2026"}, *client).size(), 2u);

    std::vector<ArchiveDescription> descriptions;
    ASSERT_EQ(hlQryArchDescr(*client, {.description = u"*"}, descriptions), Rc());
    ASSERT_EQ(descriptions.size(), 2u);
    EXPECT_EQ(descriptions[0].fsName, spec.fs.view());

    const std::uint64_t id = find(u"\\a", u"June 2026").at(0).record.objId;
    ASSERT_EQ(
        hlArchUpdate(*client,
                     {.versionId = id, .actions = archiveUpdate::description, .description = u"May 2026"}),
        Rc());
    EXPECT_EQ(find(u"\\*", u"May 2026").size(), 3u);
    Transaction transaction(*client);
    ASSERT_EQ(transaction.begin(), Rc());
    ASSERT_EQ(cuArchRename(*client, {.versionId = id, .fsID = spec.fsID, .to = {u"\\e", u"\\new"}}), Rc());
    ASSERT_EQ(transaction.end(), Rc());
    spec.hl = u"\\e";
    EXPECT_EQ(find(u"\\new").size(), 1u);
}

TEST_F(StoredArchives, areReadByNodesThatMay) {
    ASSERT_EQ(archive(u"\\a", u"May"), Rc());
    ASSERT_EQ(archive(u"\\b", u"May"), Rc());
    ASSERT_EQ(backup(u"\\a"), Rc());
    const std::uint64_t first = find(u"\\a").at(0).record.objId, second = find(u"\\b").at(0).record.objId;
    const Session anna = other(u"ANNA");
    AccessRule rule{.repository = Repository::archive, .node = u"anna", .owner = u"*", .objects = spec};
    rule.objects.ll = u"\\a";
    ASSERT_EQ(cuAuthDefEnh(*client, rule), Rc());

    spec.ll = u"\\*";
    const ArchiveQuery query{.spec = spec, .node = TestStorageServer::node};
    const Session carl = other(u"CARL");
    const std::vector<BackupObject> seen = find(query, *anna);
    ASSERT_EQ(seen.size(), 1u);
    EXPECT_EQ(seen[0].ll, u"\\a");
    EXPECT_EQ(find(query, *carl).size(), 0u);
    EXPECT_TRUE(canRetrieve(*anna, first, Repository::archive));
    EXPECT_FALSE(canRetrieve(*anna, second, Repository::archive));
    EXPECT_FALSE(canRetrieve(*carl, first, Repository::archive));
    const Session again = session(u"ANNA", "OtherPassword1");
    ASSERT_EQ(cuBackQry(*again, {.spec = spec, .node = TestStorageServer::node}), Rc());
    {
        BackupAnswers answers(*again);
        BackupObject object;
        EXPECT_EQ(cuGetBackQryResp(answers, object), Rc(abortReason::noMatch));  // the rule is for archives
    }

    ASSERT_EQ(cuAuthQry(*client), Rc());
    AccessRule found;
    {
        AnswerLoop answers(*client);
        ASSERT_EQ(cuGetAuthQryResp(*client, answers, found), Rc());
        EXPECT_EQ(found.node, u"ANNA");
        EXPECT_EQ(found.objects.ll, u"\\a");
        EXPECT_EQ(cuGetAuthQryResp(*client, answers, found), rc::finished);
    }
    EXPECT_EQ(cuAuthDel(*again, found.number), Rc(abortReason::noMatch));  // the rule is not hers
    ASSERT_EQ(cuAuthDel(*client, found.number), Rc());
    EXPECT_EQ(find(query, *again).size(), 0u);
}

}  // namespace
}  // namespace zar
