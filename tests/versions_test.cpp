// Local versions and what a real server knows of them: neither side loses anything by a fault of the other.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <filesystem>

#include "backup/groups/group_leaders.h"
#include "engine/test_engine.h"
#include "filespace/server_corr_table.h"
#include "object/file_names.h"
#include "session/comm_object.h"
#include "session/session_check.h"
#include "storage/test_server.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"
#include "verbs/file_space_verbs.h"
#include "versions/policy_manager.h"
#include "wire/filespace_verbs.h"
#include "wire/query_verbs.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

struct TestSnapshots : SnapshotCatalogue {
    Rc querySnapshots(std::vector<KeptSnapshots>& found) override {
        found = sets;
        return {};
    }
    Rc registerSnapshots(const std::u16string& setId) override {
        for (KeptSnapshots& set : sets) set.registered |= set.setId == setId;
        return {};
    }
    Rc deleteSnapshots(const std::u16string& setId) override {
        if (refuses) return rc::accessDenied;
        std::erase_if(sets, [&](const KeptSnapshots& set) { return set.setId == setId; });
        return {};
    }
    std::vector<KeptSnapshots> sets;
    bool refuses = false;
};

class VersionsAtServer : public ::testing::Test {
protected:
    VersionsAtServer() {
        session = signOn();
        EXPECT_EQ(cuFSAdd(*session, {.fsName = fileSpace, .fsType = u"EXT4"}), Rc());
    }

    std::shared_ptr<SessionObject> signOn() {
        std::shared_ptr<SessionObject> made = new_SessionObject();
        made->attr.password = Secret(TestStorageServer::password);
        EXPECT_EQ(checkSession(*made, CheckFor::options), Rc()) << engine.shown();
        return made;
    }
    void backUp(int number) {
        const std::u16string set = formatText(u"set%d", number);
        snapshots.sets.push_back({set, true, false, false});
        krvSnapVolumeList_t volume;
        volume.snapshotName = set;
        CLocalPolicyManager versions(u"C:\\home", snapshots);
        EXPECT_EQ(versions.lpmRegisterBackup(*session, fmNewFileSpec(fileSpace, u"\\srv", u""),
                                             BackupDest::local, {volume}),
                  Rc());
    }
    Rc reconcile() {
        CLocalPolicyManager versions(u"C:\\home", snapshots);
        return versions.lpmPerformReconcile(*session);
    }
    std::size_t versions() {
        std::vector<CDataContainer> found;
        CLocalPolicyManager versions(u"C:\\home", snapshots);
        EXPECT_EQ(versions.lpmQuery(found), Rc());
        EXPECT_EQ(found.size(), snapshots.sets.size());
        return found.size();
    }
    std::vector<std::uint64_t> objects() {
        ServerCorrTable table;
        EXPECT_EQ(table.ctGetTable(*session), Rc());
        fileSpec_t spec = fmNewFileSpec(fileSpace, u"\\LOCAL_VERSIONS\\*", u"\\*");
        spec.fsID = table.ctFindCorrItem(fileSpace)->fsID;
        EXPECT_EQ(cuBackQryEnh(*session, {.spec = spec, .objType = ObjType::groupBase}), Rc());
        BackupAnswers answers(*session);
        BackupObject object;
        std::vector<std::uint64_t> ids;
        while (cuGetBackQryResp(answers, object).ok()) ids.push_back(object.record.objId);
        return ids;
    }

    static constexpr std::u16string_view fileSpace = u"versions";
    const std::u16string repositoryDirectory = u"C:\\home\\fssnapshots\\LSM_REP_LOG_VOL_SNAP";
    std::atomic<int> verbs = 0, waits = 0;  // while there are sessions
    TestEngine engine{"NODENAME TESTNODE\nCOMMMETHOD TSMEM\n"};
    TestStorageServer server;
    std::shared_ptr<SessionObject> session;
    TestSnapshots snapshots;
};

TEST_F(VersionsAtServer, areThereAsLongAsTheyAreHere) {
    for (int i = 0; i < 3; ++i) backUp(i);
    EXPECT_EQ(versions(), 3u);
    EXPECT_EQ(objects().size(), 3u);
    snapshots.sets.erase(snapshots.sets.begin());  // by hand
    EXPECT_EQ(reconcile(), Rc());
    EXPECT_EQ(versions(), 2u);
    EXPECT_EQ(objects().size(), 2u);
}

TEST_F(VersionsAtServer, goWhenSomebodyDeletesThemThere) {
    for (int i = 0; i < 3; ++i) backUp(i);
    ASSERT_EQ(GroupRecoveryProcess(*session, objects()[1]), Rc());
    EXPECT_EQ(reconcile(), Rc());
    EXPECT_EQ(versions(), 2u);
    EXPECT_EQ(objects().size(), 2u);
}

// Who has lost his backups needs them more than ever.
TEST_F(VersionsAtServer, stayWhenTheServerHasLostThem) {
    for (int i = 0; i < 3; ++i) backUp(i);
    for (const std::uint64_t object : objects()) ASSERT_EQ(GroupRecoveryProcess(*session, object), Rc());
    EXPECT_EQ(reconcile(), Rc());
    EXPECT_EQ(versions(), 3u);
    EXPECT_EQ(objects().size(), 3u);  // it was told again
    EXPECT_EQ(reconcile(), Rc());
    EXPECT_EQ(versions(), 3u);
}

TEST_F(VersionsAtServer, loseNothingWhenTheConnectionIsCut) {
    for (int i = 0; i < 3; ++i) backUp(i);
    snapshots.sets.erase(snapshots.sets.begin());
    server.dropLineAt<verb::FSQry>();
    EXPECT_NE(reconcile(), Rc());
    session = signOn();
    server.dropLineAt<verb::BackQryEnhanced3>();
    EXPECT_NE(reconcile(), Rc());
    EXPECT_EQ(versions(), 2u);
    session = signOn();
    EXPECT_EQ(reconcile(), Rc());
    EXPECT_EQ(versions(), 2u);
    EXPECT_EQ(objects().size(), 2u);
}

// Others can use the repository whenever the server is asked or told something.
TEST_F(VersionsAtServer, goByTheirPolicyOnBothSides) {
    server.server().setWatch([&](const ReceivedVerb&, std::uint16_t&) {
        RepositoryLock repository;
        ++verbs;
        waits += repository.lsmLockLocalRepository(repositoryDirectory, 0s) != LsmResult::ok;
        return StorageServer::Intervention::none;
    });
    session = signOn();
    for (int i = 0; i < 7; ++i) backUp(i);  // the class has no limit: three are kept
    EXPECT_EQ(versions(), 3u);
    EXPECT_EQ(objects().size(), 3u);
    EXPECT_GT(verbs, 0);
    EXPECT_EQ(waits, 0);
}

}  // namespace
}  // namespace zar
