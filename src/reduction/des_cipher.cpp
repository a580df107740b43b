/*
 * Enciphers and deciphers with DES in CBC mode, either a whole text at once or a stream that
 * arrives in pieces. Both ways end in cipherBlocks, which carries the chain value from block to
 * block. A stream needs startStream before the first cipherPiece; bytes that do not fill a block
 * wait in held_ until more arrive or the last piece comes.
 */
#include "reduction/des_cipher.h"

#include <algorithm>

#include "base/trace/trace_flags.h"

namespace zar {
namespace {

// Stored data and passwords depend on these.
constexpr std::uint64_t streamStart = 0x7A61'7264'0001'86A3;
constexpr std::uint64_t bigEndianStreamStart = 0x7A61'7262'A386'0100;  // test flag DECRYPTBIGENDIAN
constexpr std::uint64_t wholeStart = 0x5C5C'5C5C'5C5C'5C5C;
constexpr std::array<std::uint8_t, 8> derivationKey = {0x36, 0x36, 0x36, 0x36, 0x36, 0x36, 0x36, 0x36};

// Missing bytes count as zeros at the low end: the bytes AB CD with size 2 give
// 0xABCD000000000000, and store with size 2 writes just these two back.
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
        const std::uint64_t block = load(in.data());
        if (mode == CipherMode::encrypt) {
            chain = key.encrypt(block ^ chain);
            store(chain, out);
        } else {
            // The block was read before this store, so out may overwrite the input; the chain
            // needs the enciphered block, which the local copy still holds.
            store(key.decrypt(block) ^ chain, out);
            chain = block;
        }
    }
    // Both directions encipher the chain here, since the XOR undoes itself. The chain is not moved
    // on, so nothing may follow a part of a block.
    if (!in.empty()) store(load(in.data(), in.size()) ^ key.encrypt(chain), out, in.size());
}

std::span<const std::uint8_t, 8> desKeyBytes(ByteView key) {
    return key.first<8>();
}

}  // namespace

Rc DESCrypt::cipherWhole(CipherMode mode, ByteView key, ByteView in, std::uint8_t* out,
                         std::size_t& written) {
    std::uint64_t chain = wholeStart;
    cipherBlocks(DesKey(desKeyBytes(key)), mode, chain, in, out);
    written = in.size();
    return {};
}

// The last block of the text, filled up with zeros and enciphered under a fixed key.
Rc DESCrypt::deriveKey(ByteView text, std::span<std::uint8_t> key) {
    const DesKey fixed(derivationKey);
    std::uint64_t chain = wholeStart;
    for (; !text.empty(); text = text.subspan(std::min(text.size(), blockSize)))
        chain = fixed.encrypt(load(text.data(), text.size()) ^ chain);
    store(chain, key.data());
    return {};
}

Rc DESCrypt::startStream(CipherMode mode, ByteView key) {
    streamKey_.emplace(desKeyBytes(key));
    streamMode_ = mode;
    chain_ =
        mode == CipherMode::decrypt && testFlag(TEST_DECRYPTBIGENDIAN) ? bigEndianStreamStart : streamStart;
    heldSize_ = 0;
    return {};
}

Rc DESCrypt::cipherPiece(Piece piece, ByteView in, std::uint8_t* out, std::size_t& written) {
    if (heldSize_ > 0) {
        const std::size_t size = std::min(blockSize - heldSize_, in.size());
        std::copy_n(in.begin(), size, held_.begin() + static_cast<std::ptrdiff_t>(heldSize_));
        heldSize_ += size;
        in = in.subspan(size);
        if (heldSize_ < blockSize && piece == Piece::more) return {};
        cipherBlocks(*streamKey_, streamMode_, chain_, std::span(held_).first(heldSize_), out);
        written = heldSize_;
        heldSize_ = 0;
    }
    // With 5 bytes held and 14 arriving, 3 have completed the held block, 8 go through now and 3
    // are held; in a last piece all 11 go through.
    const std::size_t now = piece == Piece::last ? in.size() : in.size() - in.size() % blockSize;
    // With nothing held before, the offset is the caller's own value of written, which therefore
    // has to come in as 0.
    cipherBlocks(*streamKey_, streamMode_, chain_, in.first(now), out + written);
    written += now;
    heldSize_ = in.size() - now;
    std::copy(in.begin() + static_cast<std::ptrdiff_t>(now), in.end(), held_.begin());
    return {};
}

}  // namespace zar
