#include "platform/registry/registry.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "platform/errors.h"
#include "platform/registry/product_keys.h"
#include "platform/registry/registry_file.h"
#include "platform/registry/registry_merge.h"
#include "platform/test_machine.h"
#include "platform/text/unicode.h"

namespace zar {
namespace {

constexpr std::u16string_view product = u"SOFTWARE\\OKV\\VELK\\CurrentVersion";

HKEY create(std::u16string_view path) {
    HKEY key = nullptr;
    DWORD error = 0;
    EXPECT_TRUE(RegCreatePathEx(HKEY_LOCAL_MACHINE, path, key, error)) << error;
    return key;
}

bool set(HKEY key, std::u16string_view name, std::u16string_view text) {
    DWORD error = 0;
    return setRegValue(key, name, std::u16string(text).c_str(), REG_SZ,
                       static_cast<DWORD>(text.size() * 2 + 2), error);
}

TEST(Registry, keepsTypedValuesWithoutCase) {
    TestMachine machine;
    const HKEY key = create(u"Software\\New\\Key");
    DWORD error = 0;
    ASSERT_TRUE(set(key, u"Name", u"a \"quoted\" \\ text\n"));
    const DWORD number = 0xFFFFFFFE;
    ASSERT_TRUE(setRegValue(key, u"Number", &number, REG_DWORD, 4, error));
    ASSERT_TRUE(setRegValue(key, u"", u"a\0b\0", REG_MULTI_SZ, 10, error));

    HKEY again = nullptr;
    ASSERT_TRUE(RegOpenPathEx(HKEY_LOCAL_MACHINE, u"SOFTWARE\\new\\KEY", again, error));
    DWORD type = 0;
    DWORD size = 0;
    ASSERT_TRUE(getRegValue(again, u"nAME", nullptr, type, size, error));
    EXPECT_EQ(type, REG_SZ);
    EXPECT_EQ(size, 38u);
    WCHAR text[19];
    size = 10;
    EXPECT_FALSE(getRegValue(again, u"nAME", text, type, size, error));
    EXPECT_EQ(error, ERROR_MORE_DATA);
    EXPECT_EQ(size, 38u);
    ASSERT_TRUE(getRegValue(again, u"nAME", text, type, size, error));
    EXPECT_EQ(std::u16string(text), u"a \"quoted\" \\ text\n");

    std::vector<RegValueNode> values;
    ASSERT_TRUE(RegLoadValueNode(again, values));
    ASSERT_EQ(values.size(), 3u);
    EXPECT_EQ(values[0].texts(), (std::vector<std::u16string>{u"a", u"b"}));
    EXPECT_EQ(values[2].data, (std::vector<BYTE>{0xFE, 0xFF, 0xFF, 0xFF}));
    RegCloseKey(key);
    RegCloseKey(again);
}

TEST(Registry, absenceIsErrorTwo) {
    TestMachine machine;
    HKEY key = nullptr;
    DWORD error = 0;
    DWORD type = 0;
    DWORD size = 0;
    EXPECT_FALSE(RegOpenPathEx(HKEY_LOCAL_MACHINE, u"SOFTWARE\\Missing", key, error));
    EXPECT_EQ(error, ERROR_FILE_NOT_FOUND);
    key = create(u"SOFTWARE\\There");
    EXPECT_FALSE(getRegValue(key, u"missing", nullptr, type, size, error));
    EXPECT_EQ(error, ERROR_FILE_NOT_FOUND);
    EXPECT_FALSE(deleteRegValue(key, u"missing", error));
    EXPECT_EQ(error, ERROR_FILE_NOT_FOUND);
    ASSERT_TRUE(deleteRegKey(HKEY_LOCAL_MACHINE, u"SOFTWARE\\There", error));
    EXPECT_FALSE(set(key, u"late", u"x"));
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
    RegCloseKey(key);
    EXPECT_EQ(RegCloseKey(key), static_cast<LONG>(ERROR_INVALID_HANDLE));
    EXPECT_FALSE(connectRegistry(u"\\\\elsewhere", HKEY_LOCAL_MACHINE, key, error));
    EXPECT_EQ(error, ERROR_BAD_NETPATH);
}

TEST(Registry, aNewMachineKnowsWhereTheProductIs) {
    TestMachine machine;
    EXPECT_FALSE(
        registryText(HKEY_LOCAL_MACHINE, std::u16string(product) + u"\\BackupClient", u"Path")->empty());
}

TEST(Registry, followsAMachineThatMoves) {
    TestMachine box;
    const auto path = [] {
        return toUtf8(
            *registryText(HKEY_LOCAL_MACHINE, std::u16string(product) + u"\\BackupClient", u"Path"));
    };
    RegCloseKey(create(u"SOFTWARE\\There"));  // it is written down
    const std::string before = path();
    std::filesystem::copy(box.machine().directory(), box.linuxPath("moved"));
    Machine moved(box.linuxPath("moved"));
    const Present<Machine> present(moved);
    EXPECT_NE(path(), before);
    EXPECT_TRUE(path().ends_with("moved")) << path();
}

TEST(Registry, fileIsForItsOwnerAndReadsBackWhatItHolds) {
    TestMachine machine;
    const HKEY key = create(u"SOFTWARE\\u0041\\\xD800lone\"q");
    ASSERT_TRUE(set(key, u"\x1F\xDC00", u"\xD83D\xDE00 \xDC80"));
    RegCloseKey(key);
    const std::string path = machine.machine().file("registry");
    struct stat facts;
    ASSERT_EQ(stat(path.c_str(), &facts), 0);
    EXPECT_EQ(facts.st_mode & 0777, 0600u);

    std::string text;
    ASSERT_EQ(readWholeFile(path, text), 0u);
    RegistryKey root;
    ASSERT_TRUE(readRegistry(text, root)) << text;
    EXPECT_EQ(writeRegistry(root), text);
    ASSERT_NE(findKey(root, u"HKEY_LOCAL_MACHINE\\software\\U0041\\\xD800LONE\"Q", false), nullptr) << text;
}

TEST(Registry, whatCanBeReadOfADamagedFileCounts) {
    TestMachine machine;
    const std::string path = machine.machine().file("registry");
    for (const std::string_view damage :
         {"", "x", "zar registry 1\nkey \"a", "zar registry 1\nkey \"a\"\n\"v\" = 3 0g\n",
          "zar registry 1\n\"v\" = text \"\\u12\"\n", "zar registry 1\n\"v\" = number 99999999999\n"}) {
        ASSERT_EQ(replaceFile(path, damage), 0u);
        EXPECT_TRUE(registryHas(HKEY_LOCAL_MACHINE, ZAR_PRODUCT_KEY u"\\BackupClient")) << damage;
        EXPECT_EQ(damagedRegistry(), path);
        std::string after;
        readWholeFile(path, after);
        EXPECT_EQ(after, damage);  // who only reads leaves it alone
        RegCloseKey(create(u"SOFTWARE\\X"));
        readWholeFile(path + "-damaged", after);
        EXPECT_EQ(after, damage);
    }
    const std::string key = "key \"HKEY_LOCAL_MACHINE\\\\";
    ASSERT_EQ(replaceFile(path, "zar registry 1\n" + key + "A\"\n\"v\" = number 1\n" + key +
                                    "B\n\"v\" = number 2\n" + key + "C\"\n\"v\" = number 3\n\"w\" = te"),
              0u);
    EXPECT_TRUE(registryHas(HKEY_LOCAL_MACHINE, u"A"));
    EXPECT_FALSE(registryHas(HKEY_LOCAL_MACHINE, u"B"));
    EXPECT_TRUE(registryHas(HKEY_LOCAL_MACHINE, u"C"));
}

// A process of its own that writes numbered values until it is done or killed.
pid_t startWriter(std::u16string_view prefix, int count) {
    const pid_t id = fork();
    if (id != 0) return id;
    const HKEY key = create(u"SOFTWARE\\Shared");
    bool good = true;
    for (int i = 0; i < count; ++i)
        good = set(key, std::u16string(prefix) + toUtf16(std::to_string(i)), u"value") && good;
    _exit(good ? 0 : 1);
}

std::size_t valuesWritten() {
    const HKEY key = create(u"SOFTWARE\\Shared");
    std::vector<RegValueNode> values;
    EXPECT_TRUE(RegLoadValueNode(key, values));
    RegCloseKey(key);
    return values.size();
}

TEST(Registry, processesThatWriteAtOnceLoseNothing) {
    TestMachine machine;
    const pid_t writers[] = {startWriter(u"a", 40), startWriter(u"b", 40), startWriter(u"c", 40)};
    for (const pid_t id : writers) {
        int status = 0;
        waitpid(id, &status, 0);
        EXPECT_EQ(status, 0);
    }
    EXPECT_EQ(valuesWritten(), 120u);
}

TEST(Registry, aKilledWriterLeavesItWhole) {
    TestMachine machine;
    std::size_t before = 0;
    for (int round = 0; round < 12; ++round) {
        const pid_t id = startWriter(u"r" + toUtf16(std::to_string(round)) + u"-", 1'000'000);
        while (valuesWritten() < before + 3) std::this_thread::yield();
        std::this_thread::sleep_for(std::chrono::microseconds(round * 777));
        kill(id, SIGKILL);
        waitpid(id, nullptr, 0);
        const std::size_t after = valuesWritten();
        EXPECT_GE(after, before);
        before = after;
    }
    // The next writer clears away what the killed ones had begun.
    waitpid(startWriter(u"last", 1), nullptr, 0);
    int left = 0;
    for (const auto& entry : std::filesystem::directory_iterator(machine.machine().directory()))
        left += entry.path().filename().string().starts_with("registry.");
    EXPECT_EQ(left, 1);  // the lock
}

// A restored registry takes over what the live one names.
TEST(RegistryMerge, keepsWhatIsNotToBeRestored) {
    TestMachine machine;
    const auto put = [](std::u16string_view path, std::u16string_view name, std::u16string_view text) {
        const HKEY key = create(path);
        EXPECT_TRUE(set(key, name, text));
        RegCloseKey(key);
    };
    const HKEY named = create(u"LIVE\\CurrentControlSet\\Control\\BackupRestore\\KeysNotToRestore");
    const std::u16string paths = std::u16string(u"Disks\\") + u'\0' + u"Services\\*" + u'\0' +
                                 u"Setup\\Renames" + u'\0' + u"Gone\\Value" + u'\0' + u'\0';
    DWORD error = 0;
    ASSERT_TRUE(
        setRegValue(named, u"All", paths.data(), REG_MULTI_SZ, static_cast<DWORD>(paths.size() * 2), error));
    put(u"LIVE\\Disks\\1", u"Name", u"now");
    put(u"RESTORED\\Disks\\2", u"Name", u"then");
    put(u"LIVE\\Services\\both", u"Name", u"now");
    put(u"LIVE\\Services\\new", u"Name", u"now");
    put(u"RESTORED\\Services\\both", u"Name", u"then");
    put(u"LIVE\\Setup", u"Renames", u"now");
    put(u"LIVE\\Setup", u"Other", u"now");
    put(u"RESTORED\\Setup", u"Other", u"then");

    const HKEY live = create(u"LIVE"), restored = create(u"RESTORED");
    std::vector<RegMergeEntry> list;
    ASSERT_TRUE(RegBuildMergeList(live, list, error)) << error;
    ASSERT_EQ(list.size(), 4u);
    RegApplyRestoreMerge(live, restored, RegCopyBranch::deleteAndCopy, list);
    for (const RegMergeEntry& entry : list) EXPECT_EQ(entry.error != 0, entry.warning) << toUtf8(entry.path);
    EXPECT_TRUE(list[3].warning);
    const auto text = [](std::u16string_view path, std::u16string_view name) {
        return toUtf8(registryText(HKEY_LOCAL_MACHINE, path, name).value_or(u"-"));
    };
    EXPECT_EQ(text(u"RESTORED\\Disks\\1", u"Name"), "now");
    EXPECT_EQ(text(u"RESTORED\\Disks\\2", u"Name"), "-");
    EXPECT_EQ(text(u"RESTORED\\Services\\both", u"Name"), "then");
    EXPECT_EQ(text(u"RESTORED\\Services\\new", u"Name"), "now");
    EXPECT_EQ(text(u"RESTORED\\Setup", u"Renames"), "now");
    EXPECT_EQ(text(u"RESTORED\\Setup", u"Other"), "then");
    for (const HKEY key : {named, live, restored}) RegCloseKey(key);
}

}  // namespace
}  // namespace zar
