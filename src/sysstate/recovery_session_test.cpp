#include "sysstate/recovery_session.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "platform/registry/registry.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

TEST(RecoverySession, namesTheVolumesThatReturn) {
    const TestMachine machine;
    const VolumeMapping system{u"C:", u"\\\\?\\Volume{1}\\", true}, data{u"D:", u"\\\\?\\Volume{2}\\", false};
    machine.write("map", "C:|\\\\?\\Volume{1}\\|1\nD:|\\\\?\\Volume{2}\\|2\n");
    std::vector<VolumeMapping> list;
    ASSERT_EQ(LoadVolumeMapping(u"C:\\map", list), Rc());
    EXPECT_EQ(list, (std::vector{system, data}));

    SetQuickFormatValue(true);
    psSetRegRestoredVolumesValue(list);
    const std::u16string session = u"SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion\\ASR\\RestoreSession\\";
    RegValueNode value;
    ASSERT_TRUE(RegGetSingleValue(HKEY_LOCAL_MACHINE, session + u"RestoredVolumes", value));
    EXPECT_EQ(value.texts(), std::vector<std::u16string>{u"\\\\?\\Volume{1}"});
    ASSERT_TRUE(RegGetSingleValue(HKEY_LOCAL_MACHINE, session + u"QuickFormat", value));
    EXPECT_EQ(value.data.at(0), 1);

    EXPECT_EQ(LoadVolumeMapping(u"C:\\missing", list), Rc(942));
    for (const std::string& line :
         {std::string("C:|D:"), std::string("C:"), "C:|D:|" + std::string(10000, 'x'), std::string("|D:|1"),
          std::string("C:|D:|-1")}) {
        machine.write("map", "C:|D:|1\n" + line + "\n");
        EXPECT_EQ(LoadVolumeMapping(u"C:\\map", list), rc::invalidParameter) << line.substr(0, 20);
        EXPECT_TRUE(list.empty());
    }
    machine.write("map", "C:|" + std::string(10000, 'x') + "|1\n");  // a long name is none of our business
    EXPECT_EQ(LoadVolumeMapping(u"C:\\map", list), Rc());
}

}  // namespace
}  // namespace zar
