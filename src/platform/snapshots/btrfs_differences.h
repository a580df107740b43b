// What changed in a btrfs subvolume, without a walk through it: the file system notes in each object in
// which transaction it was last written.
#pragma once

#include <string>
#include <vector>

#include "platform/files/descriptor.h"
#include "platform/snapshots/snapshot_maker.h"

namespace zar {

// Between two read-only snapshots, in a folder of them ("" for all, without symbolic links). `ofTop`:
// both are of what lies at the top of the file system, where our own snapshots lie, too; these are left
// out. ERROR_NOT_SUPPORTED when they are not snapshots of one subvolume. Only root may ask.
DWORD subvolumeDifferences(const Descriptor& before, const Descriptor& after, const std::string& folder,
                           bool ofTop, std::vector<Difference>& found);

}  // namespace zar
