// Which parts of a disk a backup reads: what has changed, cut at the limits of megablocks and widened to
// whole blocks, and all that is in use of the megablocks that are refreshed.
#pragma once

#include <vector>

#include "vm/tables/disk_units.h"
#include "vm/tables/triggers.h"

namespace zar {

// In sectors, as all numbers here.
std::uint64_t lengthOf(const Areas& extents);

// What a host answers, in order and within the disk.
Areas withinDisk(Areas extents, std::uint64_t capacity);

// Of a backup that refreshes nothing. No extent of the result reaches over a megablock, and none shares a
// block with another.
Areas splitAlongMblks(const Areas& changed, const DiskGeometry& geometry, std::uint64_t capacity);

// With the triggered megablocks, of which all that is in use is read, and one block at least. Elsewhere what
// is in use no longer is read, too: it became zeros.
Areas VmCreateFinalExtentVector(const Areas& changed, const Areas& inUse,
                                const std::vector<MblkTrigger>& triggers, const DiskGeometry& geometry,
                                std::uint64_t capacity);

}  // namespace zar
