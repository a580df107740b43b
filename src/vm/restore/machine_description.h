// A machine as its backup describes it, with the disks that the backup has. Those that were left out are
// named.
#pragma once

#include "vm/machine/device_options.h"
#include "vm/restore/backup_contents.h"

namespace zar {

Rc readDescription(vmAPISendData& api, const BackupContents& backup, visdkVmDeviceOptions& description);

}  // namespace zar
