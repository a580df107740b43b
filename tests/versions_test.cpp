// Local versions and what a real server knows of them: neither side loses anything by a fault of the other.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <filesystem>

#include "backup/groups/group_leaders.h"
#include "backup/groups/vss_groups.h"
#include "base/codes.h"
#include "base/files/files.h"
#include "engine/test_engine.h"
#include "filespace/server_corr_table.h"
#include "object/file_names.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/transport/comm_object.h"
#include "storage/test_server.h"
#include "system/machine/sys_info.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"
#include "verbs/file_space_verbs.h"
#include "versions/policy_manager.h"
#include "vss/managed_capacity.h"
#include "wire/filespace_verbs.h"
#include "wire/query_verbs.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

// Backs up snapshot sets through CLocalPolicyManager to a test storage server, upsets one side or
// the connection, and checks what a reconcile leaves on both. TestSnapshots plays the machine's
// snapshot catalogue, and the fixture's helpers share it with one signed-on session. The helpers
// build a new manager for each call, so nothing passes between them inside the manager object.
// Tests mostly run backUp, then the disturbance, then reconcile, and last compare versions() with
// objects().
struct TestSnapshots : SnapshotCatalogue {
    Rc querySnapshots(std::vector<KeptSnapshots>& found) override {
        found = sets;
        return {};
    }
    // An unknown set id still gives success and leaves stillMade as the caller had set it.
    Rc registerSnapshots(const std::u16string& setId, bool& stillMade) override {
        for (KeptSnapshots& set : sets) {
            if (set.setId != setId) continue;
            set.registered = true;
            stillMade = set.stillMade;
        }
        return {};
    }
    Rc importSnapshots(const std::u16string&) override { return rc::notFound; }
    // Deleting a set that is not there succeeds too, so a repeated delete does no harm.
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

    // Also called in the middle of a test: after a cut connection the next reconcile needs a new
    // session.
    std::shared_ptr<SessionObject> signOn() {
        std::shared_ptr<SessionObject> made = new_SessionObject();
        made->attr.password = Secret(TestStorageServer::password);
        EXPECT_EQ(checkSession(*made, CheckFor::options), Rc()) << engine.shown();
        return made;
    }
    // The set is added to the catalogue only if it is missing. So backUp(1, folder) for three
    // folders gives one set with three objects, and a test can put in its own set beforehand with
    // other flags.
    void backUp(int number, std::u16string_view folder = u"\\srv") {
        const std::u16string set = formatText(u"set%d", number);
        if (std::ranges::find(snapshots.sets, set, &KeptSnapshots::setId) == snapshots.sets.end())
            snapshots.sets.push_back({set, true, false, false});
        krvSnapVolumeList_t volume;
        volume.snapshotName = set;
        CLocalPolicyManager versions(u"C:\\home", snapshots);
        EXPECT_EQ(versions.lpmRegisterBackup(*session, fmNewFileSpec(fileSpace, folder, u""),
                                             BackupDest::local, {volume}),
                  Rc());
    }
    Rc reconcile() {
        CLocalPolicyManager versions(u"C:\\home", snapshots);
        return versions.lpmPerformReconcile(*session);
    }
    // Counts the local versions and also expects one catalogue set for each. After a test erases a
    // set by hand, this holds only once a reconcile has dropped that version.
    std::size_t versions() {
        std::vector<CDataContainer> found;
        CLocalPolicyManager versions(u"C:\\home", snapshots);
        EXPECT_EQ(versions.lpmQuery(found), Rc());
        EXPECT_EQ(found.size(), snapshots.sets.size());
        return found.size();
    }
    std::vector<std::uint64_t> objects() {
        std::vector<std::uint64_t> ids;
        for (const BackupObject& object : found()) ids.push_back(object.record.objId);
        return ids;
    }
    // Asks the server anew at each call. The file space's number comes from the table just fetched
    // and must be in the spec before the query goes out; the loop ends at the first answer that is
    // not ok.
    std::vector<BackupObject> found() {
        ServerCorrTable table;
        EXPECT_EQ(table.ctGetTable(*session), Rc());
        fileSpec_t spec = fmNewFileSpec(fileSpace, u"\\LOCAL_VERSIONS\\*", u"\\*");
        spec.fsID = table.ctFindCorrItem(fileSpace)->fsID;
        EXPECT_EQ(cuBackQryEnh(*session, {.spec = spec, .objType = ObjType::groupBase}), Rc());
        BackupAnswers answers(*session);
        BackupObject object;
        std::vector<BackupObject> all;
        while (cuGetBackQryResp(answers, object).ok()) all.push_back(object);
        return all;
    }

    const std::u16string repositoryDirectory = u"C:\\home\\fssnapshots\\LSM_REP_LOG_VOL_SNAP";
    // Members are destroyed in reverse order, so these outlive the server and session whose watch
    // counts in them.
    std::atomic<int> verbs = 0, waits = 0;  // while there are sessions
    // Must stand before the server and the session: it is built ahead of them and goes after them.
    TestEngine engine{"NODENAME TESTNODE\nCOMMMETHOD TSMEM\nVSSALTSTAGINGDIR C:\\home\n"};
    const std::u16string fileSpace = u"\\\\" + std::u16string(psGetSysInfo().szComputerName) + u"\\c$";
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
    // Only the server loses the middle object. The reconcile must then remove the local version
    // and its snapshot set, or the count inside versions() would not match.
    ASSERT_EQ(GroupRecoveryProcess(*session, objects()[1]), Rc());
    EXPECT_EQ(reconcile(), Rc());
    EXPECT_EQ(versions(), 2u);
    EXPECT_EQ(objects().size(), 2u);
}

// Who has lost his backups needs them more than ever.
TEST_F(VersionsAtServer, stayWhenTheServerHasLostThem) {
    for (int i = 0; i < 3; ++i) backUp(i);
    // The list of ids is fetched once, before the first deletion, so the loop is not disturbed by
    // what it deletes.
    for (const std::uint64_t object : objects()) ASSERT_EQ(GroupRecoveryProcess(*session, object), Rc());
    EXPECT_EQ(reconcile(), Rc());
    EXPECT_EQ(versions(), 3u);
    EXPECT_EQ(objects().size(), 3u);  // it was told again
    // A second run shows that the objects sent again are matched to the local versions and not
    // taken for strangers.
    EXPECT_EQ(reconcile(), Rc());
    EXPECT_EQ(versions(), 3u);
}

TEST_F(VersionsAtServer, loseNothingWhenTheConnectionIsCut) {
    for (int i = 0; i < 3; ++i) backUp(i);
    snapshots.sets.erase(snapshots.sets.begin());
    server.dropLineAt<verb::FSQry>();
    EXPECT_NE(reconcile(), Rc());
    session = signOn();
    // The first cut came at the file space query, this one later, at the query for the backups. An
    // answer that never came must not count as "the server has none": the two versions whose
    // snapshots still exist have to stay.
    server.dropLineAt<verb::BackQryEnhanced3>();
    EXPECT_NE(reconcile(), Rc());
    EXPECT_EQ(versions(), 2u);
    session = signOn();
    EXPECT_EQ(reconcile(), Rc());
    EXPECT_EQ(versions(), 2u);
    EXPECT_EQ(objects().size(), 2u);
}

TEST_F(VersionsAtServer, areOpenAsLongAsAStorageSystemCopiesThem) {
    const auto state = [&] { return vssGroupInformationOf(found().front().attrib)->state; };
    // Put in before backUp(0), which then finds set0 and leaves stillMade true.
    snapshots.sets.push_back({.setId = u"set0", .stillMade = true});
    backUp(0);
    EXPECT_EQ(state(), VssGroupInformation::open);
    EXPECT_EQ(reconcile(), Rc());
    EXPECT_EQ(state(), VssGroupInformation::open);
    // The copy is finished. The next reconcile learns this through stillMade and moves the group
    // on from open.
    snapshots.sets.front().stillMade = false;
    EXPECT_EQ(reconcile(), Rc());
    EXPECT_EQ(state(), VssGroupInformation::updated);
    std::vector<CDataContainer> kept;
    ASSERT_EQ(CLocalPolicyManager(u"C:\\home", snapshots).lpmQuery(kept), Rc());
    EXPECT_EQ(kept.front().getProperty(LmProperty::LM_COPY_STATE), u"");
}

// Others can use the repository whenever the server is asked or told something.
TEST_F(VersionsAtServer, goByTheirPolicyOnBothSides) {
    server.server().setWatch([&](const ReceivedVerb&, std::uint16_t&) {
        RepositoryLock repository;
        ++verbs;
        // Tries the lock without waiting for each verb the server receives. A failure means that
        // somebody held the repository during the exchange.
        waits += repository.lsmLockLocalRepository(repositoryDirectory, 0s) != LsmResult::ok;
        return StorageServer::Intervention::none;
    });
    session = signOn();
    for (int i = 0; i < 7; ++i) backUp(i);  // the class has no limit: three are kept
    EXPECT_EQ(versions(), 3u);
    EXPECT_EQ(objects().size(), 3u);
    // Without this, waits could be 0 merely because the watch never ran.
    EXPECT_GT(verbs, 0);
    EXPECT_EQ(waits, 0);
}

// Of a backup all folders stay, or none.
TEST_F(VersionsAtServer, goWithTheBackupThatFailed) {
    backUp(0);
    for (const std::u16string_view folder : {u"\\a", u"\\b", u"\\c"}) backUp(1, folder);
    // One object of set0 and three of set1. Rolling back set1 must take all three, which leaves 1.
    EXPECT_EQ(objects().size(), 4u);
    EXPECT_EQ(CLocalPolicyManager(u"C:\\home", snapshots).lpmBackupRollback(u"set1"), Rc());
    EXPECT_EQ(reconcile(), Rc());
    EXPECT_EQ(versions(), 1u);
    EXPECT_EQ(objects().size(), 1u);
}

// Two nodes have told of the same disk. Who may not speak for the other one hears of his own.
TEST_F(VersionsAtServer, tellHowMuchIsProtected) {
    ASSERT_EQ(psFileCreateDir(u"C:\\srv"), Rc());
    backUp(0);
    backUp(1);
    VssCapacity capacity;
    EXPECT_EQ(vssGetCapacityInfo(*session, u"Paper", {}, capacity), Rc(144));
    for (const std::u16string_view node : {u"", u"STRANGER"}) {
        ASSERT_EQ(vssGetCapacityInfo(*session, protectedVolumes, node, capacity), Rc()) << node.size();
        // Two backups of the same folder count as one volume.
        EXPECT_EQ(capacity.serverVolumes, 1u);
        EXPECT_GT(capacity.serverCapacity, 0u);
        // Asking on behalf of another node must leave the session under its own name, and its own
        // objects still in sight.
        EXPECT_EQ(session->attr.names.node(), TestStorageServer::node);
        EXPECT_EQ(objects().size(), 2u);
    }
    std::vector<VolumeCapacity> volumes;
    // The first number is the upper 32 bits of the size, the second the lower: \1\0 gives 1 * 2^32
    // + 0. The third name differs from the second only in case, so it adds no volume and its 5
    // does not replace that size. The last two, with no number or no path, add nothing, which
    // leaves two volumes.
    for (const char16_t* name :
         {u"\\0\\1048575\\C:", u"\\1\\0\\C:\\srv", u"\\0\\5\\c:\\SRV", u"\\x\\5\\C:", u"\\0\\5"})
        addToManagedCapacityList(name, volumes);
    ASSERT_EQ(volumes.size(), 2u);
    EXPECT_EQ(volumes[1].capacity, 1ULL << 32);
}

}  // namespace
}  // namespace zar
