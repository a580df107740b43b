// What a machine's XML says, in the words of the host's objects: to each device the nearest class. What it
// really is travels in the XML itself.
#pragma once

#include <functional>
#include <vector>

#include "vm/host/disks/datastores.h"
#include "vm/host/libvirt/xml_tree.h"
#include "vm/host/machines/machine_disks.h"
#include "vm/model/host_objects.h"

namespace zar {

struct MachineSource {
    virDomain* domain;
    XmlNode xml;
    std::vector<MachineDisk> disks;
    const Datastores& datastores;
    // Stands for a datastore in the inventory.
    std::function<const host::ManagedObjectReference*(const std::string&)> datastore;
};

std::vector<host::VirtualDevice*> devicesOf(const MachineSource& machine, host::ObjectStore& store);

// Without its devices.
host::VirtualMachineConfigInfo* configurationOf(const MachineSource& machine, host::ObjectStore& store);
host::VirtualMachineConfigSummary* summaryOf(const MachineSource& machine, host::ObjectStore& store);

// "[datastore] web.xml": the place of a machine is that of its first disk.
DatastorePath placeOf(const MachineSource& machine);

}  // namespace zar
