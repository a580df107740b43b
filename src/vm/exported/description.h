// The description that goes with each backup of a machine in a folder: what the machine is, and how the files
// of its disks are made anew. Its lines are those of other machines' descriptors.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "vm/described/hyperv_api.h"
#include "vm/machine/settings/setting_data.h"
#include "vm/restore/backup_contents.h"

namespace zar {

struct DescribedDisk {
    std::uint32_t number = 0;  // "Hard Disk 1"
    CIM_StorageAllocationSettingData settings;
};

struct MachineDescription {
    std::string name, id, host;
    std::string instance;       // the identifier of its configuration at the last backup
    std::string folder;         // its own, as a Windows path; older backups don't tell
    std::string configuration;  // its file, from that folder on; empty when it had none
    bool isClustered = false;
    std::vector<std::string> hardware;  // the settings of its other devices, as texts
    std::vector<DescribedDisk> disks;
};

std::string descriptionText(const MachineDescription& machine);
// False for a text that lacks its end, or what makes a machine.
bool readDescription(std::string_view text, MachineDescription& machine);

// What the host says of the machine and its devices. A disk without a readable chain fails it.
Rc hypervGetOvfInfo(HyperVApi& host, const WMIVM& machine, MachineDescription& description);

// A file of a machine's configuration, as one backup of it has it byte for byte.
struct ConfigurationFile {
    std::u16string name;  // from the machine's folder on
    std::vector<std::uint8_t> bytes;
};

// What the backup tells of its machine: rc::backupIncomplete when it does not.
Rc readDescription(vmAPISendData& api, const BackupContents& backup, MachineDescription& machine);

// None for a machine that had none. rc::backupIncomplete when the server has lost it.
Rc readConfigurationFiles(vmAPISendData& api, const BackupContents& backup, const MachineDescription& machine,
                          std::vector<ConfigurationFile>& files);

// A machine that comes back under another name is another machine: it gets an identifier of its own, the same
// each time. What other hosts have written in forms of theirs keeps the old one within.
void becomeAnother(MachineDescription& machine, std::vector<ConfigurationFile>& files,
                   std::u16string_view name);

// Whether a backup can tell what the machine is: rc::backupIncomplete when it can't.
Rc checkConfiguration(vmAPISendData& api, const BackupContents& backup);

}  // namespace zar
