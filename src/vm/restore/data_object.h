// An object at the server, and which of its bytes belong where on a disk.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

namespace zar {

struct vmDatExtent {
    std::uint64_t startSector = 0, numSectors = 0;
    std::uint64_t offsetInDatFile = 0;  // bytes
};

struct DataObject {
    std::uint64_t id = 0;
    std::array<std::uint32_t, 5> restoreOrder{};
    std::vector<vmDatExtent> extents;
};

}  // namespace zar
