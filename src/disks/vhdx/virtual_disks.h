// What is known of a file that holds a whole disk, whatever its format, without reading the disk: VHDX, the
// older VHD, ISO images. And the chain of one that only keeps what differs from a parent.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "disks/vhdx/virtual_disk_details.h"

namespace zar {

// rc::readFailed when an item of metadata is unreadable; the rest is filled then.
Rc GetVirtualDiskDetails(std::u16string_view path, VirtualDiskDetails& details);

// The disk, its parent and so on to the disk that has none. Fails when a disk comes up
// twice or the chain has no end.
Rc fsGetVirtualDiskChain(std::u16string_view path, std::vector<VirtualDiskDetails>& chain);

}  // namespace zar
