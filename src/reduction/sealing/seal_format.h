// The form in which data is enciphered: sealed. Who has it without the key can neither guess that in any
// useful time, nor change, shorten or exchange anything unnoticed.
//
//      0  0x80                                    14  salt of the key: 16
//      1  version: 6                              30  number of the object, random: 12
//      2  0                                       42  what it is called: 8
//      3  0x88: none of the older ciphers         50  its mark: 8
//      4  build and modification: 2 x 1           58  pieces
//      6  which key it is: 4
//     10  1: the number ends with the node, else 0
//     11  costs of the key: log2 of N, r, p
//
// A piece is up to 128 KB of the object: 4 bytes that tell its size and kind, its data in AES-256-GCM,
// packed where that makes it smaller, and 16 bytes that prove it. The key of an object is made of the typed
// one and of all that stands in front of the pieces. A piece's nonce is its number, and whether it is the
// last. In place of a hole its size is sealed: 8 bytes.
//
// Older programs take the node for a part of the number: they open the object, and don't ask whose it is.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "base/text/bytes.h"
#include "reduction/packing.h"

namespace zar {

// What it takes to make a key of a text, for us and for who guesses.
struct SealCosts {
    std::uint8_t logN = 15, blockSize = 8, lanes = 3;
    bool operator==(const SealCosts&) const = default;
};
inline constexpr SealCosts costsOfRandomText{1, 1, 1};  // which nobody guesses

struct SealSalt {
    SealCosts costs{};
    std::array<std::uint8_t, 16> salt{};
    bool operator==(const SealSalt&) const = default;
};

// What an object is known by beside its data: see sealed_names.h.
struct SealedNames {
    std::uint64_t name = 0, mark = 0;
    std::uint32_t node = 0;  // 0: any
};

struct SealHeader {
    static constexpr std::uint8_t version = 6, cipher = 0x88;
    static constexpr std::size_t size = 58;

    std::uint32_t keyCheck = 0;
    SealSalt salt{};
    std::array<std::uint8_t, 12> number{};
    SealedNames names{};

    void write(std::span<std::uint8_t, size> room) const;
    // Nothing for what is none, or asks for more than a key may cost.
    static std::optional<SealHeader> read(ByteView bytes);
};

struct PieceHead {
    static constexpr std::size_t size = 4, proofSize = 16;
    static constexpr std::uint32_t last = 1U << 31, packed = 1U << 30, hole = 1U << 29, sizeBits = hole - 1;
};

}  // namespace zar
