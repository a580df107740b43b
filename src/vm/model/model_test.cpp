#include <gtest/gtest.h>

#include <set>

#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "vm/model/machine_folder.h"
#include "vm/model/machine_records.h"
#include "vm/model/test_host.h"

namespace zar {
namespace {

using namespace host;

TEST(HostObjects, areToldByTheirCodeAndShowWhatTheyPointTo) {
    ObjectStore store;
    auto* const disk = store.make<VirtualDisk>();
    auto* const file = store.make<VirtualDiskFlatVer2BackingInfo>();
    std::int32_t unit = 3;
    disk->backing = file;
    disk->unitNumber = &unit;
    file->fileName = "[ssd] web/vda.qcow2";
    HostObject* const object = disk;
    EXPECT_EQ(as<VirtualDevice>(object), disk);
    EXPECT_EQ(as<VirtualController>(object), nullptr);
    EXPECT_TRUE(isA(HostType::VirtualAHCIController, HostType::VirtualController));

    unit = 4;  // the owner's value, seen as it changes
    const std::string text = describe(*object);
    EXPECT_NE(text.find("unitNumber 4\n"), text.npos) << text;
    EXPECT_NE(text.find("backing VirtualDiskFlatVer2BackingInfo\n  fileName \"[ssd] web/vda.qcow2\"\n"),
              text.npos)
        << text;
    EXPECT_EQ(text.find("capacityInBytes"), text.npos) << text;
}

TEST(HostLibrary, countsOnlyWhenItIsComplete) {
    FakeHost host;
    EXPECT_EQ(visdk(), nullptr);
    host.functions.vddksdkFreeDiskInfo = nullptr;
    std::vector<LibraryFunction> none;
    {
        const LibraryInPlace absent(u"krvvisdk.dll", none);
        EXPECT_FALSE(LoadVISDKApi());
    }
    {
        const LibraryFunction one = exported("visdkInitDLL", host.functions.visdkInitDLL);
        const LibraryInPlace incomplete(u"krvvisdk.dll", {&one, 1});
        EXPECT_EQ(host.library.load(), HostLibrary::Problem::isIncomplete);
        EXPECT_EQ(visdk(), nullptr);
    }
    host.functions.vddksdkFreeDiskInfo = [](OpenDiskInfo*&) {};
    host.begin();  // a later try works
    EXPECT_TRUE(LoadVISDKApi());
    UnLoadKRVApi();
    ASSERT_NE(visdk(), nullptr);  // others use it
    const std::unique_ptr<VirtualDisk> disk(visdk()->newVirtualDisk());
    EXPECT_EQ(disk->typeCode(), HostType::VirtualDisk);
}

TEST(MachineFolder, staysWhereItIsWhateverAMachineIsCalled) {
    TestMachine machine;
    std::set<std::u16string> names;
    for (const std::u16string& name :
         {std::u16string(u".."), std::u16string(u"."), std::u16string(u""), std::u16string(u"a/b"),
          std::u16string(u"a\\b"), std::u16string(u"web"), std::u16string(u"WEB"), std::u16string(u"%2E."),
          std::u16string(300, u'ä'), std::u16string(301, u'ä')}) {
        const std::u16string file = machineFileName(name);
        EXPECT_EQ(file.find_first_of(u"/\\"), file.npos);
        EXPECT_TRUE(names.insert(file).second) << toUtf8(name);
        const MachineFolder folder(u"C:\\vm", name, u"4dea22b3");
        EXPECT_TRUE(folder.make(u"CDF_Local\\Hard Disk 1").ok()) << toUtf8(folder.path());
        EXPECT_TRUE(folder.remove(u"CDF_Local").ok());
    }
    const MachineFolder folder(u"C:\\vm", u"web", u"1");
    for (const char16_t* const path : {u"..", u"a\\..\\..\\b", u"a/../../b", u"\\etc"}) {
        EXPECT_TRUE(folder.below(path).empty()) << toUtf8(path);
        EXPECT_TRUE(folder.remove(path).failed());
    }
}

}  // namespace
}  // namespace zar
