// What a disk is counted in. Blocks, megablocks and jobs are numbers of their own types, so that none is
// taken for another; DiskGeometry leads from sectors to each.
#pragma once

#include <compare>
#include <concepts>
#include <cstdint>

#include "vm/model/disk_reader.h"

namespace zar {

template <class Unit, std::unsigned_integral Number>
struct Count {
    Number value = 0;

    constexpr Count() = default;
    constexpr explicit Count(Number number) : value(number) {}

    friend constexpr auto operator<=>(Count, Count) = default;
    friend constexpr Count operator+(Count a, Count b) { return Count(a.value + b.value); }
    friend constexpr Count operator-(Count a, Count b) { return Count(a.value - b.value); }
    constexpr Count& operator+=(Count other) { return *this = *this + other; }
    constexpr Count& operator++() { return *this += Count(1); }
};

using Block = Count<struct BlockUnit, std::uint64_t>;
using Megablock = Count<struct MegablockUnit, std::uint32_t>;
using JobNumber = Count<struct JobUnit, std::uint32_t>;  // one disk in one backup; 0 is none

// How a disk is cut, the same for all jobs of a chain: blocks, of which each lies in one object, and
// megablocks, of which a job sends one object each.
struct DiskGeometry {
    std::uint32_t blockSize = 16384;
    std::uint32_t blocksPerMegablock = 8192;

    // Numbers from the server are used only when they are: a power of two from 1 KiB to 128 MiB, and 1 to
    // 2^20 blocks, together no more than an entry of a table can point into.
    constexpr bool usable() const {
        return blockSize >= 1024 && blockSize <= 128u << 20 && (blockSize & (blockSize - 1)) == 0 &&
               blocksPerMegablock >= 1 && blocksPerMegablock <= 1u << 20 &&
               sectorsPerMegablock() <= 1ull << 32;
    }

    constexpr std::uint64_t sectorsPerBlock() const { return blockSize / diskSectorSize; }
    constexpr std::uint64_t sectorsPerMegablock() const { return sectorsPerBlock() * blocksPerMegablock; }

    constexpr Block blockOf(std::uint64_t sector) const { return Block(sector / sectorsPerBlock()); }
    constexpr Megablock megablockOf(Block block) const {
        return Megablock(static_cast<std::uint32_t>(block.value / blocksPerMegablock));
    }
    constexpr Megablock megablockOf(std::uint64_t sector) const { return megablockOf(blockOf(sector)); }
    constexpr Block firstBlock(Megablock megablock) const {
        return Block(std::uint64_t{megablock.value} * blocksPerMegablock);
    }
    // The first sector of each.
    constexpr std::uint64_t startOf(Block block) const { return block.value * sectorsPerBlock(); }
    constexpr std::uint64_t startOf(Megablock megablock) const { return startOf(firstBlock(megablock)); }

    // In bytes: the last block of a disk ends where that ends.
    constexpr std::uint64_t lengthOf(Block block, std::uint64_t capacity) const {
        const std::uint64_t start = block.value * blockSize;
        return start >= capacity ? 0 : capacity - start < blockSize ? capacity - start : blockSize;
    }

    friend constexpr bool operator==(const DiskGeometry&, const DiskGeometry&) = default;
};

}  // namespace zar
