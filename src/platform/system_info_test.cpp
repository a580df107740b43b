#include "platform/system_info.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <stdlib.h>

#include <cmath>
#include <filesystem>

#include "platform/errors.h"
#include "platform/processes/libraries.h"
#include "platform/security/accounts.h"
#include "platform/test_machine.h"
#include "platform/text/unicode.h"

namespace zar {
namespace {

// An environment variable for the time of a test.
class Variable {
public:
    Variable(const char* name, const char* value) : name_(name) {
        if (const char* old = getenv(name)) before_ = old;
        value ? setenv(name, value, 1) : unsetenv(name);
    }
    ~Variable() { before_ ? setenv(name_, before_->c_str(), 1) : unsetenv(name_); }

private:
    const char* name_;
    std::optional<std::string> before_;
};

TEST(SystemInfo, claimsOneVersionEverywhere) {
    EXPECT_EQ(GetVersion() & 0x8000FFFF, 0x0306u);
    OSVERSIONINFOEXW info;
    ASSERT_TRUE(GetVersionExW(&info));
    EXPECT_EQ(info.dwMajorVersion * 10 + info.dwMinorVersion, 63u);
}

TEST(SystemInfo, textsKeepToTheirBuffers) {
    TestMachine machine;
    machine.machine().setComputerName(u"FIFTEENLETTERSX");
    WCHAR name[16] = {};
    DWORD size = 15;
    EXPECT_FALSE(GetComputerNameW(name, &size));
    EXPECT_EQ(size, 16u);
    EXPECT_TRUE(GetComputerNameW(name, &size));
    EXPECT_EQ(size, 15u);
    EXPECT_EQ(std::u16string(name), u"FIFTEENLETTERSX");
    EXPECT_EQ(GetSystemDirectoryW(nullptr, 0), 20u);
    WCHAR directory[20];
    EXPECT_EQ(GetSystemDirectoryW(directory, 20), 19u);
    EXPECT_EQ(directory[0], u'C');
}

TEST(SystemInfo, temporaryDirectoryIsOnADrive) {
    {
        const Variable place("TMPDIR", "/var/tmp");
        EXPECT_EQ(temporaryDirectory(), u"C:\\var\\tmp\\");
    }
    TestMachine machine;  // whose drive holds no /tmp
    const std::u16string place = temporaryDirectory();
    EXPECT_TRUE(place.starts_with(u"C:\\") && place.ends_with(u'\\')) << toUtf8(place);
    EXPECT_TRUE(std::filesystem::is_directory(LinuxPath(place).c_str()));
}

TEST(SystemInfo, theProgramIsFoundEvenOutsideTheDrives) {
    TestMachine machine;
    EXPECT_TRUE(std::filesystem::exists(LinuxPath(programFile()).c_str())) << toUtf8(programFile());
}

TEST(SystemInfo, theLanguageIsTheUsers) {
    const Variable none("LC_ALL", nullptr);
    const Variable messages("LC_MESSAGES", nullptr);
    struct {
        const char* locale;
        DWORD number;
        std::u16string_view name;
    } const cases[] = {{"C.UTF-8", 1033, u"en-US"}, {"de_DE.UTF-8", 1031, u"de-DE"},
                       {"en_GB", 2057, u"en-GB"},   {"zh_TW", 1028, u"zh-TW"},
                       {"pt_BR@x", 1046, u"pt-BR"}, {"frp", 1033, u"en-US"}};
    for (const auto& c : cases) {
        const Variable language("LANG", c.locale);
        WCHAR name[10];
        EXPECT_EQ(GetThreadLocale(), c.number) << c.locale;
        EXPECT_EQ(GetUserDefaultLocaleName(name, 10), static_cast<int>(c.name.size() + 1));
        EXPECT_EQ(std::u16string(name), c.name);
    }
}

TEST(Environment, pathsAreTranslatedAtTheDoor) {
    const Variable folder("ZAR_TEST", "/srv/a b");
    const Variable path("PATH", "/usr/bin::/opt/x");
    EXPECT_EQ(environmentVariable(u"ZAR_TEST"), u"C:\\srv\\a b");
    EXPECT_EQ(environmentVariable(u"zar_test"), u"C:\\srv\\a b");
    EXPECT_EQ(environmentVariable(u"Path"), u"C:\\usr\\bin;;C:\\opt\\x");
    EXPECT_TRUE(SetEnvironmentVariableW(u"PATH", u"C:\\usr\\bin;C:\\new dir"));
    EXPECT_STREQ(getenv("PATH"), "/usr/bin:/new dir");
    EXPECT_TRUE(SetEnvironmentVariableW(u"ZAR_TEST", u"plain"));
    EXPECT_STREQ(getenv("ZAR_TEST"), "plain");
    EXPECT_TRUE(SetEnvironmentVariableW(u"ZAR_TEST", nullptr));
    EXPECT_EQ(GetEnvironmentVariableW(u"ZAR_TEST", nullptr, 0), 0u);
    EXPECT_EQ(GetLastError(), ERROR_ENVVAR_NOT_FOUND);
}

TEST(Environment, expandsWhatItKnows) {
    const Variable value("ZAR_TEST", "v");
    struct {
        std::u16string_view text, expanded;
    } const cases[] = {{u"a%ZAR_TEST%b", u"avb"},
                       {u"%SystemDrive%\\x", u"C:\\x"},
                       {u"50% of %ZAR_TEST%", u"50% of v"},
                       {u"%NO_SUCH%", u"%NO_SUCH%"},
                       {u"%", u"%"},
                       {u"%%", u"%%"}};
    for (const auto& c : cases) EXPECT_EQ(expandEnvironment(c.text), c.expanded) << toUtf8(c.text);
    WCHAR buffer[3];
    EXPECT_EQ(ExpandEnvironmentStringsW(u"%ZAR_TEST%%ZAR_TEST%", buffer, 3), 3u);
    EXPECT_EQ(std::u16string(buffer), u"vv");
}

TEST(Libraries, thoseThatStartingNeedsAreComplete) {
    const char* const directory[] = {
        "krvAdSessionStart",        "krvAdSessionEnd",          "krvAdGetKRVServerlistA",
        "krvAdGetKRVNodeInfolistA", "krvAdgetServerAddInfoAEx", "krvAdgetTcpInfoA",
        "krvAdgetNamedPipeInfoA",   "krvAdgetIpxspxInfoA",      "krvAdgetNetbiosInfoA"};
    const char* const versions[] = {
        "GetFileVersionInfoW",       "GetFileVersionInfoExW", "GetFileVersionInfoSizeW",
        "GetFileVersionInfoSizeExW", "VerFindFileW",          "VerInstallFileW",
        "VerLanguageNameW",          "VerQueryValueW"};
    const auto check = [](const WCHAR* name, std::span<const char* const> functions) {
        const HMODULE library = LoadLibraryW(name);
        ASSERT_NE(library, nullptr) << toUtf8(name);
        for (const char* function : functions)
            EXPECT_NE(GetProcAddress(library, function), nullptr) << function;
        EXPECT_EQ(GetProcAddress(library, "other"), nullptr);
        EXPECT_EQ(GetLastError(), ERROR_PROC_NOT_FOUND);
        EXPECT_TRUE(FreeLibrary(library));
        EXPECT_GT(SearchPathW(nullptr, name, nullptr, 0, nullptr, nullptr), 0u);
    };
    check(u"ad_dll.dll", directory);
    check(u"Version.dll", versions);
    check(u"C:\\Windows\\System32\\VERSION", versions);
}

TEST(Libraries, nobodyPlantsOneInTheCurrentDirectory) {
    const TestMachine machine;
    Dl_info mathematics;
    ASSERT_TRUE(dladdr(reinterpret_cast<void*>(static_cast<double (*)(double)>(&std::cos)), &mathematics));
    std::error_code failed;
    std::filesystem::copy_file(mathematics.dli_fname, machine.linuxPath("planted.dll"), failed);
    if (failed) GTEST_SKIP() << "no library to copy";
    const auto before = std::filesystem::current_path();
    std::filesystem::current_path(machine.linuxPath(""));
    EXPECT_EQ(LoadLibraryW(u"planted.dll"), nullptr);
    std::filesystem::current_path(before);
    const HMODULE named = LoadLibraryW(u"C:\\planted.dll");
    EXPECT_NE(named, nullptr);
    FreeLibrary(named);
}

TEST(Libraries, absentOnesAndThoseInPlace) {
    for (const WCHAR* name : {u"clusapi.dll", u"ole32.dll", u"C:\\no\\such.dll", u"wininet.dll"}) {
        EXPECT_EQ(LoadLibraryW(name), nullptr) << toUtf8(name);
        EXPECT_EQ(GetLastError(), ERROR_MOD_NOT_FOUND);
        EXPECT_EQ(SearchPathW(nullptr, name, nullptr, 0, nullptr, nullptr), 0u);
    }
    const LibraryFunction functions[] = {exported("GetVersion", &GetVersion)};
    {
        const LibraryInPlace cluster(u"ClusAPI.dll", functions);
        const LibraryInPlace noVersions(u"version.dll", {});
        const HMODULE library = LoadLibraryW(u"clusapi.dll");
        ASSERT_NE(library, nullptr);
        EXPECT_EQ(reinterpret_cast<DWORD (*)()>(GetProcAddress(library, "GetVersion"))(), GetVersion());
        FreeLibrary(library);
        EXPECT_EQ(LoadLibraryW(u"version.dll"), nullptr);
    }
    EXPECT_EQ(LoadLibraryW(u"clusapi.dll"), nullptr);
}

}  // namespace
}  // namespace zar
