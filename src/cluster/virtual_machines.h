// Virtual machines that a cluster keeps running. Each has a group with two resources named after it, which
// know its identifier.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "cluster/functions.h"

namespace zar {

// "Virtual Machine web" is the resource of that type of the machine "web".
bool dsIsNamedVmResource(std::u16string_view resource, std::u16string_view type, std::u16string_view machine);

// Every group with its resources, and what those of virtual machines have to say of them.
std::u16string ShowMSCSHyperVMachines();
bool psIsClusterHyperVMachine(std::u16string_view machine);

// Lists the properties of a machine's resource: to people, or to compare one of them.
std::u16string dsWalkVmResourceProperties(const OpenedResource& resource);
bool dsWalkVmResourceProperties(const OpenedResource& resource, std::u16string_view property,
                                std::u16string_view wanted);

// Takes the machine's group offline, if it is the machine with this identifier, and destroys it when
// asked. rc::clusterMachineFound, or 0 when it was not found; rc::clusterNameUnreadable without a cluster;
// rc::clusterGroupMissing, rc::clusterMachineStays or rc::clusterMachineNotDeleted for the step that failed.
Rc OfflineAndDestroyClusterHyperVVM(const std::u16string& machine, std::u16string_view id, bool destroy);
DWORD DeleteClusterHyperVVM(const std::u16string& group);

struct ClusterMachine {
    std::u16string name, id;
    std::u16string storePath;           // where its configuration lies
    std::vector<std::u16string> files;  // it depends on the volumes of all of them
};
// Creates its group and resources and brings them online.
DWORD dsCreateClusterHyperVVM(const ClusterMachine& machine);

}  // namespace zar
