#include "sysstate/registry_hives.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/codes.h"
#include "platform/registry/product_keys.h"
#include "platform/registry/registry_hives.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"

namespace zar {
namespace {

class Hives : public ::testing::Test {
protected:
    Hives() {
        set(u"SOFTWARE\\Shop", u"Size", u"small");
        set(ZAR_PRODUCT_KEY u"\\Nodes\\DESK", u"Encrypt", u"before");
        set(ZAR_PRODUCT_KEY u"\\Nodes\\OTHER", u"Encrypt", u"before");
        set(u"SYSTEM\\CurrentControlSet\\Control\\BackupRestore\\KeysNotToRestore", u"Address",
            u"CurrentControlSet\\Network\\Address");
        set(u"SYSTEM\\CurrentControlSet\\Network", u"Address", u"before");
    }
    static void set(std::u16string_view path, std::u16string_view name, std::u16string text) {
        HKEY key = nullptr;
        DWORD error = 0;
        ASSERT_TRUE(RegCreatePathEx(HKEY_LOCAL_MACHINE, path, key, error));
        // What names keys to keep is a list of texts.
        const bool isList = path.ends_with(u"KeysNotToRestore");
        if (isList) text += u'\0';
        EXPECT_TRUE(setRegValue(key, name, text.c_str(), isList ? REG_MULTI_SZ : REG_SZ,
                                static_cast<DWORD>(2 * text.size() + 2), error));
        RegCloseKey(key);
    }
    static std::string valueOf(std::u16string_view path, std::u16string_view name) {
        return toUtf8(registryText(HKEY_LOCAL_MACHINE, path, name).value_or(u"none"));
    }

    TestMachine machine;
};

TEST_F(Hives, areTheRegistrysAgainWithTheNextStart) {
    ASSERT_EQ(regBackupWin2kReg(u"C:\\staged"), Rc());
    struct stat facts;
    ASSERT_EQ(stat(machine.linuxPath("staged/REGISTRY/MACHINE/SOFTWARE/config/software").c_str(), &facts), 0);
    EXPECT_EQ(facts.st_mode & 0077, 0u);

    set(u"SOFTWARE\\Shop", u"Size", u"large");
    set(u"SYSTEM\\CurrentControlSet\\Network", u"Address", u"now");
    set(ZAR_PRODUCT_KEY u"\\Nodes\\DESK", u"Encrypt", u"now");
    DWORD error = 0;
    ASSERT_TRUE(deleteRegKey(HKEY_LOCAL_MACHINE, ZAR_PRODUCT_KEY u"\\Nodes\\OTHER", error));
    ASSERT_EQ(regActivateWin2kReg(u"C:\\staged", u"C:\\old"), Rc());
    EXPECT_EQ(valueOf(u"SOFTWARE\\Shop", u"Size"), "large");
    EXPECT_FALSE(machine.exists("old/REGISTRY/MACHINE/SOFTWARE/config/software"));

    replaceRegistryKeys();
    EXPECT_EQ(valueOf(u"SOFTWARE\\Shop", u"Size"), "small");
    // The machine is still the one that it is now.
    EXPECT_EQ(valueOf(u"SYSTEM\\CurrentControlSet\\Network", u"Address"), "now");
    EXPECT_EQ(valueOf(ZAR_PRODUCT_KEY u"\\Nodes\\DESK", u"Encrypt"), "now");  // which newer backups need
    EXPECT_EQ(valueOf(ZAR_PRODUCT_KEY u"\\Nodes\\OTHER", u"Encrypt"), "before");
    EXPECT_EQ(valueOf(u"TMP_SYSTEM\\CurrentControlSet\\Network", u"Address"), "none");
    EXPECT_NE(machine.read("old/REGISTRY/MACHINE/SOFTWARE/config/software").find("large"), std::string::npos);
    set(u"SOFTWARE\\Shop", u"Size", u"large");
    replaceRegistryKeys();
    EXPECT_EQ(valueOf(u"SOFTWARE\\Shop", u"Size"), "large");
}

TEST_F(Hives, comeBackOneByOneUnderTheirNames) {
    HKEY key = nullptr;
    DWORD error = 0;
    ASSERT_TRUE(RegOpenPathEx(HKEY_LOCAL_MACHINE, u"SOFTWARE", key, error));
    ASSERT_EQ(RegSaveKeyW(key, u"C:\\SOFTWARE.hiv"), 0);
    EXPECT_NE(RegSaveKeyW(key, u"C:\\SOFTWARE.hiv"), 0);
    ASSERT_EQ(RegSaveKeyW(key, u"C:\\SAM.hiv"), 0);
    ASSERT_EQ(RegSaveKeyW(key, u"C:\\COMPONENTS.hiv"), 0);
    ASSERT_EQ(RegSaveKeyW(key, u"C:\\HARDWARE.hiv"), 0);
    RegCloseKey(key);
    set(u"SOFTWARE\\Shop", u"Size", u"large");

    EXPECT_EQ(RegActivateRegistryFile(u"C:\\HARDWARE.hiv"), Rc(-1));
    EXPECT_EQ(RegActivateRegistryFile(u"C:\\SYSTEM.hiv"), Rc(-1));
    EXPECT_EQ(RegActivateRegistryFile(u"C:\\SAM.hiv"), Rc());  // this machine has no such key, and gets none
    EXPECT_EQ(RegActivateRegistryFile(u"C:\\COMPONENTS.hiv"),
              Rc());  // which is loaded only when it is needed
    EXPECT_EQ(RegActivateRegistryFile(u"C:\\SOFTWARE.hiv"), Rc());
    replaceRegistryKeys();
    EXPECT_EQ(valueOf(u"SOFTWARE\\Shop", u"Size"), "small");
    EXPECT_FALSE(RegOpenPathEx(HKEY_LOCAL_MACHINE, u"SAM", key, error));
    EXPECT_EQ(valueOf(u"COMPONENTS\\Shop", u"Size"), "small");
    EXPECT_TRUE(machine.exists("SOFTWARE.hiv.sav"));
}

TEST_F(Hives, thatAreDamagedChangeNothing) {
    machine.write("SOFTWARE.hiv", "zar registry 1\nkey \"HIVE");
    EXPECT_TRUE(RegActivateRegistryFile(u"C:\\SOFTWARE.hiv").failed());
    machine.write("staged/REGISTRY/ELSEWHERE/x/y", "");
    EXPECT_EQ(regActivateWin2kReg(u"C:\\staged", u"C:\\old"), rc::invalidParameter);
    replaceRegistryKeys();
    EXPECT_EQ(valueOf(u"SOFTWARE\\Shop", u"Size"), "small");
}

}  // namespace
}  // namespace zar
