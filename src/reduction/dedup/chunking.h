// Cuts data where its content says so: an insertion shifts only the chunks beside it, and the
// others keep their digests. A chunk ends where a polynomial over its last 64 bytes has zeros in
// its low bits, and the same data has the same chunks however it was read.
//
//     while ((size = RabinLocateFP(data, sizes)) != 0) …   // data.first(size) is the next chunk
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/text/bytes.h"
#include "reduction/digest.h"

namespace zar {

// A power of two less one: as many bytes a chunk has on average beyond its minimum.
struct ChunkSizes {
    std::uint64_t mask = 0;
    std::uint32_t minimum = 0, maximum = 0;

    // Whether anybody could work with them: chunks are cut, and fit a buffer.
    bool sound() const;
};

// As many bytes as verbs and records have room for, of a SHA-1 or cut from a SHA-256.
using ChunkDigest = Sha1Value;

// Makes the digests of chunks. Two files can be made to have the same SHA-1: only older programs get it, and
// what they have sent is proven by it.
class ChunkHash {
public:
    Rc begin(DigestType type);
    Rc add(ByteView data) { return hash_.DigestData(data); }
    Rc end(ChunkDigest& digest);

private:
    DigestType type_ = DigestType::sha256;
    Digest hash_{type_};
};

// By the size of the file. Larger ones may have larger chunks.
struct ChunkTiers {
    ChunkSizes tier1, tier2, tier3;
    std::uint64_t tier2From = ~std::uint64_t{0}, tier3From = ~std::uint64_t{0};  // bytes
    DigestType digest = DigestType::sha256;  // of the chunks, as the server knows them

    const ChunkSizes& of(std::uint64_t fileSize) const;
    bool sound() const { return tier1.sound() && tier2.sound() && tier3.sound(); }
};

// Chunks of the same name are the same.
struct ChunkId {
    ChunkDigest digest{};
    std::uint32_t size = 0;
    DigestType type = DigestType::sha256;  // of the digest
    friend auto operator<=>(const ChunkId&, const ChunkId&) = default;
};

// Of 64 bytes.
std::uint64_t RabinFingerprint(ByteView window);

// The size of the chunk that begins with the data; 0 when it does not end in there. Data that is
// as long as the largest chunk always holds an end.
std::size_t RabinLocateFP(ByteView data, const ChunkSizes& sizes);

}  // namespace zar
