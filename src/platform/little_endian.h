// Numbers with their low byte first, as Windows and most formats have them on disks.
#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <vector>

#include "platform/types.h"

namespace zar {

template <class Number = std::uint32_t>
constexpr Number littleEndian(const BYTE* field) {
    std::uint64_t value = 0;
    for (std::size_t i = sizeof(Number); i-- > 0;) value = value << 8 | field[i];
    return static_cast<Number>(value);
}

template <class Number = std::uint32_t>
constexpr void setLittleEndian(BYTE* field, std::type_identity_t<Number> value) {
    for (std::size_t i = 0; i < sizeof(Number); ++i)
        field[i] = static_cast<BYTE>(std::uint64_t{value} >> 8 * i);
}

inline void appendLittleEndian(std::vector<BYTE>& bytes, std::uint64_t value, std::size_t size) {
    for (std::size_t i = 0; i < size; ++i) bytes.push_back(static_cast<BYTE>(value >> 8 * i));
}

}  // namespace zar
