// Volumes of LVM, out of the text that it keeps on each of its disks.
#pragma once

#include <span>
#include <vector>

#include "vm/mount/disk_volume.h"

namespace zar {

// `places`: where disks of LVM may lie. Those that are, are noted in `isMember`, which gets as many entries.
std::vector<DiskVolume> findLogicalVolumes(std::span<const ReadableDisk> disks,
                                           std::span<const DiskVolume> places, std::vector<bool>& isMember);

}  // namespace zar
