// All that is known of a virtual machine: enough to make it anew. It is read from the host when the machine
// is backed up, travels as a descriptor, and becomes the order for a new machine when that comes back.
//
// The order points into it: it is neither copied nor moved.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "vm/machine/devices.h"

namespace zar {

struct visdkCustomAttribute {
    std::optional<std::string> managedObjectType, name, type, value;

    bool operator==(const visdkCustomAttribute&) const = default;
};

struct visdkVmDeviceOptions {
    visdkVmDeviceOptions();
    visdkVmDeviceOptions(const visdkVmDeviceOptions&) = delete;
    visdkVmDeviceOptions& operator=(const visdkVmDeviceOptions&) = delete;

    std::string name;
    // Where it is, or is to be.
    std::string datacenterName, hostName;
    std::string datastoreName;  // empty: where it was
    std::string folderPath, resourcePoolPath, vAppPath;
    std::string vmPathName;  // of its configuration: "[ssd] web/web.xml"
    std::string fileName;    // that its new files begin with; empty: its own

    std::int64_t memoryMB = 1024;
    std::int32_t numCPUs = 1;
    std::string version;  // of the virtual hardware: "pc-q35-7.2"
    std::string annotation;
    std::string guestId, guestFullName;
    std::string uuid, instanceUuid;
    std::string virtualSystemVersion;  // of the host's service
    std::string changeVersion;
    bool isTemplate = false, inFailoverCluster = false;

    // All else that a machine can have but devices, as an order for a new one names it. `extraConfig` has
    // what the host keeps of it besides: also the whole of its own description.
    host::VirtualMachineConfigSpec settings;
    std::optional<std::vector<visdkCustomAttribute>> customAttributes;

    MachineDevices devices;  // its store has the settings, too

    // What a run finds out on its way.
    bool jqtVm = false;              // it belongs to the snapshot management product
    bool instantRestore = false;     // its disks stay in the backup for now
    bool alternateLocation = false;  // the person has said where: the saved places don't count
    bool hostManaged = false;        // by somebody above it, who decides about memory and processors
    bool vFlashCapable = false;
    bool vvolDatastore = false;
    bool thinDiskFound = false;
    std::string inaccessibleDatastore;  // that a disk was to lie on
    std::vector<std::int32_t> leftOut;  // numbers of the disks that the backup has not
};

}  // namespace zar
