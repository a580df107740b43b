// The devices of a virtual machine, as the host's own objects, and what we know of them beyond that.
//
// Their properties stand in one list (device_properties.h).
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>

#include "vm/model/host_objects.h"

namespace zar {

// By the numbers that they have in descriptors.
enum class DeviceKind : std::int32_t {
    videoCard = 2,
    lsiLogicSasController = 3,
    lsiLogicController = 4,
    scsiPassthrough = 5,
    paraVirtualScsiController = 6,
    busLogicController = 7,
    cdromIso = 8,
    cdromRemotePassthrough = 10,
    cdromAtapi = 11,
    cdromRemoteAtapi = 12,
    usbController = 13,
    parallelPortFile = 14,
    parallelPortDevice = 15,
    serialPortFile = 16,
    serialPortDevice = 17,
    floppyImage = 18,
    floppyDevice = 19,
    floppyRemoteDevice = 20,
    e1000 = 21,
    pcNet32 = 22,
    vmxnet = 23,
    vmxnet2 = 24,
    vmxnet3 = 25,
    sataController = 26,
    ahciController = 27,
    rawDisk = 28,  // on a whole disk of the host
    flatDisk = 29,
    usbRemoteClient = 30,
    usbRemoteHost = 31,
    usbHost = 32,
    e1000Distributed = 33,
    pcNet32Distributed = 34,
    vmxnetDistributed = 35,
    vmxnet2Distributed = 36,
    vmxnet3Distributed = 37,
    e1000e = 38,
    e1000eDistributed = 39,
    usbXhciController = 40,
    ensoniq1371 = 41,
    hdAudio = 42,
    soundBlaster16 = 43,
};

struct visdkVirtualDevice {
    DeviceKind kind{};
    host::VirtualDeviceConfigSpec* change = nullptr;  // by which it gets into a machine
    host::VirtualDevice* device = nullptr;

    // Of disks.
    std::int32_t diskStatus = 0;  // VmDisk::Status: other than 0, and it is not in the backup
    bool backupExists = false;
    std::string datastoreName;
    std::int64_t paddingInBytes = 0;  // by which it has grown to fit its datastore's blocks
    std::int32_t alignmentInMB = 0;

    bool isDisk() const { return kind == DeviceKind::rawDisk || kind == DeviceKind::flatDisk; }
    // "Hard Disk 1"; empty for a device without one.
    std::string label() const { return device->deviceInfo ? device->deviceInfo->label : std::string(); }
    // In bytes.
    std::int64_t capacity() const;

    // Appends the disk up to a whole number of blocks.
    void alignVMDKDiskSize(host::ObjectStore& store, std::int32_t megabytes);
};

// What descriptors call a device of the host; nothing for one that they don't know.
std::optional<DeviceKind> deviceKindOf(const host::VirtualDevice& device);

// "ssd" of "[ssd] web/vda.qcow2"; empty without one.
std::string_view datastoreOf(std::string_view path);

class MachineDevices {
public:
    // Empty, with its backing. Null for a number that no device has.
    visdkVirtualDevice* add(DeviceKind kind);

    void removeDisks(auto&& isIt) {
        std::erase_if(list_,
                      [&](const visdkVirtualDevice& device) { return device.isDisk() && isIt(device); });
    }

    // In the order in which they were added; one that is added stays where it is.
    auto begin() { return list_.begin(); }
    auto end() { return list_.end(); }
    auto begin() const { return list_.begin(); }
    auto end() const { return list_.end(); }
    bool empty() const { return list_.empty(); }

    void each(DeviceKind kind, auto&& visit) {
        for (std::size_t i = 0; i < list_.size(); ++i)
            if (list_[i].kind == kind) visit(list_[i]);
    }
    void each(DeviceKind kind, auto&& visit) const {
        for (const visdkVirtualDevice& device : list_)
            if (device.kind == kind) visit(device);
    }
    // Disks on whole disks of the host come first.
    void eachDisk(auto&& visit) {
        each(DeviceKind::rawDisk, visit);
        each(DeviceKind::flatDisk, visit);
    }
    void eachDisk(auto&& visit) const {
        each(DeviceKind::rawDisk, visit);
        each(DeviceKind::flatDisk, visit);
    }

    host::ObjectStore store;  // owns all that the devices consist of

private:
    std::deque<visdkVirtualDevice> list_;
};

}  // namespace zar
