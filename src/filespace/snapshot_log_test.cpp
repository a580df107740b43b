/*
 * Takes the change log through opening, filling, committing, closing and reopening on a
 * TestMachine, and checks the result codes that tell whether it can still be used. Log fixes the
 * arguments that the tests share, so a test names only a base snapshot and at times a volume.
 * State passes from step to step through the log's file: what one Log object leaves there is what
 * SnapdiffCheckDB and the next open find.
 */
#include "filespace/snapshot_log.h"

#include <gtest/gtest.h>

#include "base/text/format.h"
#include "base/trace/trace_flags.h"
#include "filespace/codes.h"
#include "filespace/snapshot_report.h"
#include "object/attributes.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

const std::u16string directory = u"C:\\logs";
const std::u16string volume = u"/vol/../v1";

struct Log : SnapdiffDB {
    Rc open(const std::u16string& base, const std::u16string& ofVolume = volume) {
        return snapdiffDBInit(ofVolume, base, u"diff", u"/mnt", 2, directory, false);
    }
    SnapdiffAction actionOf(std::u16string_view key) {
        // A failed lookup gives other, so a check against create also fails when the key is
        // missing.
        SnapdiffChange change;
        return snapdiffDBQueryEntry(key, change).ok() ? change.action : SnapdiffAction::other;
    }
    unsigned count() {
        unsigned changes = 0;
        EXPECT_TRUE(SnapdiffDBQuery([&](std::u16string_view, const SnapdiffChange&) {
                        return ++changes, Rc{};
                    }).ok());
        return changes;
    }
};

TEST(SnapshotLog, keepsFailedObjectsUntilTheyAreCommitted) {
    TestMachine machine;
    EXPECT_EQ(SnapdiffCheckDB(volume, directory), rc::snapLogMissing);
    {
        Log log;
        ASSERT_TRUE(log.open(u"base1").ok());
        EXPECT_EQ(SnapdiffCheckDB(volume, directory), rc::snapLogInUse);
        const SnapdiffChange newDir{.type = SnapdiffType::directory};
        const SnapdiffChange changedDir{.action = SnapdiffAction::modify, .type = SnapdiffType::directory};
        ASSERT_TRUE(log.snapdiffDBAddEntry(u"/a", newDir, u'/').ok());
        // The second entry for a key must not replace the first: a directory that was created and
        // then modified stays a create, and only dirCreates goes up.
        ASSERT_TRUE(log.snapdiffDBAddEntry(u"/a", changedDir, u'/').ok());
        ASSERT_TRUE(log.snapdiffDBAddEntry(u"/a/f\xE4", {}, u'/', true).ok());
        EXPECT_EQ(log.actionOf(u"\\a"), SnapdiffAction::create);
        EXPECT_EQ(log.control().counts.dirCreates, 1u);
        EXPECT_EQ(log.control().counts.dirModifies, 0u);

        log.SnapdiffAddCommittedObject(fmNewFileSpec(u"", u"\\a", u"\\f\xE4"));
        // Nothing was logged under this name; taking it out must not fail the whole list.
        log.SnapdiffAddCommittedObject(fmNewFileSpec(u"", u"", u"\\never there"));
        EXPECT_TRUE(log.SnapdiffProcessComittedList().ok());
        EXPECT_EQ(log.count(), 1u);
        EXPECT_TRUE(log.processSnapdiffFailuresList({{u"\\a\\again", objectType::file}}).ok());
    }
    // Leaving the block destroyed the Log without a call of SnapdiffDBClose, and the check must
    // still pass, so the destructor has to close the log.
    EXPECT_TRUE(SnapdiffCheckDB(volume, directory).ok());

    Log log;
    EXPECT_EQ(log.open(u"base2", u"/vol/../v2"), Rc{});  // a log of its own
    EXPECT_TRUE(log.SnapdiffDBClose(SnapdiffDB::Closing::reset).ok());
    ASSERT_TRUE(log.open(u"base1").ok());
    EXPECT_TRUE(log.sameBase());
    EXPECT_EQ(log.actionOf(u"\\a\\again"), SnapdiffAction::create);
    // Counts are of entries added, not of entries left: the first file made 1, its commit took
    // nothing off, and the failed object brought it to 2.
    EXPECT_EQ(log.control().counts.fileCreates, 2u);
    EXPECT_TRUE(log.SnapdiffSetResetBit().ok());
    EXPECT_TRUE(log.SnapdiffDBClose(SnapdiffDB::Closing::keep).ok());
    EXPECT_EQ(SnapdiffCheckDB(volume, directory), rc::snapLogReset);
    EXPECT_TRUE(snapdiffResetDB(directory, volume).ok());
    ASSERT_TRUE(log.open(u"base3").ok());
    EXPECT_EQ(log.count(), 0u);
}

TEST(SnapshotLog, oneThatWasNotClosedAsksForAFullBackup) {
    TestMachine machine;
    const std::string file = "logs/SnapdiffChangeLog__%2Fvol%2F..%2Fv1__.krvDB";
    std::string leftOpen;
    {
        Log log;
        ASSERT_TRUE(log.open(u"base").ok());
        // Read while the log is open and written back after the destructor ran, so the file looks
        // as if its process had ended without closing it.
        leftOpen = machine.read(file);
    }
    machine.write(file, leftOpen);
    EXPECT_EQ(SnapdiffCheckDB(volume, directory), rc::snapLogCorrupt);
    Log log;
    EXPECT_EQ(log.open(u"base"), rc::snapLogCorrupt);
    EXPECT_EQ(machine.read(file), leftOpen);
    EXPECT_EQ(SnapdiffMapResetRc(rc::snapLogCorrupt), rc::snapLogReset);
    EXPECT_EQ(SnapdiffMapResetRc(rc::snapLogInUse), Rc{-1});
}

TEST(SnapshotLog, isListedAsText) {
    TestMachine machine;
    Log log;
    ASSERT_TRUE(log.open(u"base").ok());
    for (const char16_t* path : {u"\\a", u"\\b", u"\\\xE9"})
        ASSERT_TRUE(log.snapdiffDBAddEntry(path, {}, u'\\', true).ok());
    // Flag 1 lists all three paths, flag 2 only the one above 0x7F, hence totals of 3 and 1. Both
    // rounds append to one file, but a total of 1 can come only from the second.
    for (const std::int32_t flag : {1, 2}) {
        setTestFlag(TEST_SNAPDIFFCHANGELOG, true, flag);
        SnapdiffReport report;
        ASSERT_TRUE(report.SnapdiffDumpDB(log, u"C:\\").ok());
        ASSERT_TRUE(log.SnapdiffDBQuery([&](std::u16string_view key, const SnapdiffChange& change) {
                           return report.SnapdiffPrintHeader(key, change);
                       })
                        .ok());
        ASSERT_TRUE(report.SnapdiffPrintStats().ok());
        const std::string text = machine.read("snapdiff.changelog");
        EXPECT_NE(text.find("* file create "), std::string::npos);
        EXPECT_NE(text.find(formatNarrow("    Total Changes: %d\r\n", flag == 1 ? 3 : 1)), std::string::npos)
            << text;
    }
    clearTestFlags();
}

}  // namespace
}  // namespace zar
