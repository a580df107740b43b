/*
 * Turns plain data into pieces of a head, enciphered data and a proof, and turns a stream of such
 * pieces back into plain data. Sealing appends a piece to the caller's vector and enciphers it
 * where it lies, with AES-256-GCM. The nonce comes from the piece's number and whether it is the
 * last, and the head is proven beside the data, so order and end are bound without being stored.
 * Opening runs from begin through put to finish: put cuts the stream by the heads, counts the
 * pieces itself, and gives plain data out after the proof has held.
 */
#include "reduction/sealing/sealer.h"

#include <openssl/evp.h>

#include <algorithm>
#include <memory>

#include "base/codes.h"
#include "base/zeros.h"
#include "reduction/codes.h"
#include "reduction/crypto_library.h"
#include "reduction/packing.h"

namespace zar {
namespace {

using Nonce = std::array<std::uint8_t, 12>;

// Each thread has one for each way.
EVP_CIPHER_CTX* contextFor(CipherMode mode) {
    struct Free {
        void operator()(EVP_CIPHER_CTX* context) const { EVP_CIPHER_CTX_free(context); }
    };
    // Fetched once for the process, as the search in OpenSSL's providers is costly; the contexts
    // of all threads share it.
    static const EVP_CIPHER* const cipher = EVP_CIPHER_fetch(nullptr, "AES-256-GCM", nullptr);
    thread_local const std::unique_ptr<EVP_CIPHER_CTX, Free> contexts[] = {
        std::unique_ptr<EVP_CIPHER_CTX, Free>(EVP_CIPHER_CTX_new()),
        std::unique_ptr<EVP_CIPHER_CTX, Free>(EVP_CIPHER_CTX_new())};
    // false is 0 and true is 1, so the first context deciphers and the second enciphers.
    const bool encrypts = mode == CipherMode::encrypt;
    EVP_CIPHER_CTX* const context = contexts[encrypts].get();
    // A context gets its cipher at its first use and keeps it. startPiece therefore passes none
    // and changes only key and nonce.
    const bool ready =
        context && (EVP_CIPHER_CTX_get0_cipher(context) ||
                    EVP_CipherInit_ex2(context, cipher, nullptr, nullptr, encrypts, nullptr) == 1);
    return ready ? context : nullptr;
}

// With the piece's nonce, and its head as what is proven beside its data.
bool startPiece(EVP_CIPHER_CTX* context, CipherMode mode, const SealedKey& key, std::uint64_t number,
                ByteView head, bool isLast) {
    // Eight bytes of number, one for the last piece, three zeros. GCM must not see a nonce twice
    // under one key, so a number may be sealed only once for an object.
    Nonce nonce{};
    ByteWriter writer(nonce);
    writer.u64(number);
    writer.u8(isLast);
    int size = 0;
    // Key and nonce come first; an update without an output then takes the head as proven but not
    // enciphered, which GCM wants before any data.
    return context &&
           EVP_CipherInit_ex2(context, nullptr, key.data(), nonce.data(), mode == CipherMode::encrypt,
                              nullptr) == 1 &&
           EVP_CipherUpdate(context, nullptr, &size, head.data(), static_cast<int>(head.size())) == 1;
}

bool run(EVP_CIPHER_CTX* context, ByteView in, std::uint8_t* out) {
    int size = 0;
    return in.empty() || EVP_CipherUpdate(context, out, &size, in.data(), static_cast<int>(in.size())) == 1;
}

// GCM has no bytes left to write here. Enciphering completes the proof; deciphering compares it
// with the one set before.
bool end(EVP_CIPHER_CTX* context) {
    std::uint8_t nothing[16];
    int size = 0;
    return EVP_CipherFinal_ex(context, nothing, &size) == 1;
}

// Of what stands behind the room for its head.
Rc seal(const SealedKey& key, std::uint64_t number, Piece piece, std::uint32_t kind,
        std::vector<std::uint8_t>& sealed, std::size_t start) {
    // Measured before the vector grows by the proof, which does not count in the head's size.
    const std::size_t data = start + PieceHead::size, size = sealed.size() - data;
    const bool isLast = piece == Piece::last;
    sealed.resize(sealed.size() + PieceHead::proofSize);
    const std::span<std::uint8_t> head = std::span(sealed).subspan(start, PieceHead::size);
    // The head must be complete before startPiece reads it, since the proof covers it. Size and
    // flags share these four bytes.
    ByteWriter(head).u32(static_cast<std::uint32_t>(size) | (isLast ? PieceHead::last : 0) | kind);

    EVP_CIPHER_CTX* const context = contextFor(CipherMode::encrypt);
    // Taken after the last resize, which may have moved the bytes.
    std::uint8_t* const bytes = sealed.data() + data;
    if (!startPiece(context, CipherMode::encrypt, key, number, head, isLast) ||
        !run(context, {bytes, size}, bytes) || !end(context) ||
        EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_GET_TAG, PieceHead::proofSize, bytes + size) != 1)
        return mapOSSLError("EVP_Cipher", rc::encryptFailed);
    return {};
}

}  // namespace

Rc sealPiece(const SealedKey& key, std::uint64_t number, Piece piece, ByteView plain,
             std::vector<std::uint8_t>& sealed) {
    // What lies in the vector already stays in front. The head gets its room now and its content
    // in seal, once packing has shown the size.
    const std::size_t start = sealed.size();
    sealed.resize(start + PieceHead::size);
    const bool isPacked = packBlock(plain, sealed) != 0;
    if (!isPacked) sealed.insert(sealed.end(), plain.begin(), plain.end());
    return seal(key, number, piece, isPacked ? PieceHead::packed : 0, sealed, start);
}

Rc sealUnpacked(const SealedKey& key, std::uint64_t number, Piece piece, ByteView plain,
                std::vector<std::uint8_t>& sealed) {
    const std::size_t start = sealed.size();
    sealed.resize(start + PieceHead::size);
    sealed.insert(sealed.end(), plain.begin(), plain.end());
    return seal(key, number, piece, 0, sealed, start);
}

Rc sealHole(const SealedKey& key, std::uint64_t number, Piece piece, std::uint64_t zeros,
            std::vector<std::uint8_t>& sealed) {
    // The data are just the count, so three million zeros take the same eight bytes as ten.
    const std::size_t start = sealed.size(), data = start + PieceHead::size;
    sealed.resize(data + sizeof zeros);
    ByteWriter(std::span(sealed).subspan(data)).u64(zeros);
    return seal(key, number, piece, PieceHead::hole, sealed, start);
}

void Unsealer::begin(const SealedKey& key, std::uint64_t first) {
    key_ = key;
    number_ = first;
    ended_ = false;
    held_.clear();
}

Rc Unsealer::put(ByteView bytes, const Output& output) {
    while (!bytes.empty()) {
        if (ended_) return rc::sealBroken;
        // The head tells how much belongs to the piece; what lies here as a whole is opened where it lies.
        std::size_t wanted = PieceHead::size;
        // Until the head is whole, no more than the head is wanted; then its size tells the rest.
        const ByteView known = held_.empty() ? bytes : ByteView(held_);
        if (known.size() >= PieceHead::size) {
            const std::size_t size = ByteReader(known).u32() & PieceHead::sizeBits;
            // This size is not proven yet. The bound keeps a false one from making held_ collect
            // more than one block with its head and proof.
            if (size > packedBlock) return rc::sealBroken;
            wanted += size + PieceHead::proofSize;
            if (held_.empty() && bytes.size() >= wanted) {
                if (const Rc rc = open(bytes.first(wanted), output); rc.failed()) return rc;
                bytes = bytes.subspan(wanted);
                continue;
            }
        }
        // Cannot fall below zero: held_ is first filled to exactly the head, and only then does
        // wanted grow.
        const ByteView some = bytes.first(std::min(bytes.size(), wanted - held_.size()));
        held_.insert(held_.end(), some.begin(), some.end());
        bytes = bytes.subspan(some.size());
        // A head that has just become whole goes round again, to be read as known.
        if (wanted == PieceHead::size || held_.size() < wanted) continue;
        const Rc rc = open(held_, output);
        held_.clear();
        if (rc.failed()) return rc;
    }
    return {};
}

Rc Unsealer::finish() const {
    // An object without a single piece fails too, for only opening a last piece sets ended_.
    return ended_ && held_.empty() ? rc::success : rc::sealBroken;
}

Rc Unsealer::open(ByteView piece, const Output& output) {
    const ByteView head = piece.first(PieceHead::size);
    const std::uint32_t kind = ByteReader(head).u32();
    const ByteView data = piece.subspan(head.size(), piece.size() - head.size() - PieceHead::proofSize);
    // A copy, because OpenSSL takes the proof through a pointer that is not const.
    std::array<std::uint8_t, PieceHead::proofSize> proof;
    std::ranges::copy(piece.last(proof.size()), proof.begin());
    // Believed before it is proven, but it goes into the nonce and the head into the proof, so a
    // false claim fails in end.
    ended_ = kind & PieceHead::last;
    plain_.resize(data.size());
    EVP_CIPHER_CTX* const context = contextFor(CipherMode::decrypt);
    // The number is counted here and not read from the piece: one that is missing, repeated or
    // moved gets a wrong nonce.
    if (!startPiece(context, CipherMode::decrypt, key_, number_++, head, ended_) ||
        !run(context, data, plain_.data()) ||
        EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_SET_TAG, proof.size(), proof.data()) != 1)
        return mapOSSLError("EVP_Cipher", rc::decryptFailed);
    // Up to here plain_ holds unproven bytes, so nothing may be given out earlier.
    if (!end(context)) return mapOSSLError("EVP_CipherFinal", rc::sealBroken, CryptoMessage::no);
    if (kind & PieceHead::hole)
        return plain_.size() == sizeof(std::uint64_t) ? putZeros(ByteReader(plain_).u64(), output)
                                                      : rc::sealBroken;
    if (!(kind & PieceHead::packed)) return output(plain_);
    // A packed piece must become larger than it was; one that does not is taken as broken.
    expanded_.resize(sizeOfExpanded(plain_));
    if (expanded_.size() <= plain_.size() || !expandBlock(plain_, expanded_)) return rc::sealBroken;
    return output(expanded_);
}

}  // namespace zar
