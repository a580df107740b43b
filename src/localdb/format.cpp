/*
 * Computes a 64-bit check over any number of bytes, 32 at a time in four lanes that are folded
 * together at the end.
 */
#include "localdb/format.h"

namespace zar::dbformat {
namespace {

std::uint64_t load(const std::uint8_t* bytes) {
    std::uint64_t word;
    std::memcpy(&word, bytes, sizeof word);
    return word;
}

std::uint64_t mix(std::uint64_t value) {
    value *= 0xD6E8FEB86659FD93u;
    return value ^ (value >> 32);
}

}  // namespace

std::uint64_t check(std::uint64_t seed, ByteView bytes) {
    // Four lanes, as a multiplication takes longer than what feeds it.
    std::uint64_t lanes[4] = {seed ^ 0x9E3779B97F4A7C15u, seed + bytes.size(), ~seed, seed << 1 | 1};
    const std::uint8_t* at = bytes.data();
    std::size_t left = bytes.size();
    for (; left >= 32; at += 32, left -= 32)
        for (int i = 0; i < 4; ++i) lanes[i] = mix(lanes[i] ^ load(at + 8 * i));
    // This round runs even with nothing left. Of 70 bytes, two rounds take 64 and the last 6 are
    // filled up with zeros; the size in the second lane's start tells these from real zeros.
    std::uint8_t tail[32] = {};
    if (left > 0) std::memcpy(tail, at, left);
    for (int i = 0; i < 4; ++i) lanes[i] = mix(lanes[i] ^ load(tail + 8 * i));
    return mix(mix(lanes[0] + 3 * lanes[1]) ^ mix(5 * lanes[2] + lanes[3]));
}

}  // namespace zar::dbformat
