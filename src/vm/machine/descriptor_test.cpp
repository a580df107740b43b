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
    void operator()(std::optional<std::string>& value) { (*this)(value.emplace()); }
    template <class Value>
    void operator()(const Value*& value) {
        Value made{};
        (*this)(made);
        value = store_.keep(made);
    }
    void all(auto& group) {
        eachSetting(group, [&](std::string_view, auto member) {
            (*this)(holderOf(group, member, &store_)->*member);
        });
    }
    template <class Group>
    Group* filled() {
        auto* const group = store_.make<Group>();
        all(*group);
        return group;
    }

private:
    host::ObjectStore& store_;
    int last_ = 0;
};

void addSetting(visdkVmDeviceOptions& options, const char* key, const char* value) {
    auto* const entry =
        options.settings.extraConfig.emplace_back(options.devices.store.make<host::OptionValue>());
    entry->key = key;
    entry->value = options.devices.store.text(value);
}

void fill(visdkVmDeviceOptions& options) {
    using namespace host;
    ObjectStore& store = options.devices.store;
    VirtualMachineConfigSpec& settings = options.settings;
    Filler filler(store);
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
    filler.all(*settings.memoryAllocation);
    filler.all(*settings.cpuAllocation);
    filler.all(*settings.flags);
    filler.all(*settings.powerOpInfo);
    filler.all(*settings.tools);
    settings.scheduledHardwareUpgradeInfo = filler.filled<ScheduledHardwareUpgradeInfo>();
    settings.latencySensitivity = filler.filled<LatencySensitivity>();
    filler.all(*settings.bootOptions);
    auto* const disk = store.make<VirtualMachineBootOptionsBootableDiskDevice>();
    disk->deviceKey = 2000;
    settings.bootOptions->bootOrder = {disk, store.make<VirtualMachineBootOptionsBootableCdromDevice>()};
    filler.all(settings);
    settings.cpuFeatureMask = {store.make<VirtualMachineCpuIdInfoSpec>()};
    settings.cpuFeatureMask[0]->operation = &deviceOperation::add;
    settings.cpuFeatureMask[0]->info = filler.filled<HostCpuIdInfo>();
    filler.all(options.customAttributes.emplace().emplace_back());
    options.customAttributes->emplace_back().name = "\"a\" & 'b'\n<c>";
    settings.cpuAffinity = store.make<VirtualMachineAffinityInfo>();
    settings.cpuAffinity->affinitySet = {0, 2, 3};
    addSetting(options, "key", "</extra:value> and </Item> and </krv:ExtraConfig>");
    addSetting(options, "empty", "");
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
    EXPECT_EQ(host::describe(back.settings), host::describe(options.settings));
    // Servers keep these names for years.
    EXPECT_NE(text.find("<krv:DiskUuidEnabled>true</krv:DiskUuidEnabled>"), text.npos);
    EXPECT_NE(text.find("</back:networkBootProtocol>"), text.npos);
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
    addSetting(
        options, "guestinfo.x",
        "1</extra:value>\n</Item>\n</krv:ExtraConfig>\n<VirtualHardwareSection>\n<Item krv:id=\"29\">\n"
        "</Item>");
    addSetting(options, "scsi0:0.ctkEnabled", "true");
    ASSERT_TRUE(ovfGetConfiguration(written(options), back).ok());
    EXPECT_TRUE(back.devices.empty());
    ASSERT_EQ(back.settings.extraConfig.size(), 1u);
    const auto* const value = host::as<host::XsdString>(back.settings.extraConfig[0]->value);
    EXPECT_TRUE(value->text.starts_with("1</extra:value> </Item>"));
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
