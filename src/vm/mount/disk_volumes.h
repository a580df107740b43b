// The volumes on the disks of a machine: partitions, disks without any, and linear volumes of LVM, whose text
// is read here. So a machine's disks can be looked into without the kernel taking them for its own.
#pragma once

#include <span>
#include <vector>

#include "vm/mount/disk_volume.h"

namespace zar {

// Partitions by number, then logical volumes. What lies outside its disk is left out, and so is what can't be
// read: a damaged table hides no other disk.
std::vector<DiskVolume> findVolumes(std::span<const ReadableDisk> disks);

}  // namespace zar
