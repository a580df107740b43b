// A disk that can be read, and a volume on such disks.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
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

struct DiskVolume {
    std::string name;       // a file name: "disk1p2", "disk1", "vg-root"
    std::string partition;  // its identifier: what PARTUUID= means
    std::vector<VolumePart> parts;
    bool isDynamic = false;  // a part of what Windows has put together from several disks

    std::uint64_t size() const {
        std::uint64_t sum = 0;
        for (const VolumePart& part : parts) sum += part.size;
        return sum;
    }
};

}  // namespace zar
