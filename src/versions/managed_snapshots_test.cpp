/*
 * Checks the query for managed snapshots against a repository on a test machine. add() writes
 * versions straight into the repository, under its lock, and the tests then read them back through
 * the policy manager, as programs do. Each version has two snapshots, so the expected numbers are
 * twice those of the versions that match.
 */
#include "versions/managed_snapshots.h"

#include <gtest/gtest.h>

#include "base/messages/test_messages.h"
#include "platform/test_machine.h"
#include "session/session.h"
#include "settings/current_options.h"
#include "versions/codes.h"

namespace zar {
namespace {

using enum LmProperty;

struct ManagedSnapshotsTest : testing::Test {
    void SetUp() override { session.attr.names.setNode(u"ANNA"); }

    // Of two volumes, which are seen in a folder each.
    void add(std::u16string_view set, std::u16string_view node, std::u16string_view date) {
        RepositoryLock repository;
        std::u16string directory;
        ASSERT_TRUE(versions.directory(directory).ok());
        ASSERT_EQ(repository.lsmLockLocalRepository(directory), LsmResult::ok);
        krvSnapVolumeList_t volume;
        volume.sourceName = u"C:";
        volume.targetName = u"copy";
        // The properties are set through this reference before the commit, as the later queries go
        // by what the repository holds.
        CDataContainer& version = repository.lsmCreateDataContainer(u"FSSNAPDC_", {volume});
        const std::pair<LmProperty, std::u16string_view> properties[] = {
            {LM_BACKUP_TYPE, u"1"},           {LM_NODENAME, node},     {LM_SNAPSHOTSET_ID, set},
            {LM_SNAPSHOTVOL_ID, u"{1}|{2}"},  {LM_BACKUP_DATE, date},  {LM_BACKUP_OBJNAME, u"\\\\pc\\c$"},
            {LM_SNAPSHOT_STAGEDIR, u"C:\\s"}, {LM_MGMT_NAME, u"DAILY"}};
        for (const auto& [id, value] : properties) version.setProperty(id, std::u16string(value));
        ASSERT_EQ(repository.lsmCommit(), LsmResult::ok);
    }
    std::size_t count(const snapInfoQuery& query) {
        std::vector<snapInfoQueryEntry> entries;
        const Rc rc = lpmQueryManagedSnapShots(versions, session, query, entries);
        // The code and the list have to agree: 6213 exactly when nothing was found.
        EXPECT_EQ(rc, entries.empty() ? Rc(6213) : Rc());
        return entries.size();
    }

    TestMachine machine;
    TestMessages messages;
    CLocalPolicyManager versions{u"C:\\staging", machineSnapshots()};
    SessionObject session{std::make_shared<OptionSet>(), Counted::no};
};

TEST_F(ManagedSnapshotsTest, areFoundByWhatIsKnownOfThem) {
    // An empty repository is a case of its own: no entries, and the code for none.
    EXPECT_EQ(count({}), 0u);
    add(u"{a}", u"ANNA", u"20261224180000");
    add(u"{b}", u"ANNA", u"20261231180000");
    add(u"{c}", u"BOB", u"20261231180000");
    // Two of the three versions belong to ANNA, the session's node, which makes 4 snapshots; BOB's
    // don't appear in any case. Asking for "{2}" still gives 4, since a version comes with all its
    // snapshots, and the date of the 24th leaves one version, thus 2.
    const struct {
        snapInfoQuery query;
        std::size_t found;
    } cases[] = {{{}, 4},
                 {{.snapshotId = u"{2}"}, 4},
                 {{.fsName = u"\\\\PC\\C$"}, 4},
                 {{.fsName = u"\\\\pc\\d$"}, 0},
                 {{.mcName = u"*"}, 4},
                 {{.mcName = u"WEEKLY"}, 0},
                 {{.backupDate = u"20261224180000"}, 2}};
    for (const auto& c : cases) EXPECT_EQ(count(c.query), c.found) << &c - cases;
}

TEST_F(ManagedSnapshotsTest, aSetThatIsSeenIsNotGivenBack) {
    add(u"{a}", u"ANNA", u"20261224180000");
    ASSERT_TRUE(versions.lpmSetSnapshotSetImported(session, u"{a}", true).ok());
    std::vector<snapInfoQueryEntry> entries;
    ASSERT_TRUE(lpmQueryManagedSnapShots(versions, session, {}, entries).ok());
    EXPECT_TRUE(entries.front().isImported);
    EXPECT_EQ(entries.front().snapShotId, u"{1}");
    EXPECT_EQ(entries.back().snapShotId, u"{2}");
    // As long as the version has an exposed name, even one for another machine, its set can't be
    // marked as given back. Clearing the name lifts that.
    ASSERT_TRUE(versions.lpmSetSnapshotExposedName(u"FSSNAPDC_1", u"<REMOTESERVER:>C:\\seen").ok());
    EXPECT_EQ(versions.lpmSetSnapshotSetImported(session, u"{a}", false), Rc(144));
    ASSERT_TRUE(versions.lpmSetSnapshotExposedName(u"FSSNAPDC_1", u"").ok());
    // Here the set id is empty, and the mark still goes from the version of set "{a}", as the last
    // query shows.
    EXPECT_TRUE(versions.lpmSetSnapshotSetImported(session, u"", false).ok());
    entries.clear();
    ASSERT_TRUE(lpmQueryManagedSnapShots(versions, session, {}, entries).ok());
    EXPECT_FALSE(entries.back().isImported);
}

}  // namespace
}  // namespace zar
