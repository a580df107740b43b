// The ciphers AES-128 and AES-256: CBC mode with padding, by the cryptographic library.
#pragma once

#include "reduction/cipher.h"

struct evp_cipher_ctx_st;

namespace zar {

class VCXCrypt final : public Crypto {
public:
    // The library has the cipher.
    explicit VCXCrypt(std::uint8_t type) : Crypto(type, blockSize, Padding::yes) {}

private:
    static constexpr std::size_t blockSize = 16;

    struct FreeContext {
        void operator()(evp_cipher_ctx_st* context) const;
    };
    // One run of the cipher over data that may come in pieces.
    struct Run {
        std::unique_ptr<evp_cipher_ctx_st, FreeContext> context;
        CipherMode mode = CipherMode::decrypt;

        Rc start(std::uint8_t type, CipherMode newMode, ByteView key);
        Rc put(Piece piece, ByteView in, std::uint8_t* out, std::size_t& written);
    };

    Rc cipherWhole(CipherMode mode, ByteView key, ByteView in, std::uint8_t* out,
                   std::size_t& written) override;
    Rc deriveKey(ByteView text, std::span<std::uint8_t> key) override;
    Rc startStream(CipherMode mode, ByteView key) override;
    Rc cipherPiece(Piece piece, ByteView in, std::uint8_t* out, std::size_t& written) override;

    Run whole_, stream_;
};

}  // namespace zar
