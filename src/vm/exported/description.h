// The description that goes with each backup of a machine in a folder: what the machine is, and how the files
// of its disks are made anew. Its lines are those of other machines' descriptors.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "vm/described/hyperv_api.h"
#include "vm/machine/settings/setting_data.h"

namespace zar {

struct DescribedDisk {
    std::uint32_t number = 0;  // "Hard Disk 1"
    CIM_StorageAllocationSettingData settings;
};

struct MachineDescription {
    std::string name, id, host;
    std::string configuration;  // its file, from the machine's folder on; empty when it had none
    bool isClustered = false;
    std::vector<std::string> hardware;  // the settings of its other devices, as texts
    std::vector<DescribedDisk> disks;
};

std::string descriptionText(const MachineDescription& machine);
// False for a text that lacks its end, or what makes a machine.
bool readDescription(std::string_view text, MachineDescription& machine);

// What the host says of the machine and its devices. A disk without a readable chain fails it.
Rc hypervGetOvfInfo(HyperVApi& host, const WMIVM& machine, MachineDescription& description);

}  // namespace zar
