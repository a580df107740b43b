// Local versions whose copies lie on disks of a storage system. It copies them back by itself: through its
// maker's provider, or through a plug-in where that provider can't yet. Else the files are copied.
//
//     VolumeRevert revert(set, storageRevertOf(version));
#pragma once

#include <memory>

#include "snapshot/volume_revert.h"
#include "versions/data_container.h"

namespace zar {

// Null for a version that this machine keeps by its own means.
std::unique_ptr<StorageRevert> storageRevertOf(const CDataContainer& version);

}  // namespace zar
