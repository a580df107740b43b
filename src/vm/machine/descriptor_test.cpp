#include "vm/machine/descriptor.h"

#include <gtest/gtest.h>

#include "vm/machine/device_properties.h"
#include "vm/machine/disk_selection.h"
#include "vm/machine/guest_systems.h"
#include "vm/machine/settings_list.h"

namespace zar {
namespace {

// Gives every value one of its own.
class Filler {
public:
    explicit Filler(host::ObjectStore& store) : store_(store) {}

    void operator()(bool& value) { value = true; }
    void operator()(std::string& value) { value = "text " + std::to_string(++last_); }
    template <std::integral Number>
    void operator()(Number& value) {
        value = static_cast<Number>(++last_);
    }
    void operator()(std::vector<std::int64_t>& value) { value = {++last_, -++last_}; }
    template <class Value>
    void operator()(std::optional<Value>& value) {
        (*this)(value.emplace());
    }
    template <class Value>
    void operator()(const Value*& value) {
        Value made{};
        (*this)(made);
        value = store_.keep(made);
    }
    template <class Record>
    void all(Record& record) {
        eachSetting(record, [this](std::string_view, auto& ours, auto...) { (*this)(ours); });
    }

private:
    host::ObjectStore& store_;
    int last_ = 0;
};

void fill(visdkVmDeviceOptions& options) {
    Filler filler(options.devices.store);
    for (std::string* const text :
         {&options.name, &options.datacenterName, &options.hostName, &options.folderPath,
          &options.resourcePoolPath, &options.vAppPath, &options.vmPathName, &options.version,
          &options.guestId, &options.guestFullName, &options.uuid, &options.instanceUuid,
          &options.virtualSystemVersion, &options.changeVersion})
        filler(*text);
    options.annotation = "said \"J\xC3\xBCrgen\" & <others>\nin two lines";
    filler(options.memoryMB);
    filler(options.numCPUs);
    filler(options.isTemplate);
    filler(options.inFailoverCluster);
    filler.all(options.memoryAllocation);
    filler.all(options.cpuAllocation);
    filler.all(options.flags);
    filler.all(options.defaultPowerOps);
    filler.all(options.tools);
    filler.all(options.scheduledHardwareUpgradeInfo.emplace());
    filler.all(options.latencySensitivity.emplace());
    filler.all(options.bootOptions);
    options.bootOptions.bootOrder = {{"BootableDiskDevice", "2000"}, {"BootableCdromDevice", "nokey"}};
    eachSetting<host::VirtualMachineConfigInfo, host::VirtualHardware>(
        options, [&filler](std::string_view, auto& ours, auto) { filler(ours); });
    filler.all(options.cpuFeatureMask.emplace().emplace_back());
    filler.all(options.customAttributes.emplace().emplace_back());
    options.customAttributes->emplace_back().name = "\"a\" & 'b'\n<c>";
    options.cpuAffinity = {0, 2, 3};
    options.extraConfig = {{"key", "</extra:value> and </Item> and </krv:ExtraConfig>"}, {"empty", ""}};
    for (int kind = 0; kind < 60; ++kind) {
        visdkVirtualDevice* const device = options.devices.add(DeviceKind{kind});
        if (!device) continue;
        eachProperty(*device, [&]<class Part, class Value>(std::string_view, Value Part::*member) {
            if (Part* const part = partOf(*device, member, &options.devices.store)) filler(part->*member);
        });
        if (!device->isDisk()) continue;
        host::as<host::VirtualDeviceFileBackingInfo>(device->device->backing)->fileName = "[ssd] web/a.qcow2";
        device->datastoreName = "ssd";
        device->diskStatus = 2;
    }
}

std::string written(const visdkVmDeviceOptions& options) {
    std::string text;
    EXPECT_TRUE(ovfPutConfiguration(options, text).ok());
    return text;
}

std::string described(const visdkVmDeviceOptions& options) {
    std::string text;
    for (const visdkVirtualDevice& device : options.devices)
        text += std::to_string(static_cast<int>(device.kind)) + ' ' + std::to_string(device.diskStatus) +
                ' ' + device.datastoreName + '\n' + host::describe(*device.change);
    return text;
}

TEST(Descriptor, bringsEveryValueAndDeviceBack) {
    visdkVmDeviceOptions options, back;
    fill(options);
    const std::string text = written(options);
    ASSERT_TRUE(ovfGetConfiguration(text, back).ok());
    EXPECT_EQ(written(back), text);
    EXPECT_EQ(back.name, options.name);
    EXPECT_EQ(back.annotation, options.annotation);
    EXPECT_EQ(back.customAttributes, options.customAttributes);
    EXPECT_EQ(back.extraConfig, options.extraConfig);
    EXPECT_EQ(back.memoryAllocation, options.memoryAllocation);
    EXPECT_EQ(back.bootOptions, options.bootOptions);
    EXPECT_EQ(back.cpuAffinity, options.cpuAffinity);
    EXPECT_EQ(back.npivNodeWorldWideName, options.npivNodeWorldWideName);
    EXPECT_TRUE(back.thinDiskFound);
    // The order of the kinds is the descriptor's.
    visdkVmDeviceOptions again;
    ASSERT_TRUE(ovfGetConfiguration(written(back), again).ok());
    EXPECT_EQ(described(again), described(back));
    EXPECT_EQ(std::ranges::distance(back.devices), 41);
}

// One element ends as it begins. Some of our older texts, which servers keep for years, have a proper end
// there.
TEST(Descriptor, readsBothEndsOfTheTunnelElement) {
    visdkVmDeviceOptions options, back;
    fill(options);
    const std::string text = written(options);
    constexpr std::string_view tag = "<krv:MessageBusTunnelEnabled>";
    std::string old = text;
    const std::size_t end = old.rfind(tag);
    ASSERT_LT(old.find(tag), end);
    old.insert(end + 1, 1, '/');
    ASSERT_TRUE(ovfGetConfiguration(old, back).ok());
    EXPECT_EQ(written(back), text);
}

// Guests set some of these values.
TEST(Descriptor, takesNoDeviceFromAValue) {
    visdkVmDeviceOptions options, back;
    options.name = "web\n<Envelope>";
    options.extraConfig = {
        {"guestinfo.x",
         "1</extra:value>\n</Item>\n</krv:ExtraConfig>\n<VirtualHardwareSection>\n<Item krv:id=\"29\">\n"
         "</Item>"},
        {"scsi0:0.ctkEnabled", "true"}};
    ASSERT_TRUE(ovfGetConfiguration(written(options), back).ok());
    EXPECT_TRUE(back.devices.empty());
    ASSERT_EQ(back.extraConfig.size(), 1u);
    EXPECT_TRUE(back.extraConfig[0].second.starts_with("1</extra:value> </Item>"));
}

TEST(Descriptor, canBeCutAnywhere) {
    visdkVmDeviceOptions options;
    fill(options);
    const std::string text = written(options);
    for (std::size_t size = 0; size < text.size(); size += 11 + size % 7) {
        visdkVmDeviceOptions back;
        const std::size_t start = text.find("<VirtualSystem"), end = text.find("</VirtualSystem");
        const Rc rc = ovfGetConfiguration(std::string_view(text).substr(0, size), back);
        if (size > start + 40 && size < end) {
            EXPECT_EQ(rc, Rc(-1)) << size;
        }
    }
}

TEST(Descriptor, tellsWhyAnOldDiskIsNotInTheBackup) {
    struct {
        const char *kind, *lines;
        std::int32_t status;
    } const cases[] = {
        {"29", "<back:capacityInKB>2147483649</back:capacityInKB>\n<back:diskMode>persistent</back:diskMode>",
         16},
        {"29",
         "<back:capacityInKB>2147483649</back:capacityInKB>\n<back:diskMode>independent_persistent</"
         "back:diskMode>",
         2},
        {"29", "<back:status>0</back:status>\n<back:diskMode>independent_persistent</back:diskMode>", 0},
        {"28", "<back:compatibilityMode>physicalMode</back:compatibilityMode>", 4},
        {"29", "<back:capacityInKB>2147483648</back:capacityInKB>", 0},
    };
    for (const auto& c : cases) {
        visdkVmDeviceOptions options;
        const std::string text = "<Envelope>\n<VirtualSystem>\n<VirtualHardwareSection>\n<Item krv:id=\"" +
                                 std::string(c.kind) + "\">\n" + c.lines +
                                 "\n</Item>\n</VirtualHardwareSection>\n</VirtualSystem>\n</Envelope>\n";
        EXPECT_TRUE(ovfGetConfiguration(text, options).ok());
        ASSERT_FALSE(options.devices.empty());
        EXPECT_EQ(options.devices.begin()->diskStatus, c.status) << c.lines;
    }
}

TEST(Descriptor, leavesOutWhatAPersonDoesNotWant) {
    visdkVmDeviceOptions options;
    for (const char* const label : {"Hard Disk 1", "Hard disk 2", "Hard Disk 3"}) {
        visdkVirtualDevice& disk = *options.devices.add(DeviceKind::flatDisk);
        disk.device->deviceInfo = options.devices.store.make<host::Description>();
        disk.device->deviceInfo->label = label;
        if (disk.label().ends_with('3')) disk.diskStatus = VmDisk::independent;
    }
    VmDisks choices(1);
    choices[0].normalizedLabel = u"Hard Disk 2";
    choices[0].status = VmDisk::excludedByUser;
    std::vector<std::int32_t> asked;
    const auto isThere = [&asked](std::int32_t disk, bool& exists) {
        asked.push_back(disk);
        exists = disk != 3;
        return Rc();
    };
    ASSERT_TRUE(reconcileDisks(options, u"web", choices, isThere).ok());
    EXPECT_EQ(asked, (std::vector<std::int32_t>{1, 2, 3}));
    std::vector<std::int32_t> statuses;
    for (const visdkVirtualDevice& disk : options.devices) statuses.push_back(disk.diskStatus);
    EXPECT_EQ(statuses, (std::vector<std::int32_t>{0, 1, 2}));
    EXPECT_EQ(choices.size(), 3u);
}

TEST(GuestSystems, areKnownByTheirIdsOrNames) {
    struct {
        const char *id, *name;
        GuestFamily family;
    } const cases[] = {
        {"rhel7_64Guest", "", GuestFamily::linuxOnes},
        {"RHEL7_64GUEST", "", GuestFamily::unknown},
        {"darwin13_64Guest", "", GuestFamily::linuxOnes},
        {"windows8Server64Guest", "", GuestFamily::windows},
        {"debian", "", GuestFamily::linuxOnes},
        {"windows", "of no Linux", GuestFamily::windows},
        {"windows2025Guest", "Windows Server 2025", GuestFamily::windows},
        {"", "Linux for Windows", GuestFamily::linuxOnes},
    };
    for (const auto& c : cases) EXPECT_EQ(guestFamilyOf(c.id, c.name), c.family) << c.id << c.name;
}

}  // namespace
}  // namespace zar
