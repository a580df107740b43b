// Narrow text for functions that take bytes.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace zar {

inline std::span<const std::uint8_t> bytesOf(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

}  // namespace zar
