/*
 * Pins the layout of the record byte by byte and reads it back, then tries the older flag format,
 * names at the limit of length, and random input.
 */
#include "system/paths/file_space_info.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "base/codes.h"

namespace zar {
namespace {

TEST(FileSpaceInfo, theRecordHasTheBytesThatServersKeep) {
    FsInfoRecord record;
    ASSERT_TRUE(fsSetFSInfo(record, 'C', 27, 1, {u"snap1", 1, {.unicodeSnapDiff = true}}).ok());
    // The first twelve bytes: the marker, C, version 4, system 22, file-system type 27 and client
    // type 1. All others start as zero.
    FsInfoRecord expected{0x44, 0x44, 0x44, 0x44, 0x44, 0x44, 0x44, 0x43, 4, 0x16, 0x1B, 1};
    expected[24] = 2;
    std::ranges::copy(std::string_view("snap1"), expected.begin() + 25);
    expected[288] = 1;
    // The flags are big-endian, so the 4 of unicodeSnapDiff stands in their last byte, while the
    // time stamp above has its 1 in the first.
    expected[299] = 4;
    EXPECT_EQ(record, expected);

    const fsInfo_t info = fsGetFSInfo(record);
    const auto snapshot = psGetBaseSnapShotInfo(info);
    ASSERT_TRUE(snapshot);
    EXPECT_EQ(snapshot->name, u"snap1");
    EXPECT_EQ(snapshot->timeStamp, 1u);
    EXPECT_EQ(snapshot->flags, FsInfoFlags{.unicodeSnapDiff = true});
    EXPECT_EQ(info.lastFSLetter, 'C');

    // The same record is used again on purpose: nothing of "snap1" may be left in it.
    ASSERT_TRUE(fsSetFSInfo(record, 'C', 27, 4).ok());
    EXPECT_EQ(record[8], 3);
    EXPECT_TRUE(std::ranges::all_of(std::span(record).subspan(12), [](int byte) { return byte == 0; }));
    EXPECT_FALSE(psGetBaseSnapShotInfo(fsGetFSInfo(record)));
}

TEST(FileSpaceInfo, oldPartsHaveOneFlag) {
    FsInfoRecord record;
    ASSERT_TRUE(fsSetFSInfo(record, 'C', 27, 1).ok());
    record[24] = 1;
    // Three bits are set, yet only filerDownLevel may come out, as version 1 doesn't use them
    // singly.
    record[296] = 7;
    EXPECT_EQ(fsGetFSInfo(record).snapshot.flags, FsInfoFlags{.filerDownLevel = true});
}

TEST(FileSpaceInfo, longSnapshotNamesAreRefused) {
    FsInfoRecord record;
    EXPECT_TRUE(fsSetFSInfo(record, 'C', 27, 1, {std::u16string(262, u'a'), 0, {}}).ok());
    fsInfo_t info = fsGetFSInfo(record);
    EXPECT_EQ(info.snapshot.name.size(), 262u);
    EXPECT_EQ(fsSetFSInfo(record, 'C', 27, 1, {std::u16string(263, u'a'), 0, {}}), rc::nameTooLong);
    // 132 letters are well under the limit, but each takes two bytes in UTF-8, which makes 264.
    // The size checked next shows that the old name survived.
    EXPECT_EQ(psSetBaseSnapshotInfo(info, {std::u16string(132, u'é'), 0, {}}), rc::nameTooLong);
    EXPECT_EQ(info.snapshot.name.size(), 262u);
}

TEST(FileSpaceInfo, damagedRecordsAreHarmless) {
    // A fixed seed gives the same records on each run, so a failure can be repeated.
    std::mt19937 random(7);
    for (int i = 0; i < 100000; ++i) {
        // Lengths run from 0 to 319, thus both short of the 304 bytes and beyond them.
        std::vector<std::uint8_t> record(random() % 320);
        for (auto& byte : record) byte = static_cast<std::uint8_t>(random() | 1);  // no terminator anywhere
        EXPECT_LE(fsGetFSInfo(record).snapshot.name.size(), 263u);
    }
}

}  // namespace
}  // namespace zar
