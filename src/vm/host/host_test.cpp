#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>
#include <random>
#include <vector>

#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "vm/host/change_steps.h"
#include "vm/host/exports.h"
#include "vm/host/host.h"
#include "vm/host/machine_text.h"

namespace zar {
namespace {

TEST(Datastores, takePathsApartAndKeepFilesInside) {
    const Datastores none;
    EXPECT_EQ(none.pathOf("/srv/a]b/web.qcow2").text(), "[/srv/a%5Db] web.qcow2");
    const DatastorePath path = DatastorePath::parse("[ssd] web/vda.qcow2");
    EXPECT_EQ(path.datastore, "ssd");
    EXPECT_EQ(path.path, "web/vda.qcow2");
    EXPECT_EQ(none.fileOf({"/tmp", "web"}), "/tmp/web");
    EXPECT_EQ(none.fileOf({"/tmp", "a/../../etc"}), std::nullopt);
    EXPECT_EQ(none.fileOf({"/tmp", "/etc"}), std::nullopt);
}

TEST(MachineDisk, keepsItsNumber) {
    struct {
        const char* target;
        int number;
    } const cases[] = {{"vda", 1}, {"vdb", 2}, {"vdaa", 27}, {"sda", 101}, {"hda", 201}, {"xvdc", 303}};
    for (const auto& c : cases) {
        MachineDisk disk;
        disk.target = c.target;
        EXPECT_EQ(disk.number(), c.number) << c.target;
        EXPECT_EQ(MachineDisk::targetOf(disk.key()), c.target);
    }
}

TEST(MachineText, comesBackWholeOrNotAtAll) {
    host::ObjectStore store;
    for (const std::size_t size : {1u, 2u, 3u, 5999u, 6000u, 40000u}) {
        std::string text(size, 'x');
        text.front() = '\xC3';
        std::vector<host::OptionValue*> pieces = packed(text, store);
        EXPECT_EQ(unpacked(pieces), text) << size;
        pieces.pop_back();
        EXPECT_EQ(unpacked(pieces), "") << size;
    }
}

// Against a plain model: what differs between two moments is in the answer.
TEST(ChangeSteps, answerForEveryOlderMoment) {
    TestMachine machine;
    const std::string file = machine.folder() + "/changes";
    std::mt19937 random(7);
    std::vector<std::vector<int>> moments{std::vector<int>(200)};
    ChangeSteps steps;
    steps.add("0", {{"vda", 200, std::nullopt}});
    EXPECT_EQ(steps.since("", "vda"), std::nullopt);
    for (int i = 1; i < 40; ++i) {
        std::vector<int> now = moments.back();
        if (i % 10 == 0) now.resize(now.size() + 50, -i);  // the disk grows
        Areas changed;
        for (int write = 0; write < 3; ++write) {
            const std::size_t at = random() % (now.size() - 5), count = 1 + random() % 5;
            std::fill_n(now.begin() + static_cast<std::ptrdiff_t>(at), count, i);
            changed = joined(changed, {{at, count}});
        }
        steps.add(std::to_string(i), {{"vda", now.size(), changed}});
        moments.push_back(now);
        ASSERT_TRUE(steps.write(file).ok());
        steps = ChangeSteps::read(file);
        for (int older = 0; older <= i; ++older) {
            const std::optional<Areas> areas = steps.since(std::to_string(older), "vda");
            ASSERT_TRUE(areas) << older << " at " << i;
            std::vector<int> restored = moments[static_cast<std::size_t>(older)];
            restored.resize(now.size());
            for (const vmExtent& area : *areas)
                for (std::uint64_t at = area.start; at < area.end(); ++at) restored[at] = now[at];
            ASSERT_EQ(restored, now) << older << " at " << i;
        }
    }

    steps.add("40",
              {{"vda", 350, std::nullopt}, {"vdb", 10, Areas()}});  // QEMU has lost its notes; a new disk
    EXPECT_EQ(steps.since("39", "vda"), std::nullopt);
    EXPECT_EQ(steps.since("39", "vdb"), std::nullopt);
    EXPECT_EQ(steps.since("40", "vda"), Areas());

    std::ofstream(file, std::ios::app) << "x";
    EXPECT_EQ(ChangeSteps::read(file).last(), "");
}

// libvirt's own made-up host needs no daemon.
TEST(Host, listsAndDescribesMachines) {
    VimBinding* binding = nullptr;
    ASSERT_TRUE(visdkInitInstance(&binding).ok());
    EXPECT_TRUE(visdkGetServiceContent(binding, u"test:///nowhere").failed());
    EXPECT_NE(visdkGetLastSOAPError(), "");
    ASSERT_TRUE(visdkGetServiceContent(binding, u"test:///default").ok()) << visdkGetLastSOAPError();
    std::vector<viEntry> machines;
    ASSERT_TRUE(visdkAllVmProperties(binding, machines, 0).ok()) << visdkGetLastSOAPError();
    ASSERT_EQ(machines.size(), 1u);
    EXPECT_EQ(toUtf8(machines[0].vmName.view()), "test");
    EXPECT_EQ(machines[0].vmPowerState, host::powerState::on);

    Reference found = nullptr;
    ASSERT_TRUE(visdkFindVmByUuid(binding, std::u16string(machines[0].uuid.view()), found, true).ok());
    EXPECT_EQ(found, machines[0].vmMoRefP);
    host::Answer<host::ObjectContents> contents;
    ASSERT_TRUE(visdkGetObjectProperties(binding, found, 0, {"parent", "config", "nothing"}, contents).ok());
    ASSERT_EQ(contents->front()->propSet.size(), 2u);
    const auto* const config = host::as<host::VirtualMachineConfigInfo>(contents->front()->propSet[1]->val);
    ASSERT_NE(config, nullptr);
    EXPECT_EQ(config->name, "test");
    EXPECT_NE(unpacked(config->extraConfig).find("<name>test</name>"), std::string::npos);

    Reference datacenter = nullptr;
    ASSERT_TRUE(visdkFindByInventoryPath(binding, "ha-datacenter", datacenter).ok());
    ASSERT_NE(datacenter, nullptr);
    EXPECT_EQ(datacenter->type, "Datacenter");
}

}  // namespace
}  // namespace zar
