// After blocks of a disk were replaced under it, the system still knows its old partitions.
#pragma once

#include "base/rc.h"
#include "disks/disk_mapper.h"

namespace zar {

// Has the system read the partitions of those disks anew, as far as they are known by an MBR signature.
// rc::disksNotRescanned when that fails for one; the others are still done.
Rc RescanDisks(const dmDiskList& disks, bool clusterDisksOnly);

}  // namespace zar
