/*
 * Computes three CRC-32 forms over byte spans, eight bytes a step, from tables that are built at
 * compile time. On x86-64 two of them have a faster path, chosen at run time by what the processor
 * supports. Long input of the form with the highest bit first is folded to 16 bytes by carry-less
 * multiplication, and the tables finish those and the tail. The Castagnoli form runs the
 * processor's CRC instruction over three parts at once and then joins the results. All paths of
 * one form must agree bit for bit, because a CRC begun by one may be continued by another.
 */
#include "base/crc32.h"

#include <array>
#include <cstring>

#ifdef __x86_64__
#include <immintrin.h>
#endif

namespace zar {
namespace {

constexpr std::uint32_t polynomial = 0x04C11DB7;

// Row n holds what a byte adds to the CRC with n more bytes behind it, so that
// eight bytes take one step.
using Tables = std::array<std::array<std::uint32_t, 256>, 8>;

// The first function puts the byte at the end of the register where bits leave: the top for the
// forward form, the bottom for a reflected one. The second parameter's partner, shiftByte, pushes
// eight bits out.
constexpr Tables makeTables(std::uint32_t (*shiftByte)(std::uint32_t),
                            std::uint32_t (*first)(std::uint32_t)) {
    Tables tables{};
    for (std::uint32_t byte = 0; byte < 256; ++byte) {
        std::uint32_t crc = first(byte);
        // The value carries over from row to row, so row n is row n-1 pushed on by one more zero
        // byte. The rows must be filled in rising order.
        for (auto& row : tables) row[byte] = crc = shiftByte(crc);
    }
    return tables;
}

constexpr Tables forwardTables = makeTables(
    [](std::uint32_t crc) {
        // Byte 1 starts as 0x01000000. Seven shifts bring its bit to the top, and the eighth drops
        // it and leaves 0x04C11DB7, the entry that the assertion below expects.
        for (int bit = 0; bit < 8; ++bit) crc = crc << 1 ^ (crc >> 31 ? polynomial : 0);
        return crc;
    },
    [](std::uint32_t byte) { return byte << 24; });

template <std::uint32_t polynomial>
constexpr Tables reflectedBy = makeTables(
    [](std::uint32_t crc) {
        for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? polynomial : 0);
        return crc;
    },
    [](std::uint32_t byte) { return byte; });
constexpr const Tables& reflectedTables = reflectedBy<0xEDB88320>;
constexpr const Tables& castagnoliTables = reflectedBy<0x82F63B78>;

static_assert(forwardTables[0][1] == 0x04C11DB7 && reflectedTables[0][1] == 0x77073096 &&
              castagnoliTables[0][1] == 0xF26B8303);

std::uint32_t forwardCrc(ByteView bytes, std::uint32_t crc) {
    const Tables& table = forwardTables;
    // The 32 bits of the CRC overlap only the first four bytes; the other four are looked up as
    // they are. Byte 0 has seven bytes behind it and so takes row 7, byte 7 takes row 0.
    for (; bytes.size() >= 8; bytes = bytes.subspan(8))
        crc = table[7][crc >> 24 ^ bytes[0]] ^ table[6][(crc >> 16 & 0xFF) ^ bytes[1]] ^
              table[5][(crc >> 8 & 0xFF) ^ bytes[2]] ^ table[4][(crc & 0xFF) ^ bytes[3]] ^
              table[3][bytes[4]] ^ table[2][bytes[5]] ^ table[1][bytes[6]] ^ table[0][bytes[7]];
    for (const std::uint8_t byte : bytes) crc = table[0][crc >> 24 ^ byte] ^ crc << 8;
    return crc;
}

std::uint32_t reflectedCrc(const Tables& table, ByteView bytes, std::uint32_t crc) {
    // The mirror image of the forward step: here the lowest byte of the CRC meets the first byte
    // of data.
    for (; bytes.size() >= 8; bytes = bytes.subspan(8))
        crc = table[7][(crc & 0xFF) ^ bytes[0]] ^ table[6][(crc >> 8 & 0xFF) ^ bytes[1]] ^
              table[5][(crc >> 16 & 0xFF) ^ bytes[2]] ^ table[4][crc >> 24 ^ bytes[3]] ^ table[3][bytes[4]] ^
              table[2][bytes[5]] ^ table[1][bytes[6]] ^ table[0][bytes[7]];
    for (const std::uint8_t byte : bytes) crc = table[0][(crc ^ byte) & 0xFF] ^ crc >> 8;
    return crc;
}

#ifdef __x86_64__
// A step of the processor takes three cycles, but it can begin one in each: three
// parts that lie behind each other are worked on side by side.
constexpr std::size_t partSize = 1024;

// What the bytes of a CRC become with a part of zeros behind them.
constexpr auto behindPart = [] {
    // Each entry is what a register with a single bit set becomes after 1024 zero bytes. A CRC is
    // linear under XOR, so the result for any register is the XOR of the entries of its set bits.
    std::array<std::uint32_t, 32> bits{};
    for (std::size_t bit = 0; bit < bits.size(); ++bit) {
        std::uint32_t crc = 1u << bit;
        for (std::size_t i = 0; i < partSize; ++i) crc = castagnoliTables[0][crc & 0xFF] ^ crc >> 8;
        bits[bit] = crc;
    }
    // Combines the 32 entries by bytes of the register, so that four lookups replace 1024 steps.
    std::array<std::array<std::uint32_t, 256>, 4> table{};
    for (std::size_t row = 0; row < 4; ++row)
        for (std::size_t byte = 0; byte < 256; ++byte)
            for (std::size_t bit = 0; bit < 8; ++bit)
                if (byte >> bit & 1) table[row][byte] ^= bits[8 * row + bit];
    return table;
}();

// The upper 32 bits of the argument must be zero, since the last index is not masked. The CRC
// instruction leaves them so.
std::uint64_t movedOn(std::uint64_t crc) {
    return behindPart[0][crc & 0xFF] ^ behindPart[1][crc >> 8 & 0xFF] ^ behindPart[2][crc >> 16 & 0xFF] ^
           behindPart[3][crc >> 24];
}

// Copies because the data may lie at any address. The first byte becomes the lowest, the order in
// which the CRC instruction takes them.
std::uint64_t wordAt(const std::uint8_t* bytes) {
    std::uint64_t word;
    std::memcpy(&word, bytes, sizeof word);
    return word;
}

__attribute__((target("sse4.2"))) std::uint32_t processorCrc(ByteView bytes, std::uint32_t crc) {
    std::uint64_t wide = crc;
    // The second and third parts start from 0, and linearity lets them be joined later: the CRC so
    // far is moved over one part of zeros and XORed with the next result, twice. Of 10,000 bytes,
    // three rounds take 9216, and the 784 left are 98 single words.
    for (; bytes.size() >= 3 * partSize; bytes = bytes.subspan(3 * partSize)) {
        std::uint64_t second = 0, third = 0;
        for (const std::uint8_t *at = bytes.data(), *end = at + partSize; at != end; at += 8) {
            wide = __builtin_ia32_crc32di(wide, wordAt(at));
            second = __builtin_ia32_crc32di(second, wordAt(at + partSize));
            third = __builtin_ia32_crc32di(third, wordAt(at + 2 * partSize));
        }
        wide = movedOn(movedOn(wide) ^ second) ^ third;
    }
    for (; bytes.size() >= 8; bytes = bytes.subspan(8))
        wide = __builtin_ia32_crc32di(wide, wordAt(bytes.data()));
    crc = static_cast<std::uint32_t>(wide);
    for (const std::uint8_t byte : bytes) crc = __builtin_ia32_crc32qi(crc, byte);
    return crc;
}

// For the other polynomial the processor has no step of its own, but it multiplies: what stands so many
// bits ahead is worth that power of x, and is added to the bytes that stand there.
using Block = __m128i;  // 16 bytes, the first one highest

// The remainder of x to this power after division by the polynomial. For 32, the bit leaves the
// top at the last shift, which gives 0x04C11DB7.
constexpr long long powerOfX(int exponent) {
    std::uint32_t value = 1;
    for (; exponent > 0; --exponent) value = value << 1 ^ (value >> 31 ? polynomial : 0);
    return value;
}

__attribute__((target("pclmul,ssse3"))) inline Block turned(Block block) {
    return _mm_shuffle_epi8(block, _mm_setr_epi8(15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0));
}
__attribute__((target("pclmul,ssse3"))) inline Block blockAt(const std::uint8_t* bytes) {
    return turned(_mm_loadu_si128(reinterpret_cast<const Block*>(bytes)));
}
template <int bits>
__attribute__((target("pclmul,ssse3"))) inline Block movedTo(Block block, Block there) {
    // The upper half of a block stands 64 bits further ahead than the lower one, so it needs the
    // higher power. Selector 0x11 multiplies the two upper halves, 0x00 the two lower ones. Each
    // product stays below 128 bits, so nothing is lost.
    constexpr long long high = powerOfX(bits + 64), low = powerOfX(bits);  // also where nothing is optimised
    const Block powers = _mm_set_epi64x(high, low);
    return _mm_xor_si128(there, _mm_xor_si128(_mm_clmulepi64_si128(block, powers, 0x11),
                                              _mm_clmulepi64_si128(block, powers, 0x00)));
}

// Leaves 16 bytes in place of all that it took, which have the same CRC with nothing before them.
__attribute__((target("pclmul,ssse3"))) std::array<std::uint8_t, 16> folded(ByteView& bytes,
                                                                            std::uint32_t crc) {
    // The first four blocks are loaded without a check: the caller must bring at least 64 bytes.
    constexpr std::size_t together = 4 * sizeof(Block);
    const std::uint8_t* at = bytes.data();
    // The CRC so far goes into the first four bytes, which stand highest after the turn. It is
    // thereby used up, and whoever continues from the result starts with 0.
    Block a = _mm_xor_si128(blockAt(at), _mm_set_epi32(static_cast<int>(crc), 0, 0, 0));
    Block b = blockAt(at + 16), c = blockAt(at + 32), d = blockAt(at + 48);
    // Each of the four blocks moves ahead 64 bytes, that is 512 bits, onto its successor. Up to 63
    // bytes stay in the caller's span.
    for (bytes = bytes.subspan(together); bytes.size() >= together; bytes = bytes.subspan(together)) {
        at = bytes.data();
        a = movedTo<512>(a, blockAt(at));
        b = movedTo<512>(b, blockAt(at + 16));
        c = movedTo<512>(c, blockAt(at + 32));
        d = movedTo<512>(d, blockAt(at + 48));
    }
    std::array<std::uint8_t, sizeof(Block)> rest;
    // Joins the four neighbours 16 bytes at a time and turns the result back into memory order, so
    // that it can be read as ordinary data.
    _mm_storeu_si128(reinterpret_cast<Block*>(rest.data()),
                     turned(movedTo<128>(movedTo<128>(movedTo<128>(a, b), c), d)));
    return rest;
}
#endif

}  // namespace

std::uint32_t utCrc32Update(ByteView bytes, std::uint32_t crc) {
#ifdef __x86_64__
    constexpr std::size_t worthIt = 256;
    static const bool multiplies = __builtin_cpu_supports("pclmul") && __builtin_cpu_supports("ssse3");
    if (multiplies && bytes.size() >= worthIt) {
        const auto before = folded(bytes, crc);
        // Of 400 bytes, folding takes 384; their 16 substitutes go through the tables here, from
        // 0, and the last 16 bytes follow below.
        crc = forwardCrc(before, 0);
    }
#endif
    return forwardCrc(bytes, crc);
}

std::uint32_t clmCalcCRC32(ByteView bytes, std::uint32_t crc) {
    return reflectedCrc(reflectedTables, bytes, crc);
}

std::uint32_t crc32c(ByteView bytes, std::uint32_t crc) {
#ifdef __x86_64__
    // The instruction must not run where it is missing, so the processor is asked first, once per
    // process.
    static const bool byProcessor = __builtin_cpu_supports("sse4.2");
    if (byProcessor) return processorCrc(bytes, crc);
#endif
    return reflectedCrc(castagnoliTables, bytes, crc);
}

}  // namespace zar
