// Numbers and dates as the records of plug-ins have them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

#include "base/text/ds_date.h"

namespace zar {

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
