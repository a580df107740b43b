/*
 * Registers file spaces, queries them by name, changes single facts and renames old names, all
 * against a fake server whose `fileSpaces` a test can fill with give() and inspect afterwards.
 * Where a test runs the registration repeatedly with fresh tables, only the server's list carries
 * over from one pass to the next. Setting `refusal` makes the server turn requests down, and
 * `peer` counts the verbs that reached it.
 */
#include "filespace/registration.h"
#include "base/codes.h"
#include "filespace/codes.h"
#include "system/codes.h"

#include "filespace/attribute_updates.h"
#include "filespace/name_migration.h"
#include "filespace/test_file_space_server.h"
#include "platform/text/text.h"
#include "session/session.h"

namespace zar {
namespace {

using Registration = FileSpaceServer;
using Names = std::vector<std::u16string>;

fileSpec_t folderOnC() {
    return fmNewFileSpec(u"\\\\pc1\\c$", u"\\home\\anna", u"\\*");
}

TEST_F(Registration, theFirstBackupRegistersTheFileSpaceAndTheSecondFindsIt) {
    for (int run = 0; run < 2; ++run) {
        ClientCorrTable clientTable;
        ServerCorrTable serverTable;
        ASSERT_EQ(serverTable.ctGetTable(*session), Rc());
        EXPECT_EQ(serverTable.ctGetCount(), run);
        // Two spellings of the same drive: the first specification registers the file space or
        // finds it, and the second must end at the same number 1 and the same UNC name.
        for (fileSpec_t spec : {folderOnC(), fmNewFileSpec(u"C:", u"\\tmp", u"\\x")}) {
            std::u16string name;
            ASSERT_EQ(fsPrepareFilespace(*session, clientTable, serverTable, spec, &name), Rc());
            EXPECT_EQ(name, u"\\\\pc1\\c$");
            EXPECT_EQ(spec.fsID, 1u);
            EXPECT_EQ(spec.space->fsCSType, 1);
            EXPECT_EQ(spec.space->serverFsName, name);
            ASSERT_TRUE(spec.space->corrEntry);
            EXPECT_EQ(spec.space->corrEntry->fsID, 1u);
        }
        EXPECT_EQ(clientTable.ctGetCount(), 1u);
        ASSERT_EQ(fileSpaces.size(), 1u);
        EXPECT_GT(fileSpaces[0].capacity, 0u);
        EXPECT_EQ(serverTable.ctFindCorrItem(1)->driveLetter(), u'C');
        fileSpaces[0].capacity = 0;  // the second run says it again
    }
    // Two runs with two specifications each make four preparations, and just the very first may
    // add.
    EXPECT_EQ(peer.count("FSAdd"), 1);
}

TEST_F(Registration, whatTheServerRefusesIsNotKnown) {
    ClientCorrTable clientTable;
    ServerCorrTable serverTable;
    fileSpec_t spec = folderOnC();
    refusal = 11;
    EXPECT_EQ(fsPrepareFilespace(*session, clientTable, serverTable, spec), rc::noServerSpace);
    refusal = rc::fileSpaceExists.number();  // but it does not
    EXPECT_EQ(fsPrepareFilespace(*session, clientTable, serverTable, spec), rc::fileSystemUnusable);
    // Neither refusal may leave a trace in the specification or the table; otherwise the last call
    // below would take the file space as known without asking for it.
    EXPECT_EQ(spec.fsID, 0u);
    EXPECT_EQ(serverTable.ctGetCount(), 0u);
    refusal = 0;
    EXPECT_EQ(fsPrepareFilespace(*session, clientTable, serverTable, spec), Rc());
    EXPECT_EQ(spec.fsID, 1u);
}

TEST_F(Registration, aServerThatTookOverMayNotTakeData) {
    const struct {
        std::uint32_t delay;
        Rc rc;
    } cases[] = {{0xFFFFFFFE, rc::fileSpaceReadOnly}, {0, rc::success}, {30, rc::success}};  // the run waits
    give(u"\\\\pc1\\c$");
    for (const auto& c : cases) {
        fileSpaces[0].failOverWriteDelay = c.delay;
        // Set to 0 in each pass, so that another value afterwards proves that this pass sent the
        // facts.
        fileSpaces[0].capacity = 0;
        ClientCorrTable clientTable;
        ServerCorrTable serverTable;
        fileSpec_t spec = folderOnC();
        EXPECT_EQ(fsPrepareFilespace(*session, clientTable, serverTable, spec), c.rc) << c.delay;
        // With a delay of 30 the preparation succeeds, yet the facts are not sent: the capacity is
        // still 0. Only a delay of 0 changes it.
        EXPECT_EQ(fileSpaces[0].capacity != 0, c.delay == 0) << c.delay;
    }
}

TEST_F(Registration, wildcardsInANameAreLetters) {
    FileSpaceRecord added;
    EXPECT_EQ(cuFSAdd(*session, {.fsName = u"vm*1"}), Rc());
    EXPECT_EQ(fsQueryByName(*session, u"vm*1", added), Rc());
    fileSpaces.clear();
    for (const char16_t* name : {u"\\\\pc1\\data1", u"\\\\pc1\\data?", u"\\\\pc1\\data*"}) give(name);
    give(u"\\\\pc1\\old", 1252);
    // Numbers follow the order of the give() calls, so `data?` is 2 and `data*` is 3. A number of
    // 0 stands for no match: `d*` would fit three names as a pattern but is the name of none, and
    // `OLD` differs from `old` in case.
    const struct {
        const char16_t* name;
        std::uint32_t fsID;
    } cases[] = {{u"\\\\pc1\\data?", 2}, {u"\\\\pc1\\data*", 3}, {u"\\\\pc1\\d*", 0},
                 {u"\\\\pc1\\old", 4},   {u"\\\\pc1\\OLD", 0},   {u"\\\\pc1\\\u4e2d", 0}};
    for (const auto& c : cases) {
        FileSpaceRecord record;
        EXPECT_EQ(fsQueryByName(*session, c.name, record), c.fsID ? Rc() : Rc(abortReason::noMatch))
            << toUtf8(c.name);
        EXPECT_EQ(record.fsID, c.fsID) << toUtf8(c.name);
    }
}

TEST_F(Registration, aRestoreOnlyLooksItUp) {
    give(u"\\\\pc1\\c$");
    ServerCorrTable serverTable;
    ASSERT_EQ(serverTable.ctGetTable(*session), Rc());
    fileSpec_t spec = folderOnC();
    EXPECT_EQ(fsPrepareFilespaceForRestore(serverTable, spec), Rc());
    EXPECT_EQ(spec.fsID, 1u);
    // Drive D was never given to the server, so the lookup fails and the list must still hold one
    // file space.
    fileSpec_t other = fmNewFileSpec(u"\\\\pc1\\d$", u"\\", u"\\*");
    EXPECT_EQ(fsPrepareFilespaceForRestore(serverTable, other), Rc(abortReason::noMatch));
    EXPECT_EQ(fileSpaces.size(), 1u);
}

TEST_F(Registration, factsChangeOneByOne) {
    FileSpaceRecord& record = give(u"\\\\pc1\\c$");
    FsInfoRecord info;
    ASSERT_EQ(fsSetFSInfo(info, 3, 27, 0, {.name = u"base", .timeStamp = 7, .flags = {}}), Rc());
    record.fsInfo.assign(info.begin(), info.end());
    EXPECT_EQ(fsUpdDriveNumber(*session, record.fsName, 4), Rc());
    // The drive number shares its bytes with the snapshot's name, so changing the one must keep
    // the other.
    const fsInfo_t changed = fsGetFSInfo(fileSpaces[0].fsInfo);
    EXPECT_EQ(changed.lastFSLetter, 4);
    EXPECT_EQ(changed.snapshot.name, u"base");
    // An unknown name and an unknown number are refused with different codes.
    EXPECT_EQ(fsTypeUpdate(*session, u"\\\\pc1\\x$", u"FAT"), rc::unknownFileSpace);
    EXPECT_EQ(fsUpdUnicodeName(*session, 9, record.fsName), rc::invalidFileSystem);
    EXPECT_EQ(fsUpdateAndQuery(*session, 1, record.fsName, fsUpdate::backupStarts), Rc());
}

// --- Names of older clients ---

fsStatInfo_t volume(std::u16string_view name, std::u16string_view label) {
    fsStatInfo_t info;
    info.valid = true;
    info.fsVolumeName = name;
    info.label = label;
    info.driveLetter = u'C';
    return info;
}

TEST_F(Registration, aFileSpaceNamedByItsLabelGetsTheNameOfTheVolume) {
    const fsStatInfo_t info = volume(u"\\\\pc1\\c$", u"DATA");
    // Byte 7 holds the drive number as fsDriveNumber counts it: 4 is D and 3 is C, the letter that
    // volume() sets.
    give(u"DATA").fsInfo[7] = 4;
    EXPECT_EQ(fsNameMigrate(*session, info), Rc());
    EXPECT_EQ(names(), Names{u"DATA"});  // it is that of drive D:
    fileSpaces[0].fsInfo[7] = 3;
    EXPECT_EQ(fsNameMigrate(*session, info), Rc());
    EXPECT_EQ(names(), Names{u"\\\\pc1\\c$"});
    give(u"DATA").fsInfo[7] = 3;
    EXPECT_EQ(fsNameMigrate(*session, info), Rc());
    EXPECT_EQ(names(), (Names{u"\\\\pc1\\c$", u"DATA"}));  // one has the name already
}

TEST_F(Registration, namesThatDifferInCaseAreMovedAside) {
    setTestFlag(TEST_CASESENSITIVE, false);
    const fsStatInfo_t info = volume(u"\\\\pc1\\v", {});
    // Neither name is spelled exactly like the volume. The one with the later start, of January 2,
    // gets the volume's name; the older one is moved aside to `_save_02`, because `_save_01` is
    // taken.
    give(u"\\\\PC1\\v").backStartDate = dsDate(2026, 1, 1);
    give(u"\\\\pc1\\V").backStartDate = dsDate(2026, 1, 2);
    give(u"\\\\pc1\\v_save_01");
    EXPECT_EQ(fsNameMigrateVMP(*session, info), Rc());
    EXPECT_EQ(names(), (Names{u"\\\\pc1\\v_save_02", u"\\\\pc1\\v", u"\\\\pc1\\v_save_01"}));
    give(u"\\\\PC1\\V").backStartDate = dsDate(2026, 1, 3);
    EXPECT_EQ(fsNameMigrateVMP(*session, info), Rc());
    EXPECT_EQ(names()[1], u"\\\\pc1\\v");  // stays, though it is older
    EXPECT_EQ(names()[3], u"\\\\pc1\\v_save_03");
}

}  // namespace
}  // namespace zar
