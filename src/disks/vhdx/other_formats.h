// What the headers of disks in other formats tell, for virtual_disks.h: the older VHD, and ISO images.
#pragma once

#include <string>
#include <vector>

#include "base/text/bytes.h"
#include "disks/vhdx/placed_file.h"
#include "disks/vhdx/virtual_disk_details.h"

namespace zar {

// Where a disk says that its parent lies, the best guess first.
using ParentPaths = std::vector<std::u16string>;

// rc::ioFailure for a file of another format or a damaged one.
Rc readVhdHeader(const PlacedFile& file, VirtualDiskDetails& details, ParentPaths& parents);
Rc readIsoHeader(const PlacedFile& file, VirtualDiskDetails& details);

}  // namespace zar
