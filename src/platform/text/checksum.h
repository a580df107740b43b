// Numbers that tell texts apart: FNV-1a. They are stored, and no protection against anybody.
#pragma once

#include <cstdint>
#include <string_view>
#include <type_traits>

namespace zar {

template <class Char>
constexpr std::uint64_t checksumOf(std::basic_string_view<Char> text) {
    std::uint64_t sum = 0xCBF29CE484222325;
    for (const Char c : text) sum = (sum ^ static_cast<std::make_unsigned_t<Char>>(c)) * 0x100000001B3;
    return sum;
}

}  // namespace zar
