// The ciphers there are.
#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "reduction/cipher.h"
#include "reduction/codes.h"
#include "reduction/crypto_library.h"
#include "reduction/des.h"
#include "reduction/key_derivation.h"

namespace zar {
namespace {

// --- DES ---

// Stored data and passwords depend on these.
constexpr std::uint64_t streamStart = 0x7A61'7264'0001'86A3;
constexpr std::uint64_t bigEndianStreamStart = 0x7A61'7262'A386'0100;  // test flag DECRYPTBIGENDIAN
// The chain starts from this value both in cipherWhole and in deriveKey, so another value would
// change enciphered data and derived keys alike.
constexpr std::uint64_t wholeStart = 0x5C5C'5C5C'5C5C'5C5C;
constexpr std::array<std::uint8_t, 8> derivationKey = {0x36, 0x36, 0x36, 0x36, 0x36, 0x36, 0x36, 0x36};

// The first byte becomes the highest, and bytes beyond size count as zero: 01 02 03 with size 3
// gives 0x0102030000000000. A size above 8 still reads only 8 bytes.
std::uint64_t load(const std::uint8_t* bytes, std::size_t size = 8) {
    std::uint64_t block = 0;
    for (std::size_t i = 0; i < 8; ++i) block = block << 8 | (i < size ? bytes[i] : 0);
    return block;
}
void store(std::uint64_t block, std::uint8_t* bytes, std::size_t size = 8) {
    for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::uint8_t>(block >> (56 - 8 * i));
}

// The chain goes on from block to block; a part of a block ends it. Both areas may be the same.
void cipherBlocks(const DesKey& key, CipherMode mode, std::uint64_t& chain, ByteView in, std::uint8_t* out) {
    for (; in.size() >= 8; in = in.subspan(8), out += 8) {
        // The block is read before anything is stored, since the output may overwrite it;
        // decryption still needs it as the next chain value.
        const std::uint64_t block = load(in.data());
        if (mode == CipherMode::encrypt) {
            chain = key.encrypt(block ^ chain);
            store(chain, out);
        } else {
            store(key.decrypt(block) ^ chain, out);
            chain = block;
        }
    }
    // The rest is XORed with the enciphered chain value, and the same step undoes it, so the key
    // encrypts here in both modes. Of 13 bytes, 8 go through the loop and 5 meet the first 5 bytes
    // of that value. The chain is not moved on, so no more data may follow in it.
    if (!in.empty()) store(load(in.data(), in.size()) ^ key.encrypt(chain), out, in.size());
}

// DES-56: in CBC mode. A last part of a block is enciphered by the block before it, so that data keeps its
// length.
class DESCrypt final : public Crypto {
public:
    DESCrypt() : Crypto(cipher::des56, blockSize, Padding::no) {}

private:
    static constexpr std::size_t blockSize = 8;

    Rc cipherWhole(CipherMode mode, ByteView key, ByteView in, std::uint8_t* out,
                   std::size_t& written) override {
        std::uint64_t chain = wholeStart;
        cipherBlocks(DesKey(key.first<blockSize>()), mode, chain, in, out);
        written = in.size();
        return {};
    }

    // The last block of the text, filled up with zeros and enciphered under a fixed key.
    Rc deriveKey(ByteView text, std::span<std::uint8_t> key) override {
        const DesKey fixed(derivationKey);
        std::uint64_t chain = wholeStart;
        // Ten bytes of text make two rounds: bytes 0 to 7, then bytes 8 and 9 with six zeros
        // behind them. An empty text makes none and leaves the chain at its start value.
        for (; !text.empty(); text = text.subspan(std::min(text.size(), blockSize)))
            chain = fixed.encrypt(load(text.data(), text.size()) ^ chain);
        store(chain, key.data());
        return {};
    }

    Rc startStream(CipherMode mode, ByteView key) override {
        streamKey_.emplace(key.first<blockSize>());
        streamMode_ = mode;
        chain_ = mode == CipherMode::decrypt && testFlag(TEST_DECRYPTBIGENDIAN) ? bigEndianStreamStart
                                                                                : streamStart;
        heldSize_ = 0;
        return {};
    }

    // Gives out whole blocks and keeps the rest for the next call. With 3 bytes held, a piece of
    // 15 completes a block with 5, ciphers 8 more and holds 2, so written is 16: the output can be
    // longer than the piece. The caller passes written as 0, as it is counted up from there, and
    // calls startStream first.
    Rc cipherPiece(Piece piece, ByteView in, std::uint8_t* out, std::size_t& written) override {
        if (heldSize_ > 0) {
            const std::size_t size = std::min(blockSize - heldSize_, in.size());
            std::copy_n(in.begin(), size, held_.begin() + static_cast<std::ptrdiff_t>(heldSize_));
            heldSize_ += size;
            in = in.subspan(size);
            // Still too few bytes for a block: the piece is used up and waits in held_. Only the
            // last piece lets a part of a block through, because that ends the chain.
            if (heldSize_ < blockSize && piece == Piece::more) return {};
            cipherBlocks(*streamKey_, streamMode_, chain_, std::span(held_).first(heldSize_), out);
            written = heldSize_;
            heldSize_ = 0;
        }
        const std::size_t now = piece == Piece::last ? in.size() : in.size() - in.size() % blockSize;
        cipherBlocks(*streamKey_, streamMode_, chain_, in.first(now), out + written);
        written += now;
        heldSize_ = in.size() - now;
        std::copy(in.begin() + static_cast<std::ptrdiff_t>(now), in.end(), held_.begin());
        return {};
    }

    std::optional<DesKey> streamKey_;
    CipherMode streamMode_ = CipherMode::decrypt;
    std::uint64_t chain_ = 0;
    std::array<std::uint8_t, blockSize> held_;  // bytes that do not fill a block yet
    std::size_t heldSize_ = 0;
};

// --- AES ---

// Stored data depends on these.
constexpr std::array<std::uint8_t, 16> initialVector{};
constexpr std::uint8_t derivationKeyByte = 0x6B;
constexpr unsigned derivationRounds = 1000;

// Parts of 2^30 bytes leave room in an int for the block that an update may give out in addition.
// 2.5 GiB go in as 1, 1 and 0.5.
constexpr std::size_t mostAtOnce = std::size_t{1} << 30;  // the library counts in int

Rc failureOf(CipherMode mode) {
    return mode == CipherMode::encrypt ? rc::encryptFailed : rc::decryptFailed;
}

// One run of the cipher over data that may come in pieces.
class Run {
public:
    Rc start(std::uint8_t type, CipherMode mode, ByteView key) {
        // The context is made once and then kept: a later start only initialises it anew, with the
        // key and mode of that run.
        if (!context_) context_.reset(EVP_CIPHER_CTX_new());
        if (!context_) return rc::noMemory;
        mode_ = mode;
        const VCXlib& library = cryptoLibrary();
        if (library.cipherInit(context_.get(), library.cipher(type), key.data(), initialVector.data(),
                               mode == CipherMode::encrypt, nullptr) != 1)
            return mapOSSLError("EVP_CipherInit", failureOf(mode));
        return {};
    }

    Rc put(Piece piece, ByteView in, std::uint8_t* out, std::size_t& written) {
        const VCXlib& library = cryptoLibrary();
        written = 0;
        int size = 0;
        while (!in.empty()) {
            const ByteView part = in.first(std::min(in.size(), mostAtOnce));
            if (library.cipherUpdate(context_.get(), out + written, &size, part.data(),
                                     static_cast<int>(part.size())) != 1)
                return mapOSSLError("EVP_CipherUpdate", failureOf(mode_), CryptoMessage::no);
            written += static_cast<std::size_t>(size);
            in = in.subspan(part.size());
        }
        // Padding is added or taken off only at the end, so a run must close with Piece::last.
        // Enciphering 16 bytes gives 32 in all: out needs room for up to 16 bytes beyond the
        // input.
        if (piece == Piece::more) return {};
        if (library.cipherFinal(context_.get(), out + written, &size) != 1)
            return mapOSSLError("EVP_CipherFinal", failureOf(mode_), CryptoMessage::no);
        written += static_cast<std::size_t>(size);
        return {};
    }

private:
    struct Free {
        void operator()(EVP_CIPHER_CTX* context) const { EVP_CIPHER_CTX_free(context); }
    };
    std::unique_ptr<EVP_CIPHER_CTX, Free> context_;
    CipherMode mode_ = CipherMode::decrypt;
};

// AES-128 and AES-256: CBC mode with padding, by the cryptographic library.
class VCXCrypt final : public Crypto {
public:
    // The library has the cipher.
    explicit VCXCrypt(std::uint8_t type) : Crypto(type, blockSize, Padding::yes) {}

private:
    static constexpr std::size_t blockSize = 16;

    Rc cipherWhole(CipherMode mode, ByteView key, ByteView in, std::uint8_t* out,
                   std::size_t& written) override {
        const Rc rc = whole_.start(getEncrType(), mode, key);
        return rc.ok() ? whole_.put(Piece::last, in, out, written) : rc;
    }

    Rc deriveKey(ByteView text, std::span<std::uint8_t> key) override {
        if (getEncrType() == cipher::aes256)
            return utKeyDerivation(text, derivationRounds, std::span<std::uint8_t, 32>(key));

        // The last block of the text, enciphered under a fixed key.
        std::array<std::uint8_t, 16> fixed;
        fixed.fill(derivationKeyByte);
        // Padding adds 1 to 16 bytes: a text of 20 becomes 32, an empty one 16. So there is always
        // a last block to take the key from.
        std::vector<std::uint8_t> enciphered(text.size() + blockSize);
        std::size_t size = 0;
        const Rc rc = cipherWhole(CipherMode::encrypt, fixed, text, enciphered.data(), size);
        if (rc.ok())
            std::copy_n(enciphered.begin() + static_cast<std::ptrdiff_t>(size - key.size()), key.size(),
                        key.begin());
        // Done after a failure too. On success the end of this buffer is the key itself.
        wipe(enciphered.data(), enciphered.size());
        return rc;
    }

    Rc startStream(CipherMode mode, ByteView key) override { return stream_.start(getEncrType(), mode, key); }
    Rc cipherPiece(Piece piece, ByteView in, std::uint8_t* out, std::size_t& written) override {
        return stream_.put(piece, in, out, written);
    }

    // Two contexts, so that cipherWhole and deriveKey can run between the pieces of a stream
    // without disturbing it.
    Run whole_, stream_;
};

}  // namespace

std::unique_ptr<Crypto> new_Crypto(std::uint8_t type, Rc& rc) {
    rc = {};
    if (type == cipher::best) type = cryptoSupportedTypes() & cipher::aes256 ? cipher::aes256 : cipher::des56;
    // The bits are tried in a fixed order: DES, AES-128, AES-256. The first one that is set
    // decides: if the library lacks that cipher, the answer is cryptoMissing, and a later bit is
    // not tried.
    if (type & cipher::des56) return std::make_unique<DESCrypt>();
    for (const std::uint8_t aes : {cipher::aes128, cipher::aes256}) {
        if (!(type & aes)) continue;
        // With the test flag NOAES there is only DES.
        if (!testFlag(TEST_NOAES) && cryptoLibrary().cipher(aes)) return std::make_unique<VCXCrypt>(aes);
        ZAR_TRACE(TR_ENCRYPT, "new_Crypto(): no AES-%d", aes == cipher::aes256 ? 256 : 128);
        rc = rc::cryptoMissing;
        return nullptr;
    }
    ZAR_TRACE(TR_ENCRYPT, "new_Crypto(): invalid parameter: <%d>", type);
    rc = rc::invalidParameter;
    return nullptr;
}

}  // namespace zar
