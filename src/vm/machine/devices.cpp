#include "vm/machine/devices.h"

#include <algorithm>

#include "base/trace/trace.h"

namespace zar {
namespace {

using namespace host;

template <class Device, class Backing = void>
void make(ObjectStore& store, visdkVirtualDevice& device) {
    device.device = store.make<Device>();
    if constexpr (!std::is_void_v<Backing>) device.device->backing = store.make<Backing>();
}
template <class Card>
constexpr auto onSwitch = make<Card, VirtualEthernetCardDistributedVirtualPortBackingInfo>;
template <class Card>
constexpr auto onNetwork = make<Card, VirtualEthernetCardNetworkBackingInfo>;
template <class Card>
constexpr auto sound = make<Card, VirtualSoundCardDeviceBackingInfo>;

struct Row {
    DeviceKind kind;
    void (*make)(ObjectStore&, visdkVirtualDevice&);
};
constexpr Row rows[] = {
    {DeviceKind::videoCard, make<VirtualMachineVideoCard>},
    {DeviceKind::lsiLogicSasController, make<VirtualLsiLogicSASController>},
    {DeviceKind::lsiLogicController, make<VirtualLsiLogicController>},
    {DeviceKind::scsiPassthrough, make<VirtualSCSIPassthrough, VirtualSCSIPassthroughDeviceBackingInfo>},
    {DeviceKind::paraVirtualScsiController, make<ParaVirtualSCSIController>},
    {DeviceKind::busLogicController, make<VirtualBusLogicController>},
    {DeviceKind::cdromIso, make<VirtualCdrom, VirtualCdromIsoBackingInfo>},
    {DeviceKind::cdromRemotePassthrough, make<VirtualCdrom, VirtualCdromRemotePassthroughBackingInfo>},
    {DeviceKind::cdromAtapi, make<VirtualCdrom, VirtualCdromAtapiBackingInfo>},
    {DeviceKind::cdromRemoteAtapi, make<VirtualCdrom, VirtualCdromRemoteAtapiBackingInfo>},
    {DeviceKind::usbController, make<VirtualUSBController>},
    {DeviceKind::parallelPortFile, make<VirtualParallelPort, VirtualParallelPortFileBackingInfo>},
    {DeviceKind::parallelPortDevice, make<VirtualParallelPort, VirtualParallelPortDeviceBackingInfo>},
    {DeviceKind::serialPortFile, make<VirtualSerialPort, VirtualSerialPortFileBackingInfo>},
    {DeviceKind::serialPortDevice, make<VirtualSerialPort, VirtualSerialPortDeviceBackingInfo>},
    {DeviceKind::floppyImage, make<VirtualFloppy, VirtualFloppyImageBackingInfo>},
    {DeviceKind::floppyDevice, make<VirtualFloppy, VirtualFloppyDeviceBackingInfo>},
    {DeviceKind::floppyRemoteDevice, make<VirtualFloppy, VirtualFloppyRemoteDeviceBackingInfo>},
    {DeviceKind::e1000, onNetwork<VirtualE1000>},
    {DeviceKind::pcNet32, onNetwork<VirtualPCNet32>},
    {DeviceKind::vmxnet, onNetwork<VirtualVmxnet>},
    {DeviceKind::vmxnet2, onNetwork<VirtualVmxnet2>},
    {DeviceKind::vmxnet3, onNetwork<VirtualVmxnet3>},
    {DeviceKind::sataController, make<VirtualSATAController>},
    {DeviceKind::ahciController, make<VirtualAHCIController>},
    {DeviceKind::rawDisk, make<VirtualDisk, VirtualDiskRawDiskMappingVer1BackingInfo>},
    {DeviceKind::flatDisk, make<VirtualDisk, VirtualDiskFlatVer2BackingInfo>},
    {DeviceKind::usbRemoteClient, make<VirtualUSB, VirtualUSBRemoteClientBackingInfo>},
    {DeviceKind::usbRemoteHost, make<VirtualUSB, VirtualUSBRemoteHostBackingInfo>},
    {DeviceKind::usbHost, make<VirtualUSB, VirtualUSBUSBBackingInfo>},
    {DeviceKind::e1000Distributed, onSwitch<VirtualE1000>},
    {DeviceKind::pcNet32Distributed, onSwitch<VirtualPCNet32>},
    {DeviceKind::vmxnetDistributed, onSwitch<VirtualVmxnet>},
    {DeviceKind::vmxnet2Distributed, onSwitch<VirtualVmxnet2>},
    {DeviceKind::vmxnet3Distributed, onSwitch<VirtualVmxnet3>},
    {DeviceKind::e1000e, onNetwork<VirtualE1000e>},
    {DeviceKind::e1000eDistributed, onSwitch<VirtualE1000e>},
    {DeviceKind::usbXhciController, make<VirtualUSBXHCIController>},
    {DeviceKind::ensoniq1371, sound<VirtualEnsoniq1371>},
    {DeviceKind::hdAudio, sound<VirtualHdAudioCard>},
    {DeviceKind::soundBlaster16, sound<VirtualSoundBlaster16>},
};

}  // namespace

std::string_view datastoreOf(std::string_view path) {
    const std::size_t start = path.find('[');
    const std::size_t end = start == path.npos ? path.npos : path.find(']', start);
    return end == path.npos ? std::string_view() : path.substr(start + 1, end - start - 1);
}

visdkVirtualDevice* MachineDevices::add(DeviceKind kind) {
    const auto* const row = std::ranges::find(rows, kind, &Row::kind);
    if (row == std::end(rows)) return nullptr;
    visdkVirtualDevice& device = list_.emplace_back();
    device.kind = kind;
    row->make(store, device);
    device.change = store.make<VirtualDeviceConfigSpec>();
    device.change->device = device.device;
    return &device;
}

std::int64_t visdkVirtualDevice::capacity() const {
    const auto* const disk = as<VirtualDisk>(device);
    if (!disk) return 0;
    return disk->capacityInBytes ? *disk->capacityInBytes : disk->capacityInKB * 1024;
}

void visdkVirtualDevice::alignVMDKDiskSize(ObjectStore& store, std::int32_t megabytes) {
    alignmentInMB = megabytes;
    auto* const disk = as<VirtualDisk>(device);
    const std::int64_t size = capacity(), block = std::int64_t{megabytes} << 20;
    if (!disk || size <= 0 || block <= 0 || size % block == 0) return;
    const std::int64_t padding = block - size % block;
    ZAR_TRACE(TR_VMDEV, "vmdk not aligned on a %dMB boundary, current size = %I64d new size = %I64d\n", megabytes,
              size, size + padding);
    paddingInBytes += padding;
    disk->capacityInKB = (size + padding) / 1024;
    if (disk->capacityInBytes) disk->capacityInBytes = store.keep(size + padding);
}

}  // namespace zar
