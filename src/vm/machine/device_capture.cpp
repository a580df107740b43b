#include <algorithm>
#include <optional>

#include "base/trace/trace.h"
#include "platform/text/text.h"
#include "vm/machine/capture.h"
#include "vm/machine/device_properties.h"
#include "vm/model/host_functions.h"

namespace zar {
namespace {

using namespace host;

struct Row {
    HostType device, backing;  // HostObject: whatever it has
    std::optional<DeviceKind> kind;
    // Only the place of the device comes back, and what it had in it does not.
    bool isEmptied = false;
};
constexpr HostType any = HostType::HostObject;
constexpr std::optional<DeviceKind> none;

constexpr Row rows[] = {
    {HostType::ParaVirtualSCSIController, any, DeviceKind::paraVirtualScsiController},
    {HostType::VirtualAHCIController, any, DeviceKind::ahciController},
    {HostType::VirtualBusLogicController, any, DeviceKind::busLogicController},
    {HostType::VirtualLsiLogicController, any, DeviceKind::lsiLogicController},
    {HostType::VirtualLsiLogicSASController, any, DeviceKind::lsiLogicSasController},
    {HostType::VirtualSATAController, any, DeviceKind::sataController},
    {HostType::VirtualUSBController, any, DeviceKind::usbController},
    {HostType::VirtualUSBXHCIController, any, DeviceKind::usbXhciController},
    {HostType::VirtualMachineVideoCard, any, DeviceKind::videoCard},
    {HostType::VirtualDisk, HostType::VirtualDiskFlatVer2BackingInfo, DeviceKind::flatDisk},
    {HostType::VirtualDisk, HostType::VirtualDiskRawDiskMappingVer1BackingInfo, DeviceKind::rawDisk},
    {HostType::VirtualCdrom, HostType::VirtualCdromIsoBackingInfo, DeviceKind::cdromRemotePassthrough, true},
    {HostType::VirtualCdrom, HostType::VirtualCdromAtapiBackingInfo, DeviceKind::cdromRemotePassthrough, true},
    {HostType::VirtualCdrom, HostType::VirtualCdromRemotePassthroughBackingInfo,
     DeviceKind::cdromRemotePassthrough},
    {HostType::VirtualCdrom, HostType::VirtualCdromRemoteAtapiBackingInfo, DeviceKind::cdromRemoteAtapi},
    {HostType::VirtualFloppy, HostType::VirtualFloppyImageBackingInfo, DeviceKind::floppyRemoteDevice, true},
    {HostType::VirtualFloppy, HostType::VirtualFloppyDeviceBackingInfo, DeviceKind::floppyRemoteDevice, true},
    {HostType::VirtualFloppy, HostType::VirtualFloppyRemoteDeviceBackingInfo, DeviceKind::floppyRemoteDevice},
    {HostType::VirtualE1000, HostType::VirtualEthernetCardNetworkBackingInfo, DeviceKind::e1000},
    {HostType::VirtualE1000e, HostType::VirtualEthernetCardNetworkBackingInfo, DeviceKind::e1000e},
    {HostType::VirtualPCNet32, HostType::VirtualEthernetCardNetworkBackingInfo, DeviceKind::pcNet32},
    {HostType::VirtualVmxnet, HostType::VirtualEthernetCardNetworkBackingInfo, DeviceKind::vmxnet},
    {HostType::VirtualVmxnet2, HostType::VirtualEthernetCardNetworkBackingInfo, DeviceKind::vmxnet2},
    {HostType::VirtualVmxnet3, HostType::VirtualEthernetCardNetworkBackingInfo, DeviceKind::vmxnet3},
    {HostType::VirtualE1000, HostType::VirtualEthernetCardDistributedVirtualPortBackingInfo,
     DeviceKind::e1000Distributed},
    {HostType::VirtualE1000e, HostType::VirtualEthernetCardDistributedVirtualPortBackingInfo,
     DeviceKind::e1000eDistributed},
    {HostType::VirtualPCNet32, HostType::VirtualEthernetCardDistributedVirtualPortBackingInfo,
     DeviceKind::pcNet32Distributed},
    {HostType::VirtualVmxnet, HostType::VirtualEthernetCardDistributedVirtualPortBackingInfo,
     DeviceKind::vmxnetDistributed},
    {HostType::VirtualVmxnet2, HostType::VirtualEthernetCardDistributedVirtualPortBackingInfo,
     DeviceKind::vmxnet2Distributed},
    {HostType::VirtualVmxnet3, HostType::VirtualEthernetCardDistributedVirtualPortBackingInfo,
     DeviceKind::vmxnet3Distributed},
    {HostType::VirtualEnsoniq1371, HostType::VirtualSoundCardDeviceBackingInfo, DeviceKind::ensoniq1371},
    {HostType::VirtualHdAudioCard, HostType::VirtualSoundCardDeviceBackingInfo, DeviceKind::hdAudio},
    {HostType::VirtualSoundBlaster16, HostType::VirtualSoundCardDeviceBackingInfo, DeviceKind::soundBlaster16},
    {HostType::VirtualParallelPort, HostType::VirtualParallelPortDeviceBackingInfo,
     DeviceKind::parallelPortDevice},
    {HostType::VirtualSerialPort, HostType::VirtualSerialPortDeviceBackingInfo, DeviceKind::serialPortDevice},
    {HostType::VirtualSCSIPassthrough, HostType::VirtualSCSIPassthroughDeviceBackingInfo,
     DeviceKind::scsiPassthrough},
    {HostType::VirtualUSB, HostType::VirtualUSBUSBBackingInfo, DeviceKind::usbHost},
    {HostType::VirtualUSB, HostType::VirtualUSBRemoteHostBackingInfo, DeviceKind::usbRemoteHost},
    {HostType::VirtualUSB, HostType::VirtualUSBRemoteClientBackingInfo, DeviceKind::usbRemoteClient},
    // Every machine has these by itself.
    {HostType::VirtualIDEController, any, none},
    {HostType::VirtualKeyboard, any, none},
    {HostType::VirtualPCIController, any, none},
    {HostType::VirtualPS2Controller, any, none},
    {HostType::VirtualPointingDevice, any, none},
    {HostType::VirtualSIOController, any, none},
    {HostType::VirtualMachineVMCIDevice, any, none},
};

const Row* rowOf(const VirtualDevice& device) {
    const auto* const found = std::ranges::find_if(rows, [&device](const Row& row) {
        return row.device == device.typeCode() &&
               (row.backing == any || (device.backing && row.backing == device.backing->typeCode()));
    });
    return found == std::end(rows) ? nullptr : found;
}

// Its values become ours: the host's answer goes.
class Copy {
public:
    Copy(const VirtualDevice& from, visdkVirtualDevice& to, ObjectStore& store)
        : to_(to), store_(store) {
        from_.device = const_cast<VirtualDevice*>(&from);
        from_.change = &nothing_;
    }

    template <class Value, class Part>
    void operator()(std::string_view, Value Part::*member) {
        const Part* const from = partOf(from_, member);
        if (!from) return;
        if constexpr (std::is_pointer_v<Value>) {
            if (from->*member) partOf(to_, member, &store_)->*member = store_.keep(*(from->*member));
        } else {
            partOf(to_, member, &store_)->*member = from->*member;
        }
    }

private:
    visdkVirtualDevice from_;
    VirtualDeviceConfigSpec nothing_;
    visdkVirtualDevice& to_;
    ObjectStore& store_;
};

template <class Backing>
const Backing* lowestOf(const VirtualDeviceBackingInfo* backing) {
    const Backing* lowest = as<Backing>(backing);
    while (lowest && lowest->parent) lowest = lowest->parent;
    return lowest;
}

// With snapshots a disk is a chain of files. The new one is that at its end.
Rc placeDisk(VimBinding* binding, const VirtualDevice& from, visdkVirtualDevice& disk, ObjectStore& store) {
    const VirtualDeviceFileBackingInfo* const own = as<VirtualDeviceFileBackingInfo>(from.backing);
    const VirtualDeviceFileBackingInfo* base = lowestOf<VirtualDiskFlatVer2BackingInfo>(from.backing);
    if (!base) base = lowestOf<VirtualDiskRawDiskMappingVer1BackingInfo>(from.backing);
    as<VirtualDeviceFileBackingInfo>(disk.device->backing)->fileName =
        disk.kind == DeviceKind::flatDisk ? base->fileName : own->fileName;
    disk.change->fileOperation = store.keep(fileOperation::create);
    if (!base->datastore) return {};
    return visdk()->visdkGetMoRefName(binding, base->datastore, disk.datastoreName);
}

void noteAddress(const visdkVirtualDevice& device, MacAddress* lowest) {
    const auto* const card = as<VirtualEthernetCard>(device.device);
    if (!lowest || !card || !card->macAddress || card->macAddress->empty()) return;
    const std::u16string address = toUtf16(*card->macAddress);
    if (lowest->empty() || address < lowest->view()) (void)lowest->put(address);
}

}  // namespace

Rc visdkProcessVmDeviceVector(VimBinding* binding, const std::vector<VirtualDevice*>& devices,
                              visdkVmDeviceOptions& options, MacAddress* lowest) {
    FirstFailure failure;
    ObjectStore& store = options.devices.store;
    for (const VirtualDevice* const from : devices) {
        if (!from) continue;
        const Row* const row = rowOf(*from);
        if (!row || !row->kind) {
            if (!row)
                ZAR_TRACE(TR_VMDEV, "visdkProcessVmDeviceVector: unhandled device type '%s'\n",
                          nameOf(from->typeCode()));
            continue;
        }
        visdkVirtualDevice& device = *options.devices.add(*row->kind);
        device.change->operation = store.keep(deviceOperation::add);
        Copy copy(*from, device, store);
        if (row->isEmptied)
            eachCommonProperty(copy);
        else
            eachProperty(device, copy);
        if (device.isDisk()) failure.note(placeDisk(binding, *from, device, store));
        noteAddress(device, lowest);
    }
    return failure.result();
}

}  // namespace zar
