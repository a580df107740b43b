// The files of a machine's configuration, as one backup of it has them byte for byte.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/rc.h"
#include "vm/exported/description.h"
#include "vm/restore/backup_contents.h"

namespace zar {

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
