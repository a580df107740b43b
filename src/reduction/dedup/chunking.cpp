#include "reduction/dedup/chunking.h"

#include <algorithm>
#include <array>
#include <bit>

namespace zar {
namespace {

constexpr std::size_t windowSize = 64;
constexpr std::uint64_t multiplier = 0x100007;

constexpr std::uint64_t power(std::uint64_t base, unsigned exponent) {
    std::uint64_t result = 1;
    while (exponent-- > 0) result *= base;
    return result;
}

// What a byte still adds once the window has left it behind. Only low bits are looked at, so that
// all arithmetic may run over.
constexpr auto leaving = [] {
    std::array<std::uint64_t, 256> table{};
    for (std::size_t byte = 0; byte < table.size(); ++byte)
        table[byte] = byte * power(multiplier, windowSize);
    return table;
}();

}  // namespace

bool ChunkSizes::sound() const {
    constexpr std::uint32_t largest = 64 << 20;
    return minimum < maximum && maximum > windowSize && maximum <= largest && std::has_single_bit(mask + 1);
}

const ChunkSizes& ChunkTiers::of(std::uint64_t fileSize) const {
    return fileSize < tier2From ? tier1 : fileSize < tier3From ? tier2 : tier3;
}

std::uint64_t RabinFingerprint(ByteView window) {
    std::uint64_t print = 0;
    for (const std::uint8_t byte : window) print = print * multiplier + byte;
    return print;
}

std::size_t RabinLocateFP(ByteView data, const ChunkSizes& sizes) {
    // No chunk is shorter than its minimum, nor than the first whole window and one byte.
    const std::size_t first = std::max<std::size_t>(sizes.minimum + std::size_t{1}, windowSize);
    const std::size_t end = std::min<std::size_t>(data.size(), sizes.maximum);
    if (first < end) {
        const std::uint8_t* const bytes = data.data();
        std::uint64_t print = RabinFingerprint(data.subspan(first - windowSize, windowSize));
        std::size_t at = first;
        // Two bytes at a time: the second print needs not wait for the first one.
        const auto step = [&](std::size_t i) { return bytes[i] - leaving[bytes[i - windowSize]]; };
        for (; at + 1 < end; at += 2) {
            const std::uint64_t one = step(at), two = step(at + 1);
            const std::uint64_t next = print * multiplier + one;
            print = print * (multiplier * multiplier) + (one * multiplier + two);
            if ((next & sizes.mask) == 0) return at + 1;
            if ((print & sizes.mask) == 0) return at + 2;
        }
        if (at < end && ((print * multiplier + step(at)) & sizes.mask) == 0) return at + 1;
    }
    return data.size() >= sizes.maximum ? sizes.maximum : 0;
}

}  // namespace zar
