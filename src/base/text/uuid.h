// Time-based (version 1) UUIDs as RFC 4122 defines them.
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <string>

namespace zar {

struct Uuid {
    std::uint32_t timeLow = 0;
    std::uint16_t timeMid = 0;
    std::uint16_t timeHighAndVersion = 0;
    std::uint8_t clockSequenceHigh = 0;  // with the variant bits
    std::uint8_t clockSequenceLow = 0;
    std::array<std::uint8_t, 6> node{};

    friend auto operator<=>(const Uuid&, const Uuid&) = default;
    std::string text() const;  // 8-4-4-4-12 digits in lower case
};

// Different from every other one, whatever thread asks and wherever the clock is set to.
Uuid uuidCreate();

}  // namespace zar
