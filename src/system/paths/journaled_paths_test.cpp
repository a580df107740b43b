#include "system/paths/journaled_paths.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "platform/text/text.h"
#include "system/machine/temporary_shares.h"
#include "system/machine/test_network.h"
#include "system/volumes/raw_volumes.h"

namespace zar {
namespace {

TEST(JournaledPaths, placesThatAJournalCovers) {
    TestComputer computer;
    computer.write("a/file", "x");
    EXPECT_TRUE(psMakeDirectory(u"C:\\a\\b\\c"));
    EXPECT_TRUE(psMakeDirectory(u"C:\\a\\b\\c"));
    EXPECT_TRUE(computer.exists("a/b/c"));
    EXPECT_FALSE(psMakeDirectory(u"C:\\a\\file\\x"));
    EXPECT_TRUE(psObjExists(u"C:"));
    EXPECT_TRUE(psObjExists(u"C:\\a\\file"));
    EXPECT_FALSE(psObjExists(u"C:\\a\\nothing"));
    EXPECT_TRUE(psIsValidFS(u"C:\\"));
    EXPECT_FALSE(psIsValidFS(u"c:\\"));
    EXPECT_FALSE(psIsValidFS(u"Q:\\"));
    EXPECT_TRUE(psIsFsLocal(u"c:"));
    EXPECT_FALSE(psIsFsLocal(u"\\\\other\\share"));
    EXPECT_FALSE(psIsFsLocal(u"C:\\" + std::u16string(511, u'a')));
    EXPECT_GT(psGetFileWriteTime(u"C:\\a\\file").value_or(0), 1'600'000'000);
    EXPECT_FALSE(psGetFileWriteTime(u"C:\\a\\nothing"));
}

TEST(JournaledPaths, shortNames) {
    struct {
        const char16_t* path;
        bool isShort;
    } const cases[] = {
        {u"C:\\PROGRA~1", true}, {u"C:\\progra~1", false}, {u"ABCDEF~1.TXT", true}, {u"ABCDEFGH", false},
        {u"ABCDEFG~", true},     {u"ABCDEFG~.T", true},    {u"A~1", false},         {u"ABCDEF~1.TEXT", false},
    };
    for (const auto& c : cases) EXPECT_EQ(psShortNameMatches(c.path), c.isShort) << toUtf8(c.path);
}

TEST(RawVolumes, devicesOfFileSpaces) {
    TestComputer computer;
    std::u16string device;
    ASSERT_TRUE(psGetDevIoDriveString(fmNewFileSpec(u"\\\\pc1\\c$", u"", u""), device).ok());
    EXPECT_EQ(device, u"\\\\.\\C:");
    std::uint64_t length = 0;
    EXPECT_EQ(GetDevIoVolInfo(u"\\\\.\\Q:", length), rc::notFound);
    EXPECT_EQ(psGetSystemPartition(device), rc::refused);
    EXPECT_FALSE(psIsEfiSystemPartition(u"\\\\.\\C:"));

    Share share;
    share.name = u"KRV_TMP_SHARE";
    EXPECT_EQ(psCreateTempShare({}, share), NERR_Success);
    EXPECT_EQ(psDeleteTempShare({}, share.name), NERR_Success);
    EXPECT_EQ(psDeleteTempShare({}, share.name), NERR_NetNameNotFound);
    for (const std::u16string_view malformed : {u"", u"name", u"=C:\\", u"name=", u"name=C:\\a & b"})
        EXPECT_EQ(psExportData(malformed, u"root"), -1);
    EXPECT_EQ(psExportData(u"name=C:\\", u""), -1);
    EXPECT_EQ(psExportData(u"given=C:\\data", u"root"), 0);
    EXPECT_EQ(psDeleteTempShare({}, u"given"), NERR_Success);
}

}  // namespace
}  // namespace zar
