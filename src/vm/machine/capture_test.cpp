#include "vm/machine/capture.h"

#include <gtest/gtest.h>

#include "platform/text/text.h"
#include "vm/machine/codes.h"
#include "vm/machine/creation.h"
#include "vm/machine/lookups.h"
#include "vm/model/codes.h"
#include "vm/model/test_host.h"

namespace zar {
namespace {

using namespace host;

// A host with one machine, and with all that a new one needs.
ObjectStore* store = nullptr;
std::shared_ptr<ObjectContents> properties;
std::string ordered;
int refusals = 0;

class Hosts : public ::testing::Test {
protected:
    Hosts() {
        store = &store_;
        ordered.clear();
        refusals = 0;
        properties = std::make_shared<ObjectContents>(1, store_.make<ObjectContent>());
        service_.about = &about_;
        about_.apiType = "VirtualCenter";
        about_.apiVersion = "6.0";
        about_.version = "9";
        binding_.serviceContent = &service_;
        visdkFunctionTable& functions = host_.functions;
        functions.visdkGetObjectProperties = [](VimBinding*, Reference, std::int32_t,
                                                const std::vector<std::string>& paths,
                                                Answer<ObjectContents>& answer) {
            if (paths.size() > 1) answer = properties;
            return Rc();
        };
        functions.visdkGetMoRefName = [](VimBinding*, Reference object, std::string& name) {
            name = object->value;
            return Rc();
        };
        functions.visdkFindByInventoryPath = [](VimBinding*, const std::string& path, Reference& found) {
            found = path == "ha-datacenter" ? reference("Datacenter", "dc") : nullptr;
            return Rc();
        };
        functions.visdkFindHostByDnsSoap = [](VimBinding*, const std::string&, Reference& found) {
            found = reference("HostSystem", "host");
            return Rc();
        };
        functions.visdkGetMoRefTypeMoRefProp = [](VimBinding*, Reference, const std::string& path,
                                                  Reference& found) {
            found = reference("Any", path);
            return Rc();
        };
        functions.visdkCreateSimpleContainerView =
            [](VimBinding*, Reference, Reference, const std::vector<std::string>&, const std::string& type,
               Answer<ObjectContents>& answer, bool) {
                auto* const content = store->make<ObjectContent>();
                content->obj = reference(type, "ssd");
                content->propSet = {store->make<DynamicProperty>()};
                content->propSet[0]->name = "name";
                content->propSet[0]->val = store->text(type == "Datastore" ? "ssd" : "taken");
                answer = std::make_shared<ObjectContents>(1, content);
                return Rc();
            };
        functions.visdkGetBoolTypeMoRefProp = [](VimBinding*, Reference, const std::string&, bool& flag) {
            flag = true;
            return Rc();
        };
        functions.visdkQueryConfigTarget = [](VimBinding*, Reference, Reference,
                                              Answer<ConfigTarget>& answer) {
            auto target = std::make_shared<ConfigTarget>();
            target->datastore = {store->make<VirtualMachineDatastoreInfo>()};
            target->datastore[0]->datastore = store->make<DatastoreSummary>();
            target->datastore[0]->datastore->name = "ssd";
            target->datastore[0]->datastore->accessible = true;
            answer = target;
            return Rc();
        };
        functions.visdkCreateVM = [](VimBinding*, Reference, const VirtualMachineConfigSpec& spec, Reference,
                                     Reference, Reference& vm) {
            ordered = describe(spec);
            if (refusals-- > 0) return Rc(rc::hostRefused);
            vm = reference("VirtualMachine", "new");
            return Rc();
        };
        host_.begin();
    }

    static Reference reference(const std::string& type, const std::string& value) {
        auto* const object = store->make<ManagedObjectReference>();
        object->type = type;
        object->value = value;
        return object;
    }
    template <class Device, class Backing>
    Device* device(std::int32_t key, const std::string& label) {
        auto* const made = store_.make<Device>();
        made->key = key;
        made->deviceInfo = store_.make<Description>();
        made->deviceInfo->label = label;
        made->backing = store_.make<Backing>();
        devices_.push_back(made);
        return made;
    }
    void answer(const HostObject* value) {
        auto* const property = store_.make<DynamicProperty>();
        property->val = value;
        properties->front()->propSet.push_back(property);
    }
    void describeMachine() {
        auto* const config = store_.make<VirtualMachineConfigInfo>();
        config->name = "web";
        config->uuid = "1-2";
        config->firmware = store_.keep(std::string("efi"));
        config->extraConfig = {store_.make<OptionValue>(), store_.make<OptionValue>()};
        config->extraConfig[0]->key = "a";
        config->extraConfig[0]->value = store_.text("b");
        config->memoryAllocation = store_.make<ResourceAllocationInfo>();
        config->memoryAllocation->shares = store_.make<SharesInfo>();
        config->memoryAllocation->shares->shares = 7;
        answer(config);
        auto* const summary = store_.make<VirtualMachineConfigSummary>();
        summary->vmPathName = "[ssd] web/web.xml";
        summary->numCpu = store_.keep(3);
        answer(summary);
        auto* const all = store_.make<ArrayOfVirtualDevice>();
        all->devices = devices_;
        answer(all);
    }

    ObjectStore store_;
    FakeHost host_;
    AboutInfo about_;
    ServiceContent service_;
    VimBinding binding_;
    std::vector<VirtualDevice*> devices_;
    visdkVmDeviceOptions options_;
};

TEST_F(Hosts, tellAllOfAMachine) {
    using Flat = VirtualDiskFlatVer2BackingInfo;
    auto* const disk = device<VirtualDisk, Flat>(2000, "Hard Disk 1");
    disk->capacityInKB = 1000;
    auto* const delta = static_cast<Flat*>(disk->backing);
    delta->fileName = "[ssd] web/snapshot.qcow2";
    delta->diskMode = "persistent";
    delta->parent = store_.make<Flat>();
    delta->parent->fileName = "[ssd] web/base.qcow2";
    delta->parent->datastore = reference("Datastore", "ssd");
    device<VirtualCdrom, VirtualCdromIsoBackingInfo>(3000, "CD 1");
    for (const char* const address : {"52:54:00:00:00:02", "52:54:00:00:00:01"})
        device<VirtualVmxnet3, VirtualEthernetCardNetworkBackingInfo>(4000, "Network 1")->macAddress =
            store_.keep(std::string(address));
    device<VirtualKeyboard, VirtualDeviceBackingInfo>(600, "Keyboard");
    describeMachine();
    MacAddress lowest{};
    ASSERT_TRUE(
        visdkQueryVmForDeviceOptions(&binding_, reference("VirtualMachine", "web"), options_, &lowest).ok());
    properties.reset();
    EXPECT_EQ(options_.name, "web");
    EXPECT_EQ(*options_.settings.firmware, "efi");
    EXPECT_EQ(options_.numCPUs, 3);
    EXPECT_EQ(options_.memoryMB, 1024);
    EXPECT_EQ(options_.settings.memoryAllocation->shares->shares, 7);
    ASSERT_EQ(options_.settings.extraConfig.size(), 1u);  // the others are no text
    EXPECT_EQ(options_.settings.extraConfig[0]->key, "a");
    EXPECT_EQ(as<XsdString>(options_.settings.extraConfig[0]->value)->text, "b");
    EXPECT_EQ(toUtf8(lowest.view()), "52:54:00:00:00:01");
    std::string kinds;
    for (const visdkVirtualDevice& one : options_.devices)
        kinds += std::to_string(static_cast<int>(one.kind)) + ' ';
    EXPECT_EQ(kinds, "29 10 25 25 ");
    const visdkVirtualDevice& first = *options_.devices.begin();
    EXPECT_EQ(first.datastoreName, "ssd");
    EXPECT_EQ(as<Flat>(first.device->backing)->fileName, "[ssd] web/base.qcow2");
}

TEST_F(Hosts, haveNoMachineWithoutAnAnswer) {
    EXPECT_EQ(visdkQueryVmForDeviceOptions(&binding_, reference("VirtualMachine", "web"), options_, nullptr),
              rc::machineMissing);
    EXPECT_TRUE(visdkQueryVmForDeviceOptions(&binding_, nullptr, options_, nullptr).failed());
}

TEST_F(Hosts, makeAMachineAnew) {
    options_.name = "web";
    options_.datacenterName = "ha-datacenter";
    options_.vmPathName = "[ssd] web/web.xml";
    options_.settings.firmware = options_.devices.store.keep(std::string("efi"));
    for (const char* const label : {"Hard Disk 10", "Hard Disk 2"}) {
        visdkVirtualDevice& disk = *options_.devices.add(DeviceKind::flatDisk);
        disk.device->deviceInfo = options_.devices.store.make<Description>();
        disk.device->deviceInfo->label = label;
        as<VirtualDisk>(disk.device)->capacityInKB = 1024;
    }
    options_.devices.add(DeviceKind::vmxnet3);
    Reference vm = nullptr;
    const auto create = [&] {
        return visdkCreateOrUpdateVmWithDeviceOptions(&binding_, options_, vm, MachineOrderKind::create, {});
    };
    ASSERT_TRUE(create().ok());
    EXPECT_EQ(vm->value, "new");
    EXPECT_LT(ordered.find("Hard Disk 2"), ordered.find("Hard Disk 10"));
    EXPECT_NE(ordered.find("fileName \"[ssd]\""), ordered.npos) << ordered;
    EXPECT_NE(ordered.find("firmware \"efi\""), ordered.npos);
    EXPECT_NE(ordered.find("VirtualVmxnet3"), ordered.npos);

    refusals = 1;  // the second try asks for less
    ASSERT_TRUE(create().ok());
    EXPECT_EQ(ordered.find("VirtualVmxnet3"), ordered.npos);
    EXPECT_EQ(ordered.find("firmware"), ordered.npos);
    EXPECT_NE(ordered.find("Hard Disk 10"), ordered.npos);

    refusals = 1;  // one that takes the place of another is whole, or not made
    CreationWishes whole;
    whole.onlyWhole = true;
    EXPECT_TRUE(
        visdkCreateOrUpdateVmWithDeviceOptions(&binding_, options_, vm, MachineOrderKind::create, whole)
            .failed());
    EXPECT_EQ(refusals, 0);

    options_.name = "taken";
    EXPECT_EQ(create(), rc::vmNameInUse);
    options_.name = "web";
    options_.datastoreName = "gone";
    EXPECT_EQ(create(), rc::datastoreUnusable);
    EXPECT_EQ(options_.inaccessibleDatastore, "gone");
}

TEST(DiskLabels, areDifferentInEachMachine) {
    using Labels = std::vector<std::string>;
    EXPECT_EQ(visdkGetKRVDiskLabels({"Hard disk 3", "HARD DISK 1"}), (Labels{"Hard Disk 3", "Hard Disk 1"}));
    EXPECT_EQ(visdkGetKRVDiskLabels({"Hard disk 2", "Festplatte 1"}), (Labels{"Hard Disk 1", "Hard Disk 2"}));
    EXPECT_EQ(visdkGetKRVDiskLabels({"Hard disk 2", "Hard disk 2"}), (Labels{"Hard Disk 1", "Hard Disk 2"}));
}

}  // namespace
}  // namespace zar
