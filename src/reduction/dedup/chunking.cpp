#include "reduction/dedup/chunking.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "base/trace/trace.h"

namespace zar {
namespace {

constexpr std::size_t windowSize = 64;
constexpr std::uint64_t multiplier = 0x100007;

constexpr std::uint64_t power(std::uint64_t base, unsigned exponent) {
    std::uint64_t result = 1;
    while (exponent-- > 0) result *= base;
    return result;
}

// The low bits of the prints of many windows, each of which begins a byte behind the other. They are made by
// doubling: of single bytes, then of two, four, and so on. No print waits for the one before it, so the
// compiler makes many of them at once.
using LowBits = std::uint16_t;
constexpr std::size_t windows = 1024, bytesOfWindows = windows + windowSize;
using Prints = std::array<LowBits, bytesOfWindows + windowSize / 2>;

template <std::size_t width>
[[gnu::always_inline]] inline void join(Prints& prints) {
    constexpr auto factor = static_cast<LowBits>(power(multiplier, width));
    for (std::size_t i = 0; i < bytesOfWindows; ++i)
        prints[i] = static_cast<LowBits>(std::uint32_t{prints[i]} * factor + prints[i + width]);
}

// Whether a chunk may end with one of them.
[[gnu::always_inline]] inline bool print(ByteView data, LowBits mask, Prints& prints) {
    std::array<std::uint8_t, bytesOfWindows> bytes{};
    std::memcpy(bytes.data(), data.data(), std::min(data.size(), bytes.size()));
    for (std::size_t i = 0; i < bytesOfWindows; ++i) prints[i] = bytes[i];
    join<1>(prints);
    join<2>(prints);
    join<4>(prints);
    join<8>(prints);
    join<16>(prints);
    join<32>(prints);
    LowBits found = 0;
    for (std::size_t i = 0; i < windows; ++i) found |= LowBits{(prints[i] & mask) == 0};
    return found != 0;
}
bool printAnywhere(ByteView data, LowBits mask, Prints& prints) {
    return print(data, mask, prints);
}
#ifdef __x86_64__
__attribute__((target("avx2"))) bool printWide(ByteView data, LowBits mask, Prints& prints) {
    return print(data, mask, prints);
}
const auto printWindows = __builtin_cpu_supports("avx2") ? printWide : printAnywhere;
#else
constexpr auto printWindows = printAnywhere;
#endif

}  // namespace

Rc ChunkHash::begin(DigestType type) {
    if (type != type_) hash_ = Digest(type_ = type);
    return hash_.DigestInit();
}

Rc ChunkHash::end(ChunkDigest& digest) {
    Sha256Value whole;
    const Rc rc = hash_.DigestFinal(whole);
    if (rc.ok()) std::copy_n(whole.begin(), digest.size(), digest.begin());
    return rc;
}

bool ChunkSizes::sound() const {
    constexpr std::uint32_t largest = 64 << 20;
    return minimum < maximum && maximum > windowSize && maximum <= largest && std::has_single_bit(mask + 1);
}

const ChunkSizes& ChunkTiers::of(std::uint64_t fileSize) const {
    // The server's chunks leave a text of some pages whole, and most of it stays as it is when it is edited.
    static constexpr ChunkSizes ofSmallFile{4095, 6144, 64 << 10};
    if (fileSize >= 2 * ofSmallFile.minimum && fileSize <= tier1.minimum) return ofSmallFile;
    return fileSize < tier2From ? tier1 : fileSize < tier3From ? tier2 : tier3;
}

std::uint64_t RabinFingerprint(ByteView window) {
    std::uint64_t print = 0;
    for (const std::uint8_t byte : window) print = print * multiplier + byte;
    return print;
}

std::size_t RabinLocateFP(ByteView data, const ChunkSizes& sizes) {
    const auto mask = static_cast<LowBits>(sizes.mask);
    const std::size_t end = std::min<std::size_t>(data.size(), sizes.maximum);
    Prints prints{};
    // No chunk is shorter than its minimum, nor than the first whole window and one byte.
    for (std::size_t at = std::max<std::size_t>(sizes.minimum + std::size_t{1}, windowSize); at < end;
         at += windows) {
        const ByteView bytes = data.subspan(at + 1 - windowSize);
        if (!printWindows(bytes, mask, prints)) continue;
        for (std::size_t i = 0; i < std::min(windows, end - at); ++i)
            if ((prints[i] & mask) == 0 &&
                (RabinFingerprint(bytes.subspan(i, windowSize)) & sizes.mask) == 0) {
                ZAR_TRACE(TR_FPDETAIL1, "RabinLocateFP(): a chunk of %u bytes\n", at + i + 1);
                return at + i + 1;
            }
    }
    return data.size() >= sizes.maximum ? sizes.maximum : 0;
}

}  // namespace zar
