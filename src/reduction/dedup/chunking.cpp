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

std::uint64_t next(std::uint64_t print, const std::uint8_t* byte) {
    return print * multiplier + *byte - leaving[*(byte - windowSize)];
}

std::uint64_t printBefore(ByteView data, std::size_t at) {
    return RabinFingerprint(data.subspan(at - windowSize, windowSize));
}

// A print waits for the one before it. So four stretches of data are looked through side by side, and
// byte by byte only where a chunk ends in one of them: then this says false, and the print stays.
constexpr std::size_t lanes = 4, laneSize = 512;

bool passLanes(ByteView data, std::size_t at, std::uint64_t mask, std::uint64_t& print) {
    std::uint64_t a = print, b = printBefore(data, at + laneSize), c = printBefore(data, at + 2 * laneSize),
                  d = printBefore(data, at + 3 * laneSize);
    const std::uint8_t* byte = data.data() + at;
    for (const std::uint8_t* const end = byte + laneSize; byte < end; ++byte) {
        a = next(a, byte);
        b = next(b, byte + laneSize);
        c = next(c, byte + 2 * laneSize);
        d = next(d, byte + 3 * laneSize);
        if (((a & mask) == 0) | ((b & mask) == 0) | ((c & mask) == 0) | ((d & mask) == 0)) return false;
    }
    print = d;
    return true;
}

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
    // No chunk is shorter than its minimum, nor than the first whole window and one byte.
    std::size_t at = std::max<std::size_t>(sizes.minimum + std::size_t{1}, windowSize);
    const std::size_t end = std::min<std::size_t>(data.size(), sizes.maximum);
    if (at < end) {
        std::uint64_t print = printBefore(data, at);
        while (at + lanes * laneSize <= end && passLanes(data, at, sizes.mask, print)) at += lanes * laneSize;
        for (const std::uint8_t* byte = data.data() + at; at < end; ++at, ++byte)
            if (((print = next(print, byte)) & sizes.mask) == 0) return at + 1;
    }
    return data.size() >= sizes.maximum ? sizes.maximum : 0;
}

}  // namespace zar
