/*
 * Runs protectActiveDirectory on small hives that are made with the offline registry library
 * itself, and reads the value back from the saved file. makeHive chooses which control sets have
 * the key and which number is the default; markOf then shows where the value went. The first test
 * covers the default set and the fallback, the second the ways to fail.
 */
#include "sysstate/offline_hive.h"

#include <gtest/gtest.h>

#include "base/messages/test_messages.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

constexpr char16_t name[] = u"Database Restored From Backup Copy";

class RestoredGuest : public ::testing::Test {
protected:
    // The control sets that have a directory, and the one with which the machine starts.
    void makeHive(std::initializer_list<const WCHAR*> sets, BYTE current) {
        ORHKEY hive = nullptr, key = nullptr;
        ASSERT_EQ(ORCreateHive(&hive), 0u);
        for (const WCHAR* set : sets) {
            const std::u16string path = std::u16string(set) + u"\\Services\\NTDS\\Parameters";
            ASSERT_EQ(ORCreateKey(hive, path.c_str(), nullptr, 0, {}, &key, nullptr), 0u);
            ORCloseKey(key);
        }
        // Low byte first, as REG_DWORD wants it: a current of 1 leads getDefaultControlSet to
        // ControlSet001.
        const BYTE number[] = {current, 0, 0, 0};
        ASSERT_EQ(ORCreateKey(hive, u"Select", nullptr, 0, {}, &key, nullptr), 0u);
        ASSERT_EQ(ORSetValue(key, u"Default", REG_DWORD, number, 4), 0u);
        ORCloseKey(key);
        // ORSaveHive refuses a file that exists, and the tests make more than one hive under this
        // name.
        std::filesystem::remove(machine.linuxPath("system"));
        ASSERT_EQ(ORSaveHive(hive, u"C:\\system", 6, 1), 0u);
        ORCloseHive(hive);
    }
    // 0 where it is not.
    static DWORD markOf(const WCHAR* set) {
        ORHKEY hive = nullptr;
        DWORD mark = 0, size = sizeof mark;
        EXPECT_EQ(OROpenHive(u"C:\\system", &hive), 0u);
        const std::u16string path = std::u16string(set) + u"\\services\\NTDS\\Parameters";
        (void)ORGetValue(hive, path.c_str(), name, nullptr, &mark, &size);
        ORCloseHive(hive);
        return mark;
    }

    TestMachine machine;
    TestMessages messages;
};

TEST_F(RestoredGuest, learnsThatItsDirectoryIsACopy) {
    makeHive({u"ControlSet001", u"ControlSet002"}, 1);
    const std::string before = machine.read("system");
    // An older copy must not stop the rename; the hive from just before this run has to replace
    // it.
    machine.write("system.KRVREG", "from an earlier restore");
    // The capitals show that the guest's name is found whatever its case.
    EXPECT_TRUE(protectActiveDirectory(u"C:\\system", u"WINDOWS7SERVER64GUEST"));
    EXPECT_EQ(markOf(u"ControlSet001"), 1u);
    EXPECT_EQ(markOf(u"ControlSet002"), 0u);
    EXPECT_EQ(machine.read("system.KRVREG"), before);

    makeHive({u"ControlSet002"}, 1);  // the one with which it starts knows no directory
    // The default number 1 leads to ControlSet001, which this hive lacks, so the value goes to the
    // fallback in ControlSet002.
    EXPECT_TRUE(protectActiveDirectory(u"C:\\system", u"winLonghornGuest"));
    EXPECT_EQ(markOf(u"ControlSet002"), 1u);
}

TEST_F(RestoredGuest, staysAsItIsWhenThatFails) {
    makeHive({u"ControlSet001"}, 1);
    const std::string before = machine.read("system");
    // Turned away by its name, before the file is looked at.
    EXPECT_FALSE(protectActiveDirectory(u"C:\\system", u"otherGuest"));
    EXPECT_FALSE(protectActiveDirectory(u"C:\\missing", u"winLonghornGuest"));
    EXPECT_TRUE(messages.shows("KMQ7572E")) << messages.shown();
    {
        // LoadOffRegApi is to fail in this scope, and open with it, before the hive is read.
        const LibraryInPlace missing(u"offreg.dll", {});
        EXPECT_FALSE(protectActiveDirectory(u"C:\\system", u"winLonghornGuest"));
    }
    EXPECT_EQ(machine.read("system"), before);
    makeHive({u"ControlSet003"}, 1);  // nothing to write it into
    // Neither ControlSet001 nor the fallback ControlSet002 exists, so setData fails when it opens
    // the key. Nothing has been written by then, so no file may have appeared beside the hive.
    EXPECT_FALSE(protectActiveDirectory(u"C:\\system", u"winLonghornGuest"));
    EXPECT_FALSE(machine.exists("system.KRVREG"));
    EXPECT_FALSE(machine.exists("system.KRVNEW"));
}

}  // namespace
}  // namespace zar
