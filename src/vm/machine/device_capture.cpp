/*
 * Takes the devices that the host lists for a machine over into the options, as orders to add them
 * to a new one. For each device of a known kind an entry is added, its operation is set and its
 * values are copied through the shared property list into the options' own store. Disks then get
 * their file, and network cards are compared for the lowest address. Trouble with one disk is
 * noted and the loop goes on, so the result comes at the end.
 */
#include <algorithm>
#include <iterator>

#include "base/trace/trace.h"
#include "platform/text/text.h"
#include "vm/machine/capture.h"
#include "vm/machine/device_properties.h"
#include "vm/model/host_functions.h"

namespace zar {
namespace {

using namespace host;

// A drive whose content is from elsewhere, as a CD that lies in a file, comes back empty.
constexpr std::pair<DeviceKind, DeviceKind> emptied[] = {
    {DeviceKind::cdromIso, DeviceKind::cdromRemotePassthrough},
    {DeviceKind::cdromAtapi, DeviceKind::cdromRemotePassthrough},
    {DeviceKind::floppyImage, DeviceKind::floppyRemoteDevice},
    {DeviceKind::floppyDevice, DeviceKind::floppyRemoteDevice}};
// Every machine has these by itself.
constexpr HostType ofAll[] = {HostType::VirtualIDEController,    HostType::VirtualKeyboard,
                              HostType::VirtualPCIController,    HostType::VirtualPS2Controller,
                              HostType::VirtualPointingDevice,   HostType::VirtualSIOController,
                              HostType::VirtualMachineVMCIDevice};

// Its values become ours: the host's answer goes.
class Copy {
public:
    // The host's device is wrapped so that partOf can search it like one of ours. The const_cast
    // is needed for the pointer's type; the source is searched without a store and stays
    // unchanged. from_.change points into this very object, so a Copy has to be passed by
    // reference.
    Copy(const VirtualDevice& from, visdkVirtualDevice& to, ObjectStore& store) : to_(to), store_(store) {
        from_.device = const_cast<VirtualDevice*>(&from);
        from_.change = &nothing_;
    }

    template <class Value, class Part>
    void operator()(std::string_view, Value Part::*member) {
        const Part* const from = partOf(from_, member);
        if (!from) return;
        if constexpr (std::is_pointer_v<Value>) {
            // The target's object is made when there is a value for it. keep() puts the value into
            // our store; copying the pointer itself would tie it to the host's answer.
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
    // Null when the backing is of another type. Otherwise the parents are followed to the last: c
    // with parent b with parent a gives a.
    const Backing* lowest = as<Backing>(backing);
    while (lowest && lowest->parent) lowest = lowest->parent;
    return lowest;
}

// With snapshots a disk is a chain of files. The new one is that at its end.
Rc placeDisk(VimBinding* binding, const VirtualDevice& from, visdkVirtualDevice& disk, ObjectStore& store) {
    const VirtualDeviceFileBackingInfo* const own = as<VirtualDeviceFileBackingInfo>(from.backing);
    const VirtualDeviceFileBackingInfo* base = lowestOf<VirtualDiskFlatVer2BackingInfo>(from.backing);
    if (!base) base = lowestOf<VirtualDiskRawDiskMappingVer1BackingInfo>(from.backing);
    // A flat disk gets the name of the lowest file, another disk the name of its own. The property
    // list does not visit a disk's file name, so it has to be set here.
    as<VirtualDeviceFileBackingInfo>(disk.device->backing)->fileName =
        disk.kind == DeviceKind::flatDisk ? base->fileName : own->fileName;
    disk.change->fileOperation = store.keep(fileOperation::create);
    // No datastore reference is no failure; the name just stays unset here.
    if (!base->datastore) return {};
    return visdk()->visdkGetMoRefName(binding, base->datastore, disk.datastoreName);
}

void noteAddress(const visdkVirtualDevice& device, MacAddress* lowest) {
    const auto* const card = as<VirtualEthernetCard>(device.device);
    if (!lowest || !card || !card->macAddress || card->macAddress->empty()) return;
    const std::u16string address = toUtf16(*card->macAddress);
    // Addresses are compared as text, which gives their numeric order if they are written alike:
    // "00:09" comes before "00:0a". What lowest already holds takes part.
    if (lowest->empty() || address < lowest->view()) (void)lowest->put(address);
}

}  // namespace

Rc visdkProcessVmDeviceVector(VimBinding* binding, const std::vector<VirtualDevice*>& devices,
                              visdkVmDeviceOptions& options, MacAddress* lowest) {
    FirstFailure failure;
    ObjectStore& store = options.devices.store;
    for (const VirtualDevice* const from : devices) {
        if (!from) continue;
        const std::optional<DeviceKind> kind = deviceKindOf(*from);
        if (!kind || kind == DeviceKind::parallelPortFile || kind == DeviceKind::serialPortFile) {
            if (std::ranges::find(ofAll, from->typeCode()) == std::end(ofAll))
                ZAR_TRACE(TR_VMDEV, "visdkProcessVmDeviceVector: unhandled device type '%s'\n",
                          nameOf(from->typeCode()));
            continue;
        }
        const auto* const drive =
            std::ranges::find(emptied, *kind, &std::pair<DeviceKind, DeviceKind>::first);
        const bool isEmptied = drive != std::end(emptied);
        visdkVirtualDevice& device = *options.devices.add(isEmptied ? drive->second : *kind);
        device.change->operation = store.keep(deviceOperation::add);
        Copy copy(*from, device, store);
        // The new drive has another type of backing than the old one. The full list would find
        // objects in the source that the target lacks, so just the common properties are copied.
        if (isEmptied)
            eachCommonProperty(copy);
        else
            eachProperty(device, copy);
        if (device.isDisk()) failure.note(placeDisk(binding, *from, device, store));
        // This reads the copied address, so it has to come after the copying.
        noteAddress(device, lowest);
    }
    return failure.result();
}

}  // namespace zar
