// Ciphers. An object enciphers or deciphers whole buffers under keys that the
// caller holds, and one stream at a time under a key text:
//
//     Rc rc;
//     std::unique_ptr<Crypto> crypto = new_Crypto(cipher::best, rc);
//     if (!crypto) return rc;
//     if (rc = crypto->encDataInit(CipherMode::encrypt, keyText); rc.failed()) return rc;
//     while (...) rc = crypto->encData(Piece::more, in, out, written);
//     rc = crypto->encData(Piece::last, in, out, written);
//     rc = crypto->encDataTerm();
//
// A key text always gives the same key, and its check value (getVerifyLen) tells a
// reader whether it holds the right one. One thread at a time uses an object.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "base/rc.h"
#include "base/secret.h"
#include "base/text/bytes.h"

namespace zar {

// One bit for each cipher. Data headers carry 0x80 plus the bit.
namespace cipher {
inline constexpr std::uint8_t best = 0;  // the strongest that there is
inline constexpr std::uint8_t des56 = 1;
inline constexpr std::uint8_t aes128 = 2;
inline constexpr std::uint8_t aes256 = 4;
}  // namespace cipher

inline constexpr std::size_t largestCipherKey = 32;
inline constexpr std::size_t largestCipherBlock = 16;

enum class CipherMode : std::uint8_t { decrypt = 0, encrypt = 1 };
enum class Piece : bool { more, last };

enum class EncState : char {
    encStateNew = 0,  // no key yet
    encReady = 'd',
    encActive = 'e',
    encDone = 'f',        // the last piece went through
    encTerminated = 'g',  // closed in order
    encFailed = 'h',      // closed too early
};

class Crypto {
public:
    virtual ~Crypto();
    Crypto(const Crypto&) = delete;
    Crypto& operator=(const Crypto&) = delete;

    std::uint8_t getEncrType() const { return type_; }
    std::uint8_t getAlgorithm() const { return static_cast<std::uint8_t>(0x80 | type_); }
    std::size_t getKeyLength() const;
    std::size_t getBlockSize() const { return blockSize_; }
    EncState getEncState() const { return state_; }

    // --- Whole buffers. A stream goes on undisturbed. ---

    // The first getKeyLength() bytes of the key count; a shorter key gives rc::invalidParameter, and so does
    // an output without room for the result: input + getBlockSize() always do. The areas may be the same one.
    // AES pads: 1 to 16 bytes more come out, and a wrong key mostly gives rc::decryptFailed. DES-56 keeps the
    // length.
    Rc cipherData(CipherMode mode, ByteView key, ByteView in, std::span<std::uint8_t> out,
                  std::size_t& written);
    // The same into memory that wipes itself.
    Rc cipherData(CipherMode mode, ByteView key, ByteView in, Secret& out);

    // The key of getKeyLength() bytes that belongs to a password; rc::invalidParameter for an empty one.
    Rc utEncKey(const Secret& text, Secret& key);
    Rc utRandKey(Secret& key);

    // --- A stream ---

    // Starts a stream in any state. An empty key text gives rc::invalidParameter. An object that is used
    // again for the next stream saves the time to derive the key, which is long for AES-256.
    Rc encDataInit(CipherMode mode, const Secret& keyText);
    // The areas don't overlap. What does not fill a block waits inside for the next piece, so more or less
    // may come out than went in, but never more than in + 2 * getBlockSize() - 1. An output without room for
    // it gives rc::invalidParameter and takes nothing; out of turn gives rc::systemError.
    Rc encData(Piece piece, ByteView in, std::span<std::uint8_t> out, std::size_t& written);
    // rc::systemError unless the last piece went through.
    Rc encDataTerm();

    // The check value of the key text, which data headers carry.
    std::uint32_t getVerifyLen() const { return verifyValue_; }

    // A 32-bit check value of any bytes: the key check of old data headers, over the first
    // 10 bytes of the plain data.
    static std::uint32_t keyHash(ByteView bytes);

protected:
    // What the ciphers differ in. Keys have getKeyLength() bytes, and outputs have room.
    enum class Padding : bool { no, yes };
    Crypto(std::uint8_t type, std::size_t blockSize, Padding padding);

    virtual Rc cipherWhole(CipherMode mode, ByteView key, ByteView in, std::uint8_t* out,
                           std::size_t& written) = 0;
    virtual Rc deriveKey(ByteView text, std::span<std::uint8_t> key) = 0;
    virtual Rc startStream(CipherMode mode, ByteView key) = 0;
    virtual Rc cipherPiece(Piece piece, ByteView in, std::uint8_t* out, std::size_t& written) = 0;

private:
    Rc useKeyText(const Secret& keyText);
    std::size_t outputOf(CipherMode mode, Piece piece, std::uint64_t in) const;

    const std::uint8_t type_;
    const std::size_t blockSize_;
    const Padding padding_;
    Secret keyText_, key_;  // kept: deriving a key takes longer than many an object
    std::uint32_t verifyValue_ = 0;

    EncState state_ = EncState::encStateNew;
    CipherMode mode_ = CipherMode::decrypt;
    std::uint64_t streamIn_ = 0, streamOut_ = 0;
};

// Null with the reason: rc::invalidParameter for a type without any of the three bits, rc::cryptoMissing when
// the cryptographic library is not there. The lowest bit counts, so the byte of a data header serves as it
// is.
std::unique_ptr<Crypto> new_Crypto(std::uint8_t type, Rc& rc);

// The ciphers there are, as bits.
std::uint32_t cryptoSupportedTypes();
// 8, 16 or 32 bytes; 0 for what is no cipher.
std::size_t cryptoKeySize(std::uint8_t type);

// Random bytes of the operating system, fit for keys.
Rc utRand(std::span<std::uint8_t> bytes);

}  // namespace zar
