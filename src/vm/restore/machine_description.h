// A machine as its backup describes it, with the disks that the backup has.
#pragma once

#include "vm/machine/device_options.h"
#include "vm/restore/backup_contents.h"

namespace zar {

Rc readDescription(vmAPISendData& api, const BackupContents& backup, visdkVmDeviceOptions& description);

}  // namespace zar
