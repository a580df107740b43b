// A machine as its backup describes it, with the disks that the backup has. Those that were left out are
// named.
#pragma once

#include <string>
#include <string_view>

#include "vm/machine/device_options.h"
#include "vm/restore/backup_contents.h"

namespace zar {

// What the request for a machine's restore says of its disks, in words like ":-vmdk=Hard Disk 2".
struct WantedDisks {
    std::u16string words;  // empty: all of them
};

// rc::vmDiskNotFound when the machine has no disk that `wanted` names.
Rc readDescription(vmAPISendData& api, const BackupContents& backup, visdkVmDeviceOptions& description,
                   std::u16string_view wanted = {});

}  // namespace zar
