/*
 * Turns the header of a sealed object into its 58 bytes and back. write() and read() must go
 * through the fields in the same order, since nothing but the position tells them apart. read()
 * goes through all of them first and judges at the end, so a header is given out whole or not at
 * all.
 */
#include "reduction/sealing/seal_format.h"

#include <algorithm>

namespace zar {
namespace {

constexpr std::uint8_t magic = 0x80, build = 44;
constexpr std::size_t nodeSize = 4;

// A prepared header makes nobody wait or run out of memory.
bool isAffordable(const SealCosts& costs) {
    // The default costs need 128 * 8 << 15, or 32 MB, and 96 MB for three lanes. logN is checked
    // before it is used as a shift.
    constexpr std::uint64_t mostMemory = 64 << 20, mostInAll = 128 << 20;
    if (costs.logN < 1 || costs.logN > 20 || costs.blockSize == 0 || costs.lanes == 0) return false;
    const std::uint64_t memory = std::uint64_t{128} * costs.blockSize << costs.logN;
    return memory <= mostMemory && memory * costs.lanes <= mostInAll;
}

}  // namespace

void SealHeader::write(std::span<std::uint8_t, size> room) const {
    ByteWriter header(room);
    for (const std::uint8_t byte : {magic, version, std::uint8_t{0}, cipher, build, std::uint8_t{0}})
        header.u8(byte);
    header.u32(keyCheck);
    header.u8(names.node != 0);
    header.u8(salt.costs.logN);
    header.u8(salt.costs.blockSize);
    header.u8(salt.costs.lanes);
    header.put(salt.salt);
    if (names.node != 0) {
        // The node takes the place of the last 4 of the 12 random bytes, so the size stays the
        // same.
        header.put(ByteView(number).first(number.size() - nodeSize));
        header.u32(names.node);
    } else {
        header.put(number);
    }
    header.u64(names.name);
    header.u64(names.mark);
}

std::optional<SealHeader> SealHeader::read(ByteView bytes) {
    ByteReader reader(bytes);
    SealHeader header;
    const bool isOne =
        reader.u8() == magic && reader.u8() == version && reader.u8() == 0 && reader.u8() == cipher;
    // Build and modification are not compared.
    reader.skip(2);
    header.keyCheck = reader.u32();
    const bool hasNode = reader.u8() != 0;
    header.salt.costs = {reader.u8(), reader.u8(), reader.u8()};
    std::ranges::copy(reader.take(header.salt.salt.size()), header.salt.salt.begin());
    std::ranges::copy(reader.take(header.number.size()), header.number.begin());
    header.names = {reader.u64(), reader.u64()};
    // number keeps the node's bytes as well.
    if (hasNode) header.names.node = ByteReader(ByteView(header.number).last(nodeSize)).u32();
    if (!reader.ok() || !isOne || !isAffordable(header.salt.costs)) return std::nullopt;
    return header;
}

}  // namespace zar
