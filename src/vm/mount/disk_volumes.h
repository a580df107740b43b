// The volumes on the disks of a machine: partitions, disks without any, and linear volumes of LVM, whose text
// is read here. So a machine's disks can be looked into without the kernel taking them for its own.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace zar {

struct ReadableDisk {
    std::uint32_t number = 0;  // "Hard Disk 1"
    std::uint64_t size = 0;
    // All of the room, or false.
    std::function<bool(std::uint64_t at, std::span<std::uint8_t> room)> read;
};

struct VolumePart {
    std::size_t disk = 0;  // in the list of disks
    std::uint64_t at = 0, size = 0;
    friend bool operator==(const VolumePart&, const VolumePart&) = default;
};

// What is known of a volume from outside. Those of LVM that can't be read have no parts.
namespace volumeKind {
inline constexpr std::string_view boot = "boot",  // holds programs that start the machine, and no files
    dynamic = "dynamic",  // belongs to what Windows has put together from several disks
    logical = "lvm";      // more than a row of areas, or one of its disks is missing
}  // namespace volumeKind

struct DiskVolume {
    std::string name;       // a file name: "disk1p2", "disk1", "vg-root"
    std::string partition;  // its identifier: what PARTUUID= means, or what the device mapper knows it by
    std::vector<VolumePart> parts;
    std::string_view kind = {};       // what it is for, where that is no file system: see volumeKind
    std::string partitionLabel = {};  // what PARTLABEL= means; one line

    std::uint64_t size() const {
        std::uint64_t sum = 0;
        for (const VolumePart& part : parts) sum += part.size;
        return sum;
    }
};

// Partitions by number, then logical volumes. What lies outside its disk is left out, and so is what can't be
// read: a damaged table hides no other disk.
std::vector<DiskVolume> findVolumes(std::span<const ReadableDisk> disks);

}  // namespace zar
