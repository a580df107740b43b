/*
 * Checks VirtualMachineStatus without a real host: the fixture puts its own functions in place of
 * those that ask one. They know a single machine, with the UUID "1", which is suspended and has a
 * disk in a file and a raw device. One test follows all steps down to the paths and the printed
 * text; the other asks for a UUID that nobody has.
 */
#include "vm/instant/machine_status.h"

#include <gtest/gtest.h>

#include "vm/model/codes.h"
#include "vm/model/test_host.h"

namespace zar {
namespace {

using namespace host;

// Only their addresses count, as handles for the machine and for the computer that it runs on.
const ManagedObjectReference machine, computer;

// The backing comes back through the parameter, so that the caller can set what only its kind has.
template <class Backing>
VirtualDisk* diskOn(ObjectStore& store, const char* label, Backing*& backing) {
    auto* const disk = store.make<VirtualDisk>();
    disk->deviceInfo = store.make<Description>();
    disk->deviceInfo->label = label;
    // The size is given in kilobytes alone, so describe() has to reckon: 4 * 1024 gives the 4096
    // that the test expects.
    disk->capacityInKB = 4;
    disk->backing = backing = store.make<Backing>();
    backing->fileName = std::string("[pool] ") + label;
    return disk;
}

// A disk in a file, and a raw device that the host reaches over the network.
HostObject* answer(ObjectStore& store, const std::string& path) {
    if (path == "runtime") {
        auto* const runtime = store.make<VirtualMachineRuntimeInfo>();
        runtime->host = &computer;
        return runtime;
    }
    if (path == "config.hardware") {
        auto* const hardware = store.make<VirtualHardware>();
        VirtualDiskFlatVer2BackingInfo* file = nullptr;
        VirtualDiskRawDiskMappingVer1BackingInfo* raw = nullptr;
        // The CD drive between the disks must be passed over: three devices, but two disks in the
        // result.
        hardware->device = {diskOn(store, "one", file), store.make<VirtualCdrom>(),
                            diskOn(store, "two", raw)};
        file->diskMode = "persistent";
        // This has to equal the id of the unit below, or the raw device would find no path.
        raw->lunUuid = store.keep<std::string>("0200");
        return hardware;
    }
    // Any other path is answered with the computer's configuration, where the storage with its one
    // unit and one path is found.
    auto* const config = store.make<HostConfigInfo>();
    config->storageDevice = store.make<HostStorageDeviceInfo>();
    config->storageDevice->multipathInfo = store.make<HostMultipathInfo>();
    auto* const unit = store.make<HostMultipathInfoLogicalUnit>();
    auto* const way = store.make<HostMultipathInfoPath>();
    auto* const target = store.make<HostInternetScsiTargetTransport>();
    unit->id = "0200";
    way->state = "active";
    target->iScsiName = "web-7";
    target->address = {"10.0.0.1"};
    way->transport = target;
    unit->path = {way};
    config->storageDevice->multipathInfo->lun = {unit};
    return config;
}

class MachineStatus : public testing::Test {
protected:
    MachineStatus() {
        host_.functions.visdkFindVmByUuid = [](VimBinding*, const std::u16string& uuid, Reference& vm, bool) {
            // The handle is set for an unknown UUID too. So the second test also shows that the
            // status clears it when the machine is missing.
            vm = &machine;
            return uuid == u"1" ? Rc() : rc::machineMissing;
        };
        host_.functions.visdkGetVmPowerStateProp = [](VimBinding*, Reference, std::int32_t& state) {
            state = powerState::suspended;
            return Rc();
        };
        host_.functions.visdkGetObjectProperties = [](VimBinding*, Reference, std::int32_t,
                                                      const std::vector<std::string>& paths,
                                                      Answer<ObjectContents>& contents) {
            // The contents hold bare pointers to these objects, which must live on after this
            // function has returned. A static store keeps them until the program ends.
            static ObjectStore kept;
            ObjectStore* const store = &kept;
            auto* const content = store->make<ObjectContent>();
            for (const std::string& path : paths) {
                auto* const property = store->make<DynamicProperty>();
                property->name = path;
                property->val = answer(*store, path);
                content->propSet.push_back(property);
            }
            // One content carries a property for each path asked for, in the order of the request.
            contents = std::make_shared<ObjectContents>(1, content);
            return Rc();
        };
        // Comes after the functions above have been set.
        host_.begin();
    }

    FakeHost host_;
};

TEST_F(MachineStatus, tellsOfItsDisks) {
    const VirtualMachineStatus status(nullptr, "1");
    ASSERT_TRUE(status.result().ok() && status.found());
    ASSERT_EQ(status.disks().size(), 2u);
    EXPECT_EQ(status.disks()[0].type, VirtualMachineDiskInfo::Type::file);
    EXPECT_EQ(status.disks()[0].capacity, 4096);
    // The file's disk has no UUID, so it matches no unit and keeps false, while the raw one is
    // found by "0200".
    EXPECT_FALSE(status.disks()[0].pathActive);
    EXPECT_TRUE(status.disks()[1].pathActive);
    EXPECT_EQ(status.disks()[1].iScsiName, "web-7");
    // The text is searched for parts only, so other lines may change without breaking the test.
    const std::string text = status.print();
    for (const char* const part :
         {"Machinestate = SUSPENDED", "Disktype = Physical\nDiskMode = \"persistent\"", "Disktype = RDM",
          "Address = \"10.0.0.1\""})
        EXPECT_NE(text.find(part), text.npos) << part;
}

// A missing machine must give an OK result along with found() being false, since
// MachineMove::find() takes a failed result for a host that could not answer.
TEST_F(MachineStatus, ofOneThatIsGoneIsNoFailure) {
    const VirtualMachineStatus status(nullptr, "2");
    EXPECT_TRUE(status.result().ok());
    EXPECT_FALSE(status.found());
}

}  // namespace
}  // namespace zar
