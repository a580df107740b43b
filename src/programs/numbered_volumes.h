// Volumes that none of a machine's tables names have their UUID in the backups of its files, "Volume-5b0c…".
// They were called by their order before: "Volume1".
#pragma once

#include <string>
#include <vector>

#include "programs/client.h"
#include "vm/backup/offload_mount.h"
#include "vm/mount/mount_records.h"

namespace zar {

// What backups have under such numbers goes on under the names of now. While a disk is away nobody can tell
// which is whose: they stay, and those that are folders of the root are in `left`, "/Volume1".
Rc renameNumberedVolumes(Client& client, const MountedVolumes& volumes, const vmFileLevelRestoreDataSet& seen,
                         std::vector<std::string>& left);

}  // namespace zar
