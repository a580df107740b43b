/*
 * Exercises the tables that pair the server's file spaces with this machine's file systems, and
 * the renaming of file spaces without Unicode. The fixture keeps a list of records that give()
 * extends, and a peer that plays the server from it. A table sees a change of that list at its
 * next ctGetTable, which asks the peer anew. Some tests replace the peer's answer to single verbs,
 * to bring about a lost connection or a backup set.
 */
#include "filespace/known_names.h"
#include "filespace/test_file_space_server.h"
#include "filespace/unicode_rename.h"
#include "options/policy/policy_object.h"
#include "platform/text/text.h"
#include "session/codes.h"
#include "session/session.h"
#include "system/codes.h"
#include "wire/object_set_verbs.h"

namespace zar {
namespace {

using Correlation = FileSpaceServer;

TEST_F(Correlation, theTableHasTheFileSpacesOfThisPlatform) {
    // Byte 7 holds the number of the drive, counted from A as 1: 3 is C: and 4 is D:.
    give(u"\\\\pc1\\c$").fsInfo[7] = 3;
    give(u"LABEL").fsInfo[7] = 4;
    give(u"/home").dirDelimiter = u'/';
    // It uses the slash as /home does, yet it must stay in the table, which therefore counts three
    // of the four.
    FileSpaceRecord& machines = give(u"\\VMFULL-a");
    machines.dirDelimiter = u'/';
    machines.fsType = u"API:KRVVM";
    ServerCorrTable table;
    ASSERT_EQ(table.ctGetTable(*session), Rc());
    ASSERT_EQ(table.ctGetCount(), 3u);
    EXPECT_EQ(table.ctFindCorrItem(u"\\\\pc1\\c$")->driveName, u"\\\\pc1\\c$");
    EXPECT_EQ(table.ctFindCorrItem(u"LABEL")->driveName, u"D:");
    // IDs follow the order of the give() calls from 1, so 4 is the last one and 3 is /home, which
    // was left out.
    EXPECT_EQ(table.ctFindCorrItem(4)->driveName, u"\\VMFULL-a");
    EXPECT_FALSE(table.ctFindCorrItem(3));
    // Case counts in this lookup: label does not find LABEL.
    EXPECT_FALSE(table.ctFindCorrItem(u"label"));
    EXPECT_EQ(table.ctGetSortedItems().front()->fsName, u"LABEL");

    ServerFileSpaces known(table, *session);
    ASSERT_EQ(known.load(), Rc());
    EXPECT_EQ(known.localForm(u"\\\\pc1\\c$"), u"C:");
    EXPECT_EQ(known.localForm(u"LABEL"), u"D:");
    EXPECT_EQ(known.localForm(u"/home"), std::nullopt);
    EXPECT_EQ(known.find(u"LABEL")->fsID, 2u);
}

TEST_F(Correlation, entriesOutliveTheTableThatIsLoadedAgain) {
    give(u"\\\\pc1\\c$");
    ServerCorrTable table;
    ASSERT_EQ(table.ctGetTable(*session), Rc());
    // Held across the reload below, which drops the entry from the table but must leave it
    // readable here.
    const ServerCorrEntryPtr entry = table.ctFindCorrItem(1);
    fileSpaces.clear();
    EXPECT_EQ(table.ctGetTable(*session), Rc());  // a node without file spaces
    EXPECT_EQ(table.ctGetCount(), 0u);
    EXPECT_EQ(entry->fsName, u"\\\\pc1\\c$");

    give(u"\\\\pc1\\c$");
    ASSERT_EQ(table.ctGetTable(*session), Rc());
    // The table has one entry by now; a load that fails must not leave it there as if it were
    // current.
    peer.on<verb::FSQry>([](TestPeer::Client&, const ReceivedVerb&) { return rc::connectionClosed; });
    EXPECT_TRUE(table.ctGetTable(*session).failed());
    EXPECT_EQ(table.ctGetCount(), 0u);
}

TEST_F(Correlation, theTableOfASetIsLoadedByItsName) {
    // Wider than 32 bits, so that an ID cut to its lower half, 5, would not match in the LoadToc
    // handler.
    constexpr std::uint64_t id = 0x100000005;
    constexpr std::uint32_t token = 77;
    int loaded = 0;
    peer.on<verb::ObjectSetQuery>([&](TestPeer::Client& client, const ReceivedVerb&) {
        verb::ObjectSetInsNorm set;
        set.objectSetName = u"MAY";
        set.protocol = 7;
        set.objId = id;
        set.tocExists = 1;
        const Rc rc = send(client.connection, set);
        return rc.ok() ? TestPeer::endQuery(client) : rc;
    });
    peer.on<verb::LoadToc>([&](TestPeer::Client& client, const ReceivedVerb& verb) {
        verb::LoadToc load;
        if (const Rc rc = verb.read(load); rc.failed()) return rc;
        loaded += load.idList.size() == 1 && load.idList[0] == id;
        verb::LoadTocResp state;
        state.verbVersion = 1;
        state.status = 2;
        state.tocSetToken = token;
        return send(client.connection, state);
    });
    peer.on<verb::FSQryEnhanced>([&](TestPeer::Client& client, const ReceivedVerb& verb) {
        verb::FSQryEnhanced question;
        if (const Rc rc = verb.read(question); rc.failed()) return rc;
        verb::FSQryRespEnhanced2 answer;
        answer.fsName = question.tocSetToken == token ? u"of the set" : u"of the node";
        answer.fsID = 3;
        answer.fsType = u"NTFS";
        const Rc rc = send(client.connection, answer);
        return rc.ok() ? TestPeer::endQuery(client) : rc;
    });
    ServerCorrTable table;
    table.ctSetBackupSetName(u"may");
    ASSERT_EQ(table.ctGetTable(*session), Rc());
    EXPECT_TRUE(table.ctFindCorrItem(u"of the set"));
    // The second load goes on with the token it has, so the counter stays at 1.
    ASSERT_EQ(table.ctGetTable(*session), Rc());
    EXPECT_EQ(loaded, 1);
    // The peer still answers MAY to every set query, so the client itself has to notice that june
    // is not there.
    table.ctSetBackupSetName(u"june");
    EXPECT_EQ(table.ctGetTable(*session), Rc(42));
    EXPECT_EQ(table.ctGetCount(), 0u);
}

TEST_F(Correlation, aBackupBuildsOnTheLastOneOnlyWhenThatIsSound) {
    PolicySet policy = TestPeer::standardPolicy();
    policy.activation = dsDate(2026, 1, 10);
    ASSERT_EQ(session->policy->setActive(std::make_shared<const PolicySet>(policy), {}), Rc());
    const dsDate before(2026, 1, 5), after(2026, 1, 15), late(2026, 1, 20);
    // The policy became active on the 10th, between `before` (5th) and `after` (15th). A backup
    // begun on the 5th is therefore unsound although it was completed on the 20th. A deletion at
    // the very moment of completion counts as one since then, and in the last row the changed
    // policy outranks it.
    const struct {
        dsDate started, completed, deleted;
        FsIntegrity integrity;
    } cases[] = {
        {after, late, {}, FsIntegrity::isIntegral},     {{}, {}, {}, FsIntegrity::noIncremental},
        {after, {}, {}, FsIntegrity::noIncremental},    {after, late, late, FsIntegrity::deletedSince},
        {before, late, {}, FsIntegrity::policyChanged}, {before, late, late, FsIntegrity::policyChanged},
    };
    for (const auto& c : cases) {
        FileSpaceRecord& record = give(formatText(u"\\\\pc1\\%d", fileSpaces.size()));
        record.backStartDate = c.started;
        record.backCompleteDate = c.completed;
        record.deletionDate = c.deleted;
    }
    ServerCorrTable table;
    ASSERT_EQ(table.ctGetTable(*session), Rc());
    for (std::size_t i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(table.ctCheckFSIntegrity(*session, fileSpaces[i].fsName), cases[i].integrity) << i;
    EXPECT_EQ(table.ctCheckFSIntegrity(*session, u"x"), FsIntegrity::noFileSpace);
}

TEST_F(Correlation, theMachinesFileSystemsAreListed) {
    std::filesystem::create_directory(process.machine.folder() + "/D");
    process.machine.machine().paths().mapDrive(u'D', process.machine.folder() + "/D");
    ClientCorrTable table;
    ASSERT_EQ(table.fsFindDrive(), Rc());
    const ClientCorrEntryPtr drive = table.ctFindItem(u"\\\\pc1\\d$");
    ASSERT_TRUE(drive);
    EXPECT_EQ(drive->ctGetDriveName(), u"D:");
    // The same entry answers to the drive letter and to the network name.
    EXPECT_EQ(table.ctFindItem(u"D:"), drive);
    EXPECT_FALSE(table.ctFindItem(u"E:"));

    fileSpec_t spec = fmNewFileSpec(u"\\\\pc1\\d$", u"\\", u"\\*");
    ClientCorrEntryPtr entry;
    EXPECT_EQ(table.ctFindOrAddItem(spec, entry), Rc());
    EXPECT_EQ(entry, drive);
    fileSpec_t gone = fmNewFileSpec(u"Q:", u"\\", u"\\*");
    EXPECT_EQ(table.ctFindOrAddItem(gone, entry), rc::invalidFileSystem);

    std::vector<std::u16string> local;
    for (const LocalFileSystem& fileSystem : MachineFileSystems().list()) local.push_back(fileSystem.volume);
    EXPECT_EQ(local, (std::vector<std::u16string>{u"\\\\pc1\\c$", u"\\\\pc1\\d$"}));
}

// --- File spaces without Unicode ---

TEST_F(Correlation, anOldFileSpaceIsMovedAside) {
    give(u"\\\\pc1\\c$", 1252).fsRenameState = 1;
    give(u"\\\\pc1\\c$_OLD", 1252);
    session->attr.autoFsRename = 1;
    EXPECT_EQ(fsGetFsRenameState(*session), FsRename::allByServer);
    const fileSpec_t spec = fmNewFileSpec(u"\\\\pc1\\c$", u"\\", u"\\*");
    ServerCorrTable table;
    FsRenameId id;
    ASSERT_EQ(fsGetFsRenameId(*session, spec, table, id), Rc());
    EXPECT_TRUE(id.found);
    EXPECT_EQ(id.state, FsRename::check);
    EXPECT_EQ(fsUpdFilespace(*session, spec, id.fsID, table, FsRename::allByServer), Rc());
    // The plain _OLD belongs to the second file space, so a digit follows it, starting from 0.
    EXPECT_EQ(fileSpaces[0].fsName, u"\\\\pc1\\c$_OLD0");
}

TEST_F(Correlation, newNamesFitAndKeepTheirColon) {
    give(u"D_OLD:");
    give(u"D_OLD0:");
    ServerCorrTable table;
    ASSERT_EQ(table.ctGetTable(*session), Rc());
    // 1020 characters and the four of _OLD make 1024, which is kept whole. 1022 would make 1026,
    // so the first four characters give way to the suffix and the length stays 1022.
    const std::u16string fits(1020, u'a'), tooLong(1022, u'a');
    const struct {
        std::u16string name, newName;
    } cases[] = {{u"C:", u"C_OLD:"},
                 {u"D:", u"D_OLD1:"},
                 {fits, fits + u"_OLD"},
                 {tooLong, tooLong.substr(4) + u"_OLD"}};
    for (const auto& c : cases) EXPECT_EQ(fsPrepareNewFsName(c.name, table), c.newName) << toUtf8(c.name);
}

TEST_F(Correlation, nobodyIsAskedInAScheduledSession) {
    session->attr.autoFsRename = 3;
    EXPECT_EQ(fsGetFsRenameState(*session), FsRename::prompt);
    // A scheduled session has nobody to answer, so the same setting no longer leads to a prompt.
    session->attr.sessionType = sessionType::scheduled;
    EXPECT_EQ(fsGetFsRenameState(*session), FsRename::undecided);
}

}  // namespace
}  // namespace zar
