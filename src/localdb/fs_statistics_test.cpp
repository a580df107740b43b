/*
 * Checks the figures both ways through the ini file: counted and saved by one object and loaded by
 * another, and loaded from text written by hand. The first test also puts a second file space into
 * the same file, to show that the sections stay apart. Each test makes its TestMachine first,
 * since the file is reached through it.
 */
#include "localdb/fs_statistics.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/codes.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

TEST(FsStatistics, keepsTheFiguresOfEachFileSystem) {
    TestMachine machine;
    FsStatistics first(u"\\\\pc\\c$", u"C:\\"), second(u"\\\\pc\\d$", u"C:\\");
    EXPECT_EQ(first.load(), rc::notFound);
    first.count({.name = u"\\a", .files = 1});
    first.count({.name = u"\\b", .files = 2});
    first.count({.name = u"\\c", .files = 1});
    // One more expired object makes 3'000'000'000, which is above the signed 32-bit range. The
    // file then holds 3'000'000'000 - 4'294'967'296 = -1'294'967'296, and loading has to turn that
    // back into the unsigned value.
    first.expiredObjs = 2'999'999'999;
    first.count({.expired = 1});
    first.count({.backedUp = 1, .bytes = 10'000'000'000'000});
    EXPECT_TRUE(first.save().ok());
    second.maxPath = 17;
    EXPECT_TRUE(second.save().ok());
    const std::string file = machine.read("krvstats.ini");
    EXPECT_NE(file.find("[fileSystemStatistics.\\\\pc\\c$]"), std::string::npos) << file;
    EXPECT_NE(file.find("expiredObjs=-1294967296"), std::string::npos) << file;
    EXPECT_EQ(file.find("updatedObjs"), std::string::npos) << file;

    FsStatistics again(u"\\\\pc\\c$", u"C:\\");
    ASSERT_TRUE(again.load().ok());
    EXPECT_EQ(again.expiredObjs, 3'000'000'000);
    EXPECT_EQ(again.totalBackupData, 10'000'000'000'000u);
    EXPECT_EQ(again.largestFileSize, 10'000'000'000'000u);
    EXPECT_EQ(again.backedUpObjs, 1u);
    EXPECT_EQ(again.maxDirCount, 2u);
    EXPECT_EQ(again.maxDirName, u"\\b");
    // None of the counted directories gave a longestPath, and the 17 belongs to the other section.
    EXPECT_EQ(again.maxPath, 0u);

    // A figure that became 0 leaves its earlier value.
    again.totalBackupData = 0;
    EXPECT_TRUE(again.save().ok());
    EXPECT_EQ(again.getUint64(FsStatKey::totalBackupData), 10'000'000'000'000u);
}

TEST(FsStatistics, readsWhatPeopleWrote) {
    TestMachine machine;
    setenv("ZAR_TEST_DIRECTORY", "deep", 1);
    machine.write("krvstats.ini",
                  "[fileSystemStatistics.x]\nmaxPath=0x10\nbackedUpObjs=010\ntotalBackupData=010\n"
                  "maxDirName=C:\\%ZAR_TEST_DIRECTORY%\\er\n");
    FsStatistics statistics(u"x", u"C:\\");
    ASSERT_TRUE(statistics.load().ok());
    EXPECT_EQ(statistics.maxPath, 16u);
    // The same text 010 is octal in a 32-bit figure, giving 8, but decimal in a 64-bit one, giving
    // 10.
    EXPECT_EQ(statistics.backedUpObjs, 8u);
    EXPECT_EQ(statistics.totalBackupData, 10u);
    EXPECT_EQ(statistics.maxDirName, u"C:\\deep\\er");
    EXPECT_FALSE(statistics.setUint32(5, FsStatKey::totalBackupData));  // another kind of figure
    EXPECT_FALSE(statistics.setUint32(0, FsStatKey::maxPath));
}

}  // namespace
}  // namespace zar
