// The tables' numbers, which are read and written in place.
#pragma once

#include <cstdint>

namespace zar {

constexpr std::uint32_t littleEndian(const std::uint8_t* field) {
    return field[0] | std::uint32_t{field[1]} << 8 | std::uint32_t{field[2]} << 16 |
           std::uint32_t{field[3]} << 24;
}

constexpr void setLittleEndian(std::uint8_t* field, std::uint32_t value) {
    for (int i = 0; i < 4; ++i, value >>= 8) field[i] = static_cast<std::uint8_t>(value);
}

}  // namespace zar
