// Every property of a device once: its element in the descriptor and its place in the host's objects. Reading
// the host, writing and reading descriptors go through this list.
//
//     eachProperty(kind, [&](std::string_view element, auto member) {
//         if (auto* part = partOf(device, member)) out.element(8, element, part->*member);
//     });
#pragma once

#include <string_view>

#include "vm/machine/devices.h"

namespace zar {

// The object of a device that a property stands in; null when the device has none. With a store it is made,
// where a device can have one.
template <class Part, class Value>
Part* partOf(const visdkVirtualDevice& device, Value Part::*, host::ObjectStore* store = nullptr) {
    using namespace host;
    // The pointer is taken by reference, so a new object hangs on the device from then on. Without
    // a store a null pointer stays null and the device unchanged.
    const auto made = [store](auto*& pointer) {
        if (!pointer && store) pointer = store->make<Part>();
        return pointer;
    };
    if constexpr (std::is_same_v<Part, VirtualDeviceConfigSpec>) {
        // The order around the device, not the device itself. It is returned as it is; a store
        // makes no difference here.
        return device.change;
    } else if constexpr (std::is_same_v<Part, Description>) {
        return made(device.device->deviceInfo);
    } else if constexpr (std::is_same_v<Part, VirtualDeviceConnectInfo>) {
        return made(device.device->connectable);
    } else if constexpr (std::is_same_v<Part, SharesInfo>) {
        auto* const disk = as<VirtualDisk>(device.device);
        // Shares exist for disks alone. For another device the answer is null even with a store,
        // so a visitor can offer the property to whatever device it has.
        return disk ? made(disk->shares) : nullptr;
    } else if constexpr (std::is_same_v<Part, VirtualDiskVFlashCacheConfigInfo>) {
        auto* const disk = as<VirtualDisk>(device.device);
        return disk ? made(disk->vFlashCacheConfigInfo) : nullptr;
    } else if constexpr (std::is_same_v<Part, DistributedVirtualSwitchPortConnection>) {
        auto* const backing =
            as<VirtualEthernetCardDistributedVirtualPortBackingInfo>(device.device->backing);
        // Only a card whose backing is a distributed port can have a connection. With a store it
        // is made there, but the backing itself is not.
        return backing ? made(backing->port) : nullptr;
    } else if constexpr (std::is_base_of_v<VirtualDevice, Part>) {
        // Covers VirtualDevice itself and the types derived from it. A property of a video card
        // asked of a disk gives null, which is how one list can serve many kinds.
        return as<Part>(device.device);
    } else {
        // Whatever is not named above is looked for in the backing. A type that hangs elsewhere on
        // the device needs a branch of its own before this one.
        return as<Part>(device.device->backing);
    }
}

// The order of the calls is the order of the lines in the descriptor. These properties do not
// depend on the backing, which lets a drive be copied by them even when its backing changes type.
void eachCommonProperty(auto&& visit) {
    using namespace host;
    visit("rasd:operation", &VirtualDeviceConfigSpec::operation);
    visit("rasd:fileOperation", &VirtualDeviceConfigSpec::fileOperation);
    visit("rasd:key", &VirtualDevice::key);
    visit("rasd:label", &Description::label);
    visit("rasd:summary", &Description::summary);
    visit("rasd:startConnected", &VirtualDeviceConnectInfo::startConnected);
    visit("rasd:allowGuestControl", &VirtualDeviceConnectInfo::allowGuestControl);
    visit("rasd:connected", &VirtualDeviceConnectInfo::connected);
    visit("rasd:controllerKey", &VirtualDevice::controllerKey);
    visit("rasd:unitNumber", &VirtualDevice::unitNumber);
}

// The whole list is offered for each device that is no disk, and partOf sorts out what fits. A
// network card thus passes over the lines for video, controllers and USB and answers to those at
// the end.
void eachPropertyOfItsKind(auto&& visit) {
    using namespace host;
    visit("back:videoRamSizeInKB", &VirtualMachineVideoCard::videoRamSizeInKB);
    visit("back:numDisplays", &VirtualMachineVideoCard::numDisplays);
    visit("back:useAutoDetect", &VirtualMachineVideoCard::useAutoDetect);
    visit("back:enable3DSupport", &VirtualMachineVideoCard::enable3DSupport);
    visit("back:use3dRenderer", &VirtualMachineVideoCard::use3dRenderer);
    visit("back:graphicsMemorySizeInKB", &VirtualMachineVideoCard::graphicsMemorySizeInKB);

    visit("back:sharedBus", &VirtualSCSIController::sharedBus);
    // Stands in the base type of the controllers, so it is not tied to SCSI like its neighbours.
    visit("back:busNumber", &VirtualController::busNumber);
    visit("back:scsiCtlrUnitNumber", &VirtualSCSIController::scsiCtlrUnitNumber);
    visit("back:hotAddRemove", &VirtualSCSIController::hotAddRemove);
    // Two types of controller share one element name. A device is of one of them, so one line
    // results.
    visit("back:autoConnectDevices", &VirtualUSBController::autoConnectDevices);
    visit("back:autoConnectDevices", &VirtualUSBXHCIController::autoConnectDevices);
    visit("back:ehciEnabled", &VirtualUSBController::ehciEnabled);

    // Not the same as "rasd:connected", which comes from the connect info; the prefix keeps the
    // two apart.
    visit("back:connected", &VirtualUSB::connected);
    visit("back:product", &VirtualUSB::product);
    visit("back:vendor", &VirtualUSB::vendor);

    // For devices other than disks. A disk's file name is dealt with by the callers, outside these
    // lists.
    visit("back:fileName", &VirtualDeviceFileBackingInfo::fileName);
    visit("back:deviceName", &VirtualDeviceDeviceBackingInfo::deviceName);
    visit("back:useAutoDetect", &VirtualDeviceDeviceBackingInfo::useAutoDetect);
    // The same names as for the local device above. A device has a single backing, and its type
    // decides which of the entries answers.
    visit("back:deviceName", &VirtualDeviceRemoteDeviceBackingInfo::deviceName);
    visit("back:useAutoDetect", &VirtualDeviceRemoteDeviceBackingInfo::useAutoDetect);
    visit("back:exclusive", &VirtualCdromRemotePassthroughBackingInfo::exclusive);
    visit("back:yieldOnPoll", &VirtualSerialPort::yieldOnPoll);
    visit("back:hostname", &VirtualUSBRemoteHostBackingInfo::hostname);
    visit("back:hostname", &VirtualUSBRemoteClientBackingInfo::hostname);

    // For a card on an ordinary network partOf gives null, and these three are passed over.
    visit("back:switchUuid", &DistributedVirtualSwitchPortConnection::switchUuid);
    visit("back:portgroupKey", &DistributedVirtualSwitchPortConnection::portgroupKey);
    visit("back:portKey", &DistributedVirtualSwitchPortConnection::portKey);
    visit("back:addressType", &VirtualEthernetCard::addressType);
    visit("back:macAddress", &VirtualEthernetCard::macAddress);
    visit("back:wakeOnLanEnabled", &VirtualEthernetCard::wakeOnLanEnabled);
    visit("back:uptCompatibilityEnabled", &VirtualEthernetCard::uptCompatibilityEnabled);
}

// After the name of its file.
void eachPropertyOfDisk(DeviceKind kind, auto&& visit) {
    using namespace host;
    // Used at one of two places below: flat disks have their shares before the capacity, the
    // others after it. The properties are the same, just the order of the lines differs.
    const auto shares = [&visit] {
        visit("krv:SharesNum", &SharesInfo::shares);
        visit("krv:SharesLevel", &SharesInfo::level);
    };
    if (kind == DeviceKind::flatDisk) shares();
    visit("back:capacityInKB", &VirtualDisk::capacityInKB);
    visit("back:capacityInBytes", &VirtualDisk::capacityInBytes);
    // The kind has to agree with the type of the backing, or partOf finds nothing and the
    // properties are silently missing. A kind other than flatDisk is treated as a raw mapping.
    if (kind == DeviceKind::flatDisk) {
        visit("back:diskMode", &VirtualDiskFlatVer2BackingInfo::diskMode);
        visit("back:split", &VirtualDiskFlatVer2BackingInfo::split);
        visit("back:writeThrough", &VirtualDiskFlatVer2BackingInfo::writeThrough);
        visit("back:thinProvisioned", &VirtualDiskFlatVer2BackingInfo::thinProvisioned);
        visit("back:eagerlyScrub", &VirtualDiskFlatVer2BackingInfo::eagerlyScrub);
        visit("back:digestEnabled", &VirtualDiskFlatVer2BackingInfo::digestEnabled);
        visit("back:uuid", &VirtualDiskFlatVer2BackingInfo::uuid);
    } else {
        shares();
        visit("back:deviceName", &VirtualDiskRawDiskMappingVer1BackingInfo::deviceName);
        visit("back:diskMode", &VirtualDiskRawDiskMappingVer1BackingInfo::diskMode);
        visit("back:compatibilityMode", &VirtualDiskRawDiskMappingVer1BackingInfo::compatibilityMode);
        visit("back:uuid", &VirtualDiskRawDiskMappingVer1BackingInfo::uuid);
        visit("back:lunUuid", &VirtualDiskRawDiskMappingVer1BackingInfo::lunUuid);
        visit("back:sharing", &VirtualDiskRawDiskMappingVer1BackingInfo::sharing);
    }
    // A disk without cache settings has no such object, and the five are passed over when it is
    // read or written.
    visit("back:vFlashModule", &VirtualDiskVFlashCacheConfigInfo::vFlashModule);
    visit("back:reservationInMB", &VirtualDiskVFlashCacheConfigInfo::reservationInMB);
    visit("back:cacheConsistencyType", &VirtualDiskVFlashCacheConfigInfo::cacheConsistencyType);
    visit("back:cacheMode", &VirtualDiskVFlashCacheConfigInfo::cacheMode);
    visit("back:blockSizeInKB", &VirtualDiskVFlashCacheConfigInfo::blockSizeInKB);
}

// Used for copying from the host. The descriptor's writer calls the partial lists itself, since it
// puts status, file name and datastore between the common properties and those of a disk. A caller
// that uses this for a disk has to take care of the file name, as placeDisk does.
void eachProperty(const visdkVirtualDevice& device, auto&& visit) {
    eachCommonProperty(visit);
    if (device.isDisk())
        eachPropertyOfDisk(device.kind, visit);
    else
        eachPropertyOfItsKind(visit);
}

}  // namespace zar
