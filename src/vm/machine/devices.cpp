/*
 * Translates between the numbered device kinds and the host's typed device objects. One table
 * pairs each kind with a device type and, where it matters, a backing type; deviceKindOf reads it
 * from object to kind and MachineDevices::add from kind to new objects, so one row serves both
 * directions. What add makes belongs to the store of the same MachineDevices, and the list entries
 * just point to it. The remaining functions work out disk sizes, pad them to whole blocks and cut
 * the datastore out of a path.
 */
#include "vm/machine/devices.h"

#include <algorithm>

#include "base/trace/trace.h"

namespace zar {
namespace {

using namespace host;

// One kind with the type codes that identify it and the function that makes it. HostObject as
// backing is a wildcard when matching and makes no backing when creating.
struct Row {
    DeviceKind kind;
    HostType device, backing;  // HostObject: whatever it has
    void (*make)(ObjectStore&, visdkVirtualDevice&);
};
template <class Device, class Backing = HostObject>
constexpr Row row(DeviceKind kind) {
    // The lambda captures nothing, so it converts to a plain function pointer: both types are
    // fixed at compile time and the table can stay constexpr.
    return {kind, Device::code, Backing::code, [](ObjectStore& store, visdkVirtualDevice& made) {
                made.device = store.make<Device>();
                if constexpr (!std::is_same_v<Backing, HostObject>)
                    made.device->backing = store.make<Backing>();
            }};
}
using Network = VirtualEthernetCardNetworkBackingInfo;
using Switch = VirtualEthernetCardDistributedVirtualPortBackingInfo;
using Sound = VirtualSoundCardDeviceBackingInfo;

// Both lookups take the first match. A row without a backing type matches whatever the device has,
// so if its device type also had rows with one, those would have to stand before it.
constexpr Row rows[] = {
    row<VirtualMachineVideoCard>(DeviceKind::videoCard),
    row<VirtualLsiLogicSASController>(DeviceKind::lsiLogicSasController),
    row<VirtualLsiLogicController>(DeviceKind::lsiLogicController),
    row<VirtualSCSIPassthrough, VirtualSCSIPassthroughDeviceBackingInfo>(DeviceKind::scsiPassthrough),
    row<ParaVirtualSCSIController>(DeviceKind::paraVirtualScsiController),
    row<VirtualBusLogicController>(DeviceKind::busLogicController),
    row<VirtualCdrom, VirtualCdromIsoBackingInfo>(DeviceKind::cdromIso),
    row<VirtualCdrom, VirtualCdromRemotePassthroughBackingInfo>(DeviceKind::cdromRemotePassthrough),
    row<VirtualCdrom, VirtualCdromAtapiBackingInfo>(DeviceKind::cdromAtapi),
    row<VirtualCdrom, VirtualCdromRemoteAtapiBackingInfo>(DeviceKind::cdromRemoteAtapi),
    row<VirtualUSBController>(DeviceKind::usbController),
    row<VirtualParallelPort, VirtualParallelPortFileBackingInfo>(DeviceKind::parallelPortFile),
    row<VirtualParallelPort, VirtualParallelPortDeviceBackingInfo>(DeviceKind::parallelPortDevice),
    row<VirtualSerialPort, VirtualSerialPortFileBackingInfo>(DeviceKind::serialPortFile),
    row<VirtualSerialPort, VirtualSerialPortDeviceBackingInfo>(DeviceKind::serialPortDevice),
    row<VirtualFloppy, VirtualFloppyImageBackingInfo>(DeviceKind::floppyImage),
    row<VirtualFloppy, VirtualFloppyDeviceBackingInfo>(DeviceKind::floppyDevice),
    row<VirtualFloppy, VirtualFloppyRemoteDeviceBackingInfo>(DeviceKind::floppyRemoteDevice),
    row<VirtualE1000, Network>(DeviceKind::e1000),
    row<VirtualPCNet32, Network>(DeviceKind::pcNet32),
    row<VirtualVmxnet, Network>(DeviceKind::vmxnet),
    row<VirtualVmxnet2, Network>(DeviceKind::vmxnet2),
    row<VirtualVmxnet3, Network>(DeviceKind::vmxnet3),
    row<VirtualSATAController>(DeviceKind::sataController),
    row<VirtualAHCIController>(DeviceKind::ahciController),
    row<VirtualDisk, VirtualDiskRawDiskMappingVer1BackingInfo>(DeviceKind::rawDisk),
    row<VirtualDisk, VirtualDiskFlatVer2BackingInfo>(DeviceKind::flatDisk),
    row<VirtualUSB, VirtualUSBRemoteClientBackingInfo>(DeviceKind::usbRemoteClient),
    row<VirtualUSB, VirtualUSBRemoteHostBackingInfo>(DeviceKind::usbRemoteHost),
    row<VirtualUSB, VirtualUSBUSBBackingInfo>(DeviceKind::usbHost),
    row<VirtualE1000, Switch>(DeviceKind::e1000Distributed),
    row<VirtualPCNet32, Switch>(DeviceKind::pcNet32Distributed),
    row<VirtualVmxnet, Switch>(DeviceKind::vmxnetDistributed),
    row<VirtualVmxnet2, Switch>(DeviceKind::vmxnet2Distributed),
    row<VirtualVmxnet3, Switch>(DeviceKind::vmxnet3Distributed),
    row<VirtualE1000e, Network>(DeviceKind::e1000e),
    row<VirtualE1000e, Switch>(DeviceKind::e1000eDistributed),
    row<VirtualUSBXHCIController>(DeviceKind::usbXhciController),
    row<VirtualEnsoniq1371, Sound>(DeviceKind::ensoniq1371),
    row<VirtualHdAudioCard, Sound>(DeviceKind::hdAudio),
    row<VirtualSoundBlaster16, Sound>(DeviceKind::soundBlaster16),
};

}  // namespace

std::optional<DeviceKind> deviceKindOf(const VirtualDevice& device) {
    const auto* const found = std::ranges::find_if(rows, [&device](const Row& row) {
        // Type codes are compared for equality. A CD-ROM drive with a backing that no row lists,
        // or with none at all, therefore has no kind.
        return row.device == device.typeCode() &&
               (row.backing == HostType::HostObject ||
                (device.backing && row.backing == device.backing->typeCode()));
    });
    return found == std::end(rows) ? std::nullopt : std::optional(found->kind);
}

// The result is a view into the path and must not outlive it.
std::string_view datastoreOf(std::string_view path) {
    const std::size_t start = path.find('[');
    // The closing bracket is sought behind the opening one: in "a] [b]" start is 3 and end is 5,
    // which gives "b". A missing bracket leaves end at npos.
    const std::size_t end = start == path.npos ? path.npos : path.find(']', start);
    return end == path.npos ? std::string_view() : path.substr(start + 1, end - start - 1);
}

visdkVirtualDevice* MachineDevices::add(DeviceKind kind) {
    const auto* const row = std::ranges::find(rows, kind, &Row::kind);
    // Kinds without a row, such as 0 or 9, leave the list untouched.
    if (row == std::end(rows)) return nullptr;
    // A deque does not move its elements when it grows at the end, so the returned pointer
    // outlasts later calls of add. Removing disks can end that.
    visdkVirtualDevice& device = list_.emplace_back();
    device.kind = kind;
    // Has to run before the change is filled in, since the change gets the device pointer that is
    // set here.
    row->make(store, device);
    device.change = store.make<VirtualDeviceConfigSpec>();
    device.change->device = device.device;
    return &device;
}

// Gives 0 for a device that is not a disk.
std::int64_t visdkVirtualDevice::capacity() const {
    const auto* const disk = as<VirtualDisk>(device);
    if (!disk) return 0;
    // The byte count is optional and wins where it is set; otherwise 2048 KB, say, count as
    // 2097152 bytes.
    return disk->capacityInBytes ? *disk->capacityInBytes : disk->capacityInKB * 1024;
}

void visdkVirtualDevice::alignVMDKDiskSize(ObjectStore& store, std::int32_t megabytes) {
    alignmentInMB = megabytes;
    auto* const disk = as<VirtualDisk>(device);
    // Widened to 64 bits before the shift, as 4096 MB would already overflow 32 bits.
    const std::int64_t size = capacity(), block = std::int64_t{megabytes} << 20;
    // The block is tested before the division, so an alignment of 0 never becomes a divisor. The
    // alignment has been recorded by then, even if the size stays as it is.
    if (!disk || size <= 0 || block <= 0 || size % block == 0) return;
    // With 1 MB blocks and 1500000 bytes the remainder is 451424, so 597152 bytes are added and
    // the disk has 2097152.
    const std::int64_t padding = block - size % block;
    ZAR_TRACE(TR_VMDEV, "vmdk not aligned on a %dMB boundary, current size = %I64d new size = %I64d\n",
              megabytes, size, size + padding);
    // Adds up over repeated calls, because each one starts from the size that the last one left.
    paddingInBytes += padding;
    disk->capacityInKB = (size + padding) / 1024;
    // capacity() prefers this value, so it has to follow the new size wherever it is set. It is
    // held by pointer, hence the copy in the store.
    if (disk->capacityInBytes) disk->capacityInBytes = store.keep(size + padding);
}

}  // namespace zar
