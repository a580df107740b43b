// A virtual disk as it was at one moment: what is sent of it knows no host.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/rc.h"

namespace zar {

inline constexpr std::uint64_t diskSectorSize = 512;

// Sectors that follow each other.
struct vmExtent {
    std::uint64_t start = 0, count = 0;

    std::uint64_t end() const { return start + count; }
    friend bool operator==(const vmExtent&, const vmExtent&) = default;
};
// In ascending order; none touches the next.
using Areas = std::vector<vmExtent>;
// Both, in any order.
Areas joined(Areas areas, const Areas& others = {});
Areas without(const Areas& areas, const Areas& others);  // what of the first the second has not got

class DiskReader {
public:
    virtual ~DiskReader() = default;

    virtual std::uint64_t size() const = 0;  // in bytes
    // All of it or a failure. Several threads may read at once.
    virtual Rc read(std::uint64_t at, std::span<std::byte> bytes) = 0;
    // What has changed since the moment that the id stands for; "*": all that is in use. Nothing when that
    // can't be told: then the whole disk counts.
    virtual std::optional<Areas> areas(const std::string& changeId) = 0;
};

}  // namespace zar
