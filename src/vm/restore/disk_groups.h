// Where the objects of a disk are. A backup's own group has all that the disk needs. Periodic incremental
// backups that were made elsewhere have only what changed: the rest is in the backups before them, back to
// the full one.
#pragma once

#include <cstdint>
#include <vector>

#include "base/rc.h"
#include "vm/restore/backup_contents.h"

namespace zar {

// The data format of the oldest ones, see extent_lists.h.
inline constexpr std::uint8_t extentLists = 0;

// The leaders of those groups. A failed question is a failure: without one of them the disk would be another.
Rc vmFindDiskGroups(vmAPISendData& api, const BackupContents& backup, const DiskRestoreData& disk,
                    std::vector<std::uint64_t>& leaders);

}  // namespace zar
