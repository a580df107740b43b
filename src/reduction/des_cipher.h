// The cipher DES-56: DES in CBC mode. A last part of a block is enciphered by the block before
// it, so that data keeps its length.
#pragma once

#include <optional>

#include "reduction/cipher.h"
#include "reduction/des.h"

namespace zar {

class DESCrypt final : public Crypto {
public:
    DESCrypt() : Crypto(cipher::des56, blockSize, Padding::no) {}

private:
    static constexpr std::size_t blockSize = 8;

    Rc cipherWhole(CipherMode mode, ByteView key, ByteView in, std::uint8_t* out,
                   std::size_t& written) override;
    Rc deriveKey(ByteView text, std::span<std::uint8_t> key) override;
    Rc startStream(CipherMode mode, ByteView key) override;
    Rc cipherPiece(Piece piece, ByteView in, std::uint8_t* out, std::size_t& written) override;

    std::optional<DesKey> streamKey_;
    CipherMode streamMode_ = CipherMode::decrypt;
    std::uint64_t chain_ = 0;
    std::array<std::uint8_t, blockSize> held_;  // bytes that do not fill a block yet
    std::size_t heldSize_ = 0;
};

}  // namespace zar
