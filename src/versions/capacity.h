// How much data the versions of this machine protect, told by what their volumes held.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "versions/data_container.h"

namespace zar {

struct SourceVolume {
    std::u16string mountPoint;             // "C:\srv", "C:" for the drive's own
    std::uint64_t capacity = 0, used = 0;  // bytes
};
// That holds a folder now.
Rc sourceVolumeOf(std::u16string_view folder, SourceVolume& volume);

// Of each volume the largest amount that was protected, and the number of its versions.
struct capInfoEntry {
    std::u16string fsName;
    std::uint64_t frontEndSize = 0;  // MiB
    std::uint64_t backupCount = 0;
};
void addToCapacityInfoList(std::u16string_view fsName, std::uint64_t frontEndSize, std::uint64_t backupCount,
                           std::vector<capInfoEntry>& list);

struct LocalCapacity {
    std::uint64_t volumes = 0, frontEnd = 0, versions = 0;  // MiB
    std::uint64_t stored = 0;                               // MiB, if each version were a copy

    LocalCapacity& operator+=(const LocalCapacity& other) {
        volumes += other.volumes;
        frontEnd += other.frontEnd;
        versions += other.versions;
        stored += other.stored;
        return *this;
    }
    friend bool operator==(const LocalCapacity&, const LocalCapacity&) = default;
};
// The active version of each folder speaks for all of them. One without figures, as older programs
// have left them, is passed over.
LocalCapacity capacityOf(const std::vector<CDataContainer>& containers);

}  // namespace zar
