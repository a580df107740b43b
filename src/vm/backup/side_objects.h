// What a machine's backup holds besides the data of its disks.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "vm/backup/disk_sending.h"
#include "vm/mover/backup_context.h"

namespace zar {

// "20261224183000": now, or the time of a snapshot, seconds since 1970.
std::u16string VmFormatTimeStamp(std::int64_t seconds = 0);

// A disk that stays out is known by name: a backup that takes it in again sends all of it.
Rc VmSendExcludedDiskInfo(vmBackupData_t& backup, const DiskToSend& disk, std::uint8_t status);

// The variables of the firmware, without which many systems don't boot. `size` 0: the machine has none.
Rc VmSendNvram(vmBackupData_t& backup, std::string_view configurationFile, std::u16string_view folder,
               std::uint64_t& size);

// What applications in the guest have written down: the files of a folder, as a group that goes with the
// backup, which stands already.
Rc vmBackupAcmObjects(vmBackupData_t& backup, std::u16string_view folder,
                      const std::vector<std::string>& files);

}  // namespace zar
