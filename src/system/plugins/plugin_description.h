// How a plug-in describes itself, in its entry point "piQueryApp", and the numbers and dates in its records.
// The layouts are those of separately built libraries.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <utility>

#include "base/text/ds_date.h"

namespace zar {

// Of a snapshot provider; plug-ins hand it out in this form.
struct PiSnapProviderInfo {
    std::uint32_t stVersion = 1;
    std::uint32_t stackPos = 0;      // 1 file system, 2 volume manager, 3 hardware
    std::uint32_t snapProvider = 0;  // see piSnapProviderName
    std::uint32_t funcMap = 0;       // what it can do; 0x2000: sets of volumes
    std::uint32_t fsMap = 0;         // file systems
};
static_assert(sizeof(PiSnapProviderInfo) == 20);

struct PiQueryAppIn {
    std::uint16_t version = 1;
    const void* services = nullptr;
};
struct PiQueryAppOut {
    std::uint16_t reserved;
    char16_t name[17];
    char16_t libraryName[256];
    char16_t description[1025];
    std::uint16_t version, release, level;
    std::uint32_t functionMap;
    std::uint8_t type;
    PiSnapProviderInfo* provider;
    std::uint16_t subLevel;
    char16_t versionSuffix[19];
};
static_assert(offsetof(PiQueryAppOut, description) == 548 && offsetof(PiQueryAppOut, version) == 2598 &&
              offsetof(PiQueryAppOut, functionMap) == 2604 && offsetof(PiQueryAppOut, provider) == 2616 &&
              offsetof(PiQueryAppOut, versionSuffix) == 2626 && sizeof(PiQueryAppOut) == 2664);

// A number in two halves.
struct WordPair {
    std::uint32_t high, low;

    std::uint64_t value() const { return std::uint64_t{high} << 32 | low; }
    void set(std::uint64_t number) {
        high = static_cast<std::uint32_t>(number >> 32);
        low = static_cast<std::uint32_t>(number);
    }
};
// One in the machine's order, at a place that is not aligned for it.
struct UnalignedNumber {
    std::uint32_t low, high;

    void set(std::uint64_t number) {
        high = static_cast<std::uint32_t>(number >> 32);
        low = static_cast<std::uint32_t>(number);
    }
};

// A dsDate with its year in the machine's order.
using HostDate = std::uint8_t[7];

inline void putDate(HostDate& field, const dsDate& date) {
    std::ranges::copy(date.bytes(), field);
    std::swap(field[0], field[1]);
}
inline dsDate dateIn(const HostDate& field) {
    dsDate::Bytes bytes;
    std::copy(std::begin(field), std::end(field), bytes.begin());
    std::swap(bytes[0], bytes[1]);
    return dsDate::fromBytes(bytes);
}

}  // namespace zar
