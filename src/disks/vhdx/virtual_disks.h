// What is known of a file that holds a whole disk, whatever its format, without reading the disk: VHDX, the
// older VHD, ISO images. And the chain of one that only keeps what differs from a parent.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"

namespace zar {

enum class VirtualDiskFormat : std::uint32_t { unknown = 0, iso = 1, vhd = 2, vhdx = 3 };
enum class VirtualDiskKind : std::uint32_t { unknown = 0, fixed = 2, dynamic = 3, differencing = 4 };

struct VirtualDiskMetadata {
    std::u16string guid;  // "{...}"
    std::vector<std::uint8_t> data;
};

struct VirtualDiskDetails {
    std::u16string path;
    VirtualDiskFormat format = VirtualDiskFormat::unknown;
    VirtualDiskKind kind = VirtualDiskKind::unknown;
    std::uint64_t virtualSize = 0;   // bytes of the disk
    std::uint64_t physicalSize = 0;  // bytes of the file
    std::uint32_t blockSize = 0;
    std::uint32_t logicalSectorSize = 0;
    std::uint32_t physicalSectorSize = 0;

    bool isDifferencing = false;
    bool parentFound = false;  // with the data that it had then, as far as the format tells
    std::u16string parent;     // path of the parent that was found
    bool isRemote = false;     // another computer has the file of a VHD or VHDX
    bool isOnClusterVolume = false;

    std::vector<VirtualDiskMetadata> metadata;  // items of the disk's user, VHDX only
};

// rc::readFailed when an item of metadata is unreadable; the rest is filled then.
Rc GetVirtualDiskDetails(std::u16string_view path, VirtualDiskDetails& details);

// The disk, its parent and so on to the disk that has none. Fails when a disk comes up
// twice or the chain has no end.
Rc fsGetVirtualDiskChain(std::u16string_view path, std::vector<VirtualDiskDetails>& chain);

}  // namespace zar
