// Where a machine has its volumes, by the table that it mounts them with (/etc/fstab).
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "vm/mount/file_systems.h"

namespace zar {

struct MountableVolume {
    std::string name;       // of its file: "disk1p2", "vg-root"
    std::string partition;  // what PARTUUID= means, or the identifier of a volume of LVM
    FileSystemFacts facts;
    std::uint64_t start = 0;          // on its disk
    std::string partitionLabel = {};  // what PARTLABEL= means
};

struct GuestPlace {
    std::size_t volume = 0;
    std::string place;                     // "/home"
    std::string subvolume;                 // of btrfs; mostly empty
    std::string subvolumeId = {};          // the same by its number, where that stands there
    std::vector<std::size_t> others = {};  // volumes that the table may mean as well
    friend bool operator==(const GuestPlace&, const GuestPlace&) = default;
};

// Those above others first. Places are cleaned: none leads out of the guest's root.
std::vector<GuestPlace> readGuestPlaces(std::string_view fstab, std::span<const MountableVolume> volumes);

// A second volume of the same name, from a copy of its disks: "vg-root~2". No name of LVM has this sign.
inline constexpr char copyMark = '~';

}  // namespace zar
