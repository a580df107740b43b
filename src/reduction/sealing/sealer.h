// Seals the data of an object in pieces, and opens them again. See seal_format.h.
//
//     rc = sealPiece(key, number, Piece::more, plain, sealed);      any thread, each piece by itself
//
//     Unsealer unsealer;
//     unsealer.begin(key);
//     rc = unsealer.put(bytes, output);                             as they arrive, in pieces of any size
//     rc = unsealer.finish();
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "reduction/cipher.h"
#include "reduction/sealing/sealing_key.h"

namespace zar {

// At most packedBlock bytes, and what they become is added.
Rc sealPiece(const SealedKey& key, std::uint64_t number, Piece piece, ByteView plain,
             std::vector<std::uint8_t>& sealed);
// The same without packing it: among pieces of one size each can be found.
Rc sealUnpacked(const SealedKey& key, std::uint64_t number, Piece piece, ByteView plain,
                std::vector<std::uint8_t>& sealed);
// A piece that stands for so many zeros.
Rc sealHole(const SealedKey& key, std::uint64_t number, Piece piece, std::uint64_t zeros,
            std::vector<std::uint8_t>& sealed);

class Unsealer {
public:
    using Output = std::function<Rc(ByteView)>;

    Unsealer() = default;
    ~Unsealer() { wipe(key_.data(), key_.size()); }
    Unsealer(const Unsealer&) = delete;
    Unsealer& operator=(const Unsealer&) = delete;

    // `first`: the piece that comes next.
    void begin(const SealedKey& key, std::uint64_t first = 0);
    // Nothing comes out that is not proven. rc::sealBroken for what was changed, and what the output answers.
    Rc put(ByteView bytes, const Output& output);
    // rc::sealBroken when the end is missing.
    Rc finish() const;

private:
    Rc open(ByteView piece, const Output& output);

    SealedKey key_{};
    std::uint64_t number_ = 0;
    bool ended_ = false;
    std::vector<std::uint8_t> held_;  // of a piece that is not whole yet
    std::vector<std::uint8_t> plain_, expanded_;
};

}  // namespace zar
