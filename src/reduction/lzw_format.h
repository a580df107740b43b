// What the compressor and the expander must agree on. lzw.h describes the stream.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstring>

#include "reduction/lzw.h"

namespace zar {

inline constexpr std::uint32_t clearCode = 256;
inline constexpr std::uint32_t firstString = 257;
inline constexpr std::uint32_t codeLimit = 1u << largestCodeWidth;

inline constexpr std::uint8_t headerStart[] = {0xF1, 0xD9};
inline constexpr std::uint8_t widthBits = 0x1F;
inline constexpr std::uint8_t filledGroups = 0x40;

inline std::array<std::uint8_t, 3> streamHeader(unsigned maxBits) {
    return {headerStart[0], headerStart[1], static_cast<std::uint8_t>(0x80 | filledGroups | maxBits)};
}

// The width of the next code. It grows when the table has more strings than it can name.
// With a limit of 9 bits the clear code still has 10: readers count on it.
class CodeWidth {
public:
    explicit CodeWidth(unsigned limitBits = largestCodeWidth)
        : limitBits_(std::clamp(limitBits, smallestCodeWidth, largestCodeWidth)) {}

    unsigned bits() const { return bits_; }
    unsigned limitBits() const { return limitBits_; }
    std::uint32_t codeLimit() const { return 1u << limitBits_; }

    std::uint32_t largest() const { return largest_; }
    void grow() {
        ++bits_;
        largest_ = bits_ >= limitBits_ ? codeLimit() : (1u << bits_) - 1;
    }
    void reset() {
        bits_ = smallestCodeWidth;
        largest_ = (1u << smallestCodeWidth) - 1;
    }

private:
    unsigned bits_ = smallestCodeWidth;
    unsigned limitBits_;
    std::uint32_t largest_ = (1u << smallestCodeWidth) - 1;
};

inline void storeLittle(std::uint8_t* place, std::uint64_t value) {
    if constexpr (std::endian::native == std::endian::big) value = __builtin_bswap64(value);
    std::memcpy(place, &value, sizeof value);
}
inline std::uint64_t loadLittle(const std::uint8_t* place) {
    std::uint64_t value;
    std::memcpy(&value, place, sizeof value);
    if constexpr (std::endian::native == std::endian::big) value = __builtin_bswap64(value);
    return value;
}

}  // namespace zar
