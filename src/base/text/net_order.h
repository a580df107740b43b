// Wide text between this machine's byte order and the network's, as clients send it to
// each other: the bytes of every unit change places, in place, up to the first 0.
#pragma once

#include <span>

namespace zar {

inline void ucsSwapInPlace(std::span<char16_t> text) {
    for (char16_t& unit : text) {
        if (unit == 0) return;
        unit = static_cast<char16_t>(unit << 8 | unit >> 8);
    }
}
inline void ucsToNetOrder(std::span<char16_t> text) {
    ucsSwapInPlace(text);
}
inline void ucsFromNetOrder(std::span<char16_t> text) {
    ucsSwapInPlace(text);
}

}  // namespace zar
