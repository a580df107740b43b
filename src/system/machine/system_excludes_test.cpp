/*
 * Checks how registry entries become exclude statements, what the complete list contains, and how
 * the staging directory for shadow copies is chosen. The entry cases need no surroundings; the
 * other two tests each set up a TestComputer whose registry, drives and files they prepare before
 * calling the engine. The list test also makes a fake SystemExclusions current, as writers and
 * event logs would otherwise add nothing.
 */
#include "system/machine/system_excludes.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "base/codes.h"
#include "base/current.h"
#include "base/messages/test_messages.h"
#include "platform/registry/registry.h"
#include "platform/text/text.h"
#include "system/machine/test_network.h"
#include "system/volumes/vss_staging.h"

namespace zar {
namespace {

TEST(SystemExcludes, entriesBecomePatterns) {
    struct {
        const char16_t *entry, *statement;
        Rc rc;
    } const cases[] = {
        {u"\\dir\\* /s", u"EXCLUDE \"*:\\dir\\...\\*\"", {}},
        {u"C:\\dir\\* /s", u"EXCLUDE \"C:\\dir\\...\\*\"", {}},
        {u"C:\\file", u"EXCLUDE \"C:\\file\"", {}},
        {u"x /s", u"", rc::invalidParameter},
        {u"a\" \"b", u"", rc::invalidParameter},
        {u"\\/s", u"", rc::invalidParameter},
    };
    for (const auto& c : cases) {
        // A fresh string for each case: the refused ones expect it to be still empty, so a failure
        // must not leave half a statement behind.
        std::u16string statement;
        EXPECT_EQ(psFilesNotToBackupToExclude(c.entry, statement), c.rc) << toUtf8(c.entry);
        EXPECT_EQ(toUtf8(statement), toUtf8(c.statement));
    }
}

// The overrides are private, as the engine calls them through the base class. The two exclusions
// cover both values of directory, and so both keywords.
class Exclusions : public SystemExclusions {
    std::vector<Exclusion> writerExclusions() override {
        return {{u"C:\\writer", true}, {u"C:\\writer\\*.tmp", false}};
    }
    Rc eventLogFiles(std::vector<std::u16string>& files) override {
        files = {u"C:\\app.evtx"};
        return {};
    }
};

TEST(SystemExcludes, listNamesWhatOthersAskToLeaveOut) {
    TestComputer computer;
    TestMessages messages;
    HKEY key = nullptr;
    DWORD error = 0;
    ASSERT_TRUE(RegCreatePathEx(HKEY_LOCAL_MACHINE,
                                u"SYSTEM\\CurrentControlSet\\Control\\BackupRestore\\FilesNotToBackup", key,
                                error));
    // The entries are separated by nulls, so the length has to be given; otherwise the string
    // would end after "x /s". The 18 units are 4 + 1 for the first entry, 11 + 1 for the second,
    // and the literal's own closing null, which ends the list.
    const std::u16string list = std::u16string(u"x /s\0\\cache\\* /s\0", 18) + u'\0';
    ASSERT_TRUE(
        setRegValue(key, u"Some", list.data(), REG_MULTI_SZ, static_cast<DWORD>(2 * list.size()), error));
    // Seven characters and the null make 16 bytes. The type is REG_SZ, so the value must be passed
    // over, which the check for C:\text below confirms.
    ASSERT_TRUE(setRegValue(key, u"Text", u"C:\\text", REG_SZ, 16, error));
    RegCloseKey(key);

    Exclusions exclusions;
    const Present<SystemExclusions> present(exclusions);
    std::vector<std::u16string> statements;
    EXPECT_TRUE(psGetSystemExcludeList(statements).ok());
    const auto has = [&](std::u16string_view statement) {
        return std::ranges::find(statements, statement) != statements.end();
    };
    // Takes a sample from the different sources. The NtmsData path shows the fallback to the
    // system directory, since no such value was written to the registry.
    for (const char16_t* statement :
         {u"EXCLUDE.DIR \"C:\\writer\"", u"EXCLUDE \"C:\\writer\\*.tmp\"", u"EXCLUDE \"*:\\cache\\...\\*\"",
          u"EXCLUDE \"C:\\Windows\\System32\\NtmsData\\...\\*\"", u"EXCLUDE \"C:\\app.evtx\"",
          u"EXCLUDE.ARCHIVE \"\\zarthreshmig.bin\"", u"EXCLUDE.DIR \"*:\\SyncShareState\""})
        EXPECT_TRUE(has(statement)) << toUtf8(statement);
    EXPECT_FALSE(has(u"EXCLUDE \"C:\\text\""));
    // The refused entry is told to the user, while the \cache entry behind it in the same value
    // has still become a statement.
    EXPECT_TRUE(messages.shows("x /s"));
}

TEST(VssStaging, aDirectoryIsChosenOnceAndMadeAgain) {
    TestComputer computer;
    computer.mapDrive(u'M', "machine");  // the installation's directory
    std::u16string first, again;
    ASSERT_TRUE(psGetDefaultVssStagingPath(first).ok());
    EXPECT_EQ(first, u"M:\\velk.sys");
    const std::string directory = computer.folder() + "/machine/velk.sys";
    // The choice must outlast the directory: the second call has to return the same path and
    // create it again.
    ASSERT_TRUE(std::filesystem::remove(directory));
    ASSERT_TRUE(psGetDefaultVssStagingPath(again).ok());
    EXPECT_EQ(again, first);
    EXPECT_TRUE(std::filesystem::exists(directory));

    // This file lies on C:, not on the mapped drive, and draws the choice there although M: was
    // chosen twice before.
    computer.write("velk.sys/vss_staging/.KrvFmDatabases", "");
    ASSERT_TRUE(psGetDefaultVssStagingPath(again).ok());
    EXPECT_EQ(again, u"C:\\velk.sys");
}

}  // namespace
}  // namespace zar
