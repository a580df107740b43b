#include "vm/groups/machine_group.h"

#include <gtest/gtest.h>

#include "platform/test_machine.h"

namespace zar {
namespace {

constexpr std::string_view text =
    "vapp  A & \"B\"\nmachine  web\nmachine  <db>\norganization  Home\n"
    "hold  one &&\n      two <three\n";

TEST(MachineGroup, travelsAsItIs) {
    const TestMachine machine;
    const MachineGroup group(text);
    EXPECT_EQ(group.fileSpaceOf(u"web"), u"\\VCDVM_Home::ha-datacenter::A & \"B\"::web");
    const auto back = MachineGroup::fromXML(group.CreateXML());
    ASSERT_TRUE(back);
    EXPECT_EQ(back->path(), group.path());
    EXPECT_EQ(back->machines(), group.machines());
    for (const std::string_view other :
         {"", "<vapp", "<vapp/>", "<other name=\"x\"><text>vapp x</text></other>"})
        EXPECT_FALSE(MachineGroup::fromXML(other)) << other;

    ASSERT_TRUE(back->save(u"New", {u"web-2"}).ok());
    ASSERT_TRUE(back->save(u"New", {u"web-3"}).ok()) << "in its place";
    const auto groups = machineGroups();
    ASSERT_EQ(groups.size(), 1u);
    EXPECT_EQ(groups[0]->name(), u"New");
    EXPECT_EQ(groups[0]->machines(), std::vector<std::u16string>{u"web-3"});
    EXPECT_EQ(groups[0]->organization(), u"Home");
    EXPECT_NE(groups[0]->CreateXML().find("two"), std::string::npos);

    // As one of a stranger's backup.
    EXPECT_EQ(groups[0]->dropCommands(), "hold one &&\n      two <three\n");
    ASSERT_TRUE(groups[0]->save(u"New", {u"web"}).ok());
    EXPECT_EQ(machineGroups()[0]->CreateXML().find("two"), std::string::npos);
    EXPECT_EQ(machineGroups()[0]->organization(), u"Home");
}

}  // namespace
}  // namespace zar
