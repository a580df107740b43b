/*
 * Enciphers and deciphers with AES through the function table of cryptoLibrary(). Both whole
 * buffers and streams go through a Run: start() sets type, direction and key, then put() feeds the
 * bytes and, on the last piece, finishes the padding. Whole buffers use whole_ and streams use
 * stream_, so a buffer can be handled, or a key derived, while a stream is half done.
 */
#include "reduction/aes_cipher.h"

#include <algorithm>
#include <array>
#include <vector>

#include "base/codes.h"
#include "reduction/codes.h"
#include "reduction/crypto_library.h"
#include "reduction/key_derivation.h"

namespace zar {
namespace {

// Stored data depends on these.
constexpr std::array<std::uint8_t, 16> initialVector{};
constexpr std::uint8_t derivationKeyByte = 0x6B;
constexpr unsigned derivationRounds = 1000;

// A part of 2^30 bytes plus a held-back block still fits a 32-bit int, whose largest value is 2^31
// - 1.
constexpr std::size_t mostAtOnce = std::size_t{1} << 30;  // the library counts in int

Rc failureOf(CipherMode mode) {
    return mode == CipherMode::encrypt ? rc::encryptFailed : rc::decryptFailed;
}

}  // namespace

void VCXCrypt::FreeContext::operator()(evp_cipher_ctx_st* context) const {
    EVP_CIPHER_CTX_free(context);
}

Rc VCXCrypt::Run::start(std::uint8_t type, CipherMode newMode, ByteView key) {
    // The context is made on first use and kept, so later runs only set it up anew.
    if (!context) context.reset(EVP_CIPHER_CTX_new());
    if (!context) return rc::noMemory;
    mode = newMode;
    const VCXlib& library = cryptoLibrary();
    if (library.cipherInit(context.get(), library.cipher(type), key.data(), initialVector.data(),
                           mode == CipherMode::encrypt, nullptr) != 1)
        return mapOSSLError("EVP_CipherInit", failureOf(mode));
    return {};
}

Rc VCXCrypt::Run::put(Piece piece, ByteView in, std::uint8_t* out, std::size_t& written) {
    const VCXlib& library = cryptoLibrary();
    written = 0;
    int size = 0;
    while (!in.empty()) {
        const ByteView part = in.first(std::min(in.size(), mostAtOnce));
        if (library.cipherUpdate(context.get(), out + written, &size, part.data(),
                                 static_cast<int>(part.size())) != 1)
            return mapOSSLError("EVP_CipherUpdate", failureOf(mode), CryptoMessage::no);
        written += static_cast<std::size_t>(size);
        in = in.subspan(part.size());
    }
    // Without the final call the bytes short of a block stay in the context for the next piece.
    if (piece == Piece::more) return {};
    if (library.cipherFinal(context.get(), out + written, &size) != 1)
        return mapOSSLError("EVP_CipherFinal", failureOf(mode), CryptoMessage::no);
    written += static_cast<std::size_t>(size);
    return {};
}

Rc VCXCrypt::cipherWhole(CipherMode mode, ByteView key, ByteView in, std::uint8_t* out,
                         std::size_t& written) {
    if (const Rc rc = whole_.start(getEncrType(), mode, key); rc.failed()) return rc;
    return whole_.put(Piece::last, in, out, written);
}

Rc VCXCrypt::deriveKey(ByteView text, std::span<std::uint8_t> key) {
    if (getEncrType() == cipher::aes256)
        return utKeyDerivation(text, derivationRounds, std::span<std::uint8_t, 32>(key));

    // The last block of the text, enciphered under a fixed key.
    std::array<std::uint8_t, 16> fixed;
    fixed.fill(derivationKeyByte);
    // Padding adds at most one block, so this always has room.
    std::vector<std::uint8_t> enciphered(text.size() + blockSize);
    std::size_t size = 0;
    const Rc rc = cipherWhole(CipherMode::encrypt, fixed, text, enciphered.data(), size);
    // In CBC the last block depends on all the text before it. A text of 20 bytes gives size 32,
    // and bytes 16 to 31 become the 16-byte key.
    if (rc.ok())
        std::copy_n(enciphered.begin() + static_cast<std::ptrdiff_t>(size - key.size()), key.size(),
                    key.begin());
    wipe(enciphered.data(), enciphered.size());
    return rc;
}

Rc VCXCrypt::startStream(CipherMode mode, ByteView key) {
    return stream_.start(getEncrType(), mode, key);
}

Rc VCXCrypt::cipherPiece(Piece piece, ByteView in, std::uint8_t* out, std::size_t& written) {
    return stream_.put(piece, in, out, written);
}

}  // namespace zar
