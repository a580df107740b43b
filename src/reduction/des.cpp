/*
 * Encrypts and decrypts single 64-bit blocks with DES. The constructor turns the eight key bytes
 * into sixteen round keys, laid out so that a round can apply them to four S-boxes at a time. Both
 * directions go through run(), which differs only in the order of the round keys. The S-box tables
 * are merged with the permutation behind them at compile time, and the permutations at the start
 * and end of a block are done by exchanging groups of bits.
 */
#include "reduction/des.h"

#include <bit>
#include <utility>

#include "base/secret.h"

namespace zar {
namespace {

// clang-format off
constexpr std::uint8_t substitution[8][64] = {
    {14, 4, 13, 1, 2, 15, 11, 8, 3, 10, 6, 12, 5, 9, 0, 7,   0, 15, 7, 4, 14, 2, 13, 1, 10, 6, 12, 11, 9, 5, 3, 8,
     4, 1, 14, 8, 13, 6, 2, 11, 15, 12, 9, 7, 3, 10, 5, 0,   15, 12, 8, 2, 4, 9, 1, 7, 5, 11, 3, 14, 10, 0, 6, 13},
    {15, 1, 8, 14, 6, 11, 3, 4, 9, 7, 2, 13, 12, 0, 5, 10,   3, 13, 4, 7, 15, 2, 8, 14, 12, 0, 1, 10, 6, 9, 11, 5,
     0, 14, 7, 11, 10, 4, 13, 1, 5, 8, 12, 6, 9, 3, 2, 15,   13, 8, 10, 1, 3, 15, 4, 2, 11, 6, 7, 12, 0, 5, 14, 9},
    {10, 0, 9, 14, 6, 3, 15, 5, 1, 13, 12, 7, 11, 4, 2, 8,   13, 7, 0, 9, 3, 4, 6, 10, 2, 8, 5, 14, 12, 11, 15, 1,
     13, 6, 4, 9, 8, 15, 3, 0, 11, 1, 2, 12, 5, 10, 14, 7,   1, 10, 13, 0, 6, 9, 8, 7, 4, 15, 14, 3, 11, 5, 2, 12},
    {7, 13, 14, 3, 0, 6, 9, 10, 1, 2, 8, 5, 11, 12, 4, 15,   13, 8, 11, 5, 6, 15, 0, 3, 4, 7, 2, 12, 1, 10, 14, 9,
     10, 6, 9, 0, 12, 11, 7, 13, 15, 1, 3, 14, 5, 2, 8, 4,   3, 15, 0, 6, 10, 1, 13, 8, 9, 4, 5, 11, 12, 7, 2, 14},
    {2, 12, 4, 1, 7, 10, 11, 6, 8, 5, 3, 15, 13, 0, 14, 9,   14, 11, 2, 12, 4, 7, 13, 1, 5, 0, 15, 10, 3, 9, 8, 6,
     4, 2, 1, 11, 10, 13, 7, 8, 15, 9, 12, 5, 6, 3, 0, 14,   11, 8, 12, 7, 1, 14, 2, 13, 6, 15, 0, 9, 10, 4, 5, 3},
    {12, 1, 10, 15, 9, 2, 6, 8, 0, 13, 3, 4, 14, 7, 5, 11,   10, 15, 4, 2, 7, 12, 9, 5, 6, 1, 13, 14, 0, 11, 3, 8,
     9, 14, 15, 5, 2, 8, 12, 3, 7, 0, 4, 10, 1, 13, 11, 6,   4, 3, 2, 12, 9, 5, 15, 10, 11, 14, 1, 7, 6, 0, 8, 13},
    {4, 11, 2, 14, 15, 0, 8, 13, 3, 12, 9, 7, 5, 10, 6, 1,   13, 0, 11, 7, 4, 9, 1, 10, 14, 3, 5, 12, 2, 15, 8, 6,
     1, 4, 11, 13, 12, 3, 7, 14, 10, 15, 6, 8, 0, 5, 9, 2,   6, 11, 13, 8, 1, 4, 10, 7, 9, 5, 0, 15, 14, 2, 3, 12},
    {13, 2, 8, 4, 6, 15, 11, 1, 10, 9, 3, 14, 5, 0, 12, 7,   1, 15, 13, 8, 10, 3, 7, 4, 12, 5, 6, 11, 0, 14, 9, 2,
     7, 11, 4, 1, 9, 12, 14, 2, 0, 6, 10, 13, 15, 3, 5, 8,   2, 1, 14, 7, 4, 10, 8, 13, 15, 12, 9, 0, 3, 5, 6, 11}};

constexpr std::uint8_t permutation[32] = {
    16, 7, 20, 21, 29, 12, 28, 17, 1, 15, 23, 26, 5, 18, 31, 10,
    2, 8, 24, 14, 32, 27, 3, 9, 19, 13, 30, 6, 22, 11, 4, 25};

// The first 28 entries form the left half, the others the right. Multiples of 8 are missing: the
// lowest bit of each key byte has no influence.
constexpr std::uint8_t keyHalves[56] = {
    57, 49, 41, 33, 25, 17, 9, 1, 58, 50, 42, 34, 26, 18, 10, 2, 59, 51, 43, 35, 27, 19, 11, 3, 60, 52, 44, 36,
    63, 55, 47, 39, 31, 23, 15, 7, 62, 54, 46, 38, 30, 22, 14, 6, 61, 53, 45, 37, 29, 21, 13, 5, 28, 20, 12, 4};

constexpr std::uint8_t roundKeyBits[48] = {
    14, 17, 11, 24, 1, 5, 3, 28, 15, 6, 21, 10, 23, 19, 12, 4, 26, 8, 16, 7, 27, 20, 13, 2,
    41, 52, 31, 37, 47, 55, 30, 40, 51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32};

// They add up to 28, a full turn, so the halves end where they began.
constexpr std::uint8_t rotations[16] = {1, 1, 2, 2, 2, 2, 2, 2, 1, 2, 2, 2, 2, 2, 2, 1};
// clang-format on

// The standard counts bits from 1 at the highest one.
template <std::size_t count>
constexpr std::uint64_t select(std::uint64_t bits, unsigned width, const std::uint8_t (&from)[count]) {
    std::uint64_t result = 0;
    // The first entry of the table supplies the highest bit of the result. With a width of 64,
    // entry 57 means a shift by 7, the top bit of the last byte.
    for (const std::uint8_t bit : from) result = result << 1 | (bits >> (width - bit) & 1);
    return result;
}

// An S-box and the permutation behind it in one look-up.
constexpr auto boxes = [] {
    std::array<std::array<std::uint32_t, 64>, 8> result{};
    for (unsigned box = 0; box < 8; ++box)
        for (unsigned bits = 0; bits < 64; ++bits) {
            // The outer two of the six bits choose the row, the inner four the column. 39 is
            // 100111 in binary: row 3, column 3, where the first box holds 2.
            const unsigned row = (bits >> 4 & 2) | (bits & 1), column = bits >> 1 & 15;
            // The first box fills the highest four bits and the eighth the lowest, as the
            // permutation expects them.
            const std::uint64_t out = std::uint64_t{substitution[box][16 * row + column]} << (28 - 4 * box);
            result[box][bits] = static_cast<std::uint32_t>(select(out, 32, permutation));
        }
    return result;
}();

// Exchanges the masked bits of b with those of a that stand `shift` higher.
void exchange(std::uint32_t& a, std::uint32_t& b, unsigned shift, std::uint32_t mask) {
    const std::uint32_t difference = (a >> shift ^ b) & mask;
    b ^= difference;
    a ^= difference << shift;
}

}  // namespace

DesKey::DesKey(std::span<const std::uint8_t, 8> key) {
    std::uint64_t bits = 0;
    // The first byte ends up highest, which is where the tables count from.
    for (const std::uint8_t byte : key) bits = bits << 8 | byte;
    std::uint64_t halves = select(bits, 64, keyHalves);
    constexpr std::uint64_t half = (1u << 28) - 1;
    for (std::size_t round = 0; round < rounds_.size(); ++round) {
        const unsigned by = rotations[round];
        const std::uint64_t left = halves >> 28, right = halves & half;
        // The halves rotate separately within 28 bits; the mask cuts off what a shift pushes
        // beyond them. The rotation adds up from round to round, so the rounds can't be computed
        // out of order.
        halves =
            ((left << by | left >> (28 - by)) & half) << 28 | ((right << by | right >> (28 - by)) & half);
        const std::uint64_t chosen = select(halves, 56, roundKeyBits);
        RoundKey& target = rounds_[round] = {0, 0};
        // The 48 bits are eight groups of six. Boxes 0, 2, 4 and 6 go to `odd`, the others to
        // `even`, each group in the low bits of its own byte, where run() looks for it.
        for (unsigned box = 0; box < 8; box += 2) {
            target.odd = target.odd << 8 | (chosen >> (42 - 6 * box) & 63);
            target.even = target.even << 8 | (chosen >> (36 - 6 * box) & 63);
        }
    }
    wipe(&bits, sizeof bits);
    wipe(&halves, sizeof halves);
}

DesKey::~DesKey() {
    // Round keys are mere selections of key bits, so they tell as much as the key itself.
    wipe(rounds_.data(), sizeof rounds_);
}

template <bool backwards>
std::uint64_t DesKey::run(std::uint64_t block) const {
    auto left = static_cast<std::uint32_t>(block >> 32), right = static_cast<std::uint32_t>(block);
    // These five exchanges are the initial permutation of the standard, without a table. Their
    // order matters.
    exchange(left, right, 4, 0x0F0F0F0F);
    exchange(left, right, 16, 0x0000FFFF);
    exchange(right, left, 2, 0x33333333);
    exchange(right, left, 8, 0x00FF00FF);
    exchange(left, right, 1, 0x55555555);
    for (std::size_t round = 0; round < rounds_.size(); ++round) {
        // Decryption is the same sequence with the round keys from last to first: round 0 takes
        // number 15.
        const RoundKey& key = rounds_[backwards ? rounds_.size() - 1 - round : round];
        // The standard widens the half to 48 bits by letting neighbouring groups of six share two
        // bits. Rotated right by 3, the top byte ends with bits 32, 1, 2, 3, 4, 5 for the first
        // box; rotated left by 1, with bits 4 to 9 for the second. The two upper bits of each byte
        // are masked away.
        const std::uint32_t odd = std::rotr(right, 3) ^ key.odd, even = std::rotl(right, 1) ^ key.even;
        left ^= boxes[0][odd >> 24 & 63] ^ boxes[2][odd >> 16 & 63] ^ boxes[4][odd >> 8 & 63] ^
                boxes[6][odd & 63] ^ boxes[1][even >> 24 & 63] ^ boxes[3][even >> 16 & 63] ^
                boxes[5][even >> 8 & 63] ^ boxes[7][even & 63];
        std::swap(left, right);
    }
    // The last round has no exchange of halves, so the one from the loop is taken back. Decryption
    // would not fit otherwise.
    std::swap(left, right);
    // The exchanges from above in reverse order: each undoes itself, so together they invert the
    // initial permutation.
    exchange(left, right, 1, 0x55555555);
    exchange(right, left, 8, 0x00FF00FF);
    exchange(right, left, 2, 0x33333333);
    exchange(left, right, 16, 0x0000FFFF);
    exchange(left, right, 4, 0x0F0F0F0F);
    return std::uint64_t{left} << 32 | right;
}

std::uint64_t DesKey::encrypt(std::uint64_t block) const {
    return run<false>(block);
}
std::uint64_t DesKey::decrypt(std::uint64_t block) const {
    return run<true>(block);
}

}  // namespace zar
