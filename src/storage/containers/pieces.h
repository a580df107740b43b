// Data that several versions of a node share: a chunk that a client has sent once stands in the
// catalogue by its digest, and others only refer to it.
//
// A version with pieces keeps a stream of its own like any other: all that its client has sent
// beside the chunks, with a mark where each of them belongs, as packed_bytes.h makes it small. The table
// `streams` names them in that order, unless it has but one, made with it (hasOwnPiece). A piece goes
// with the last version that uses it.
//
// Older clients name chunks by SHA-1, of which somebody can make two that are alike. Versions from the number
// 'piecesProve' among the facts on have what was meant when all of their pieces have SHA-256.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/rc.h"
#include "base/threads/blocks_behind.h"
#include "reduction/dedup/chunking.h"
#include "reduction/lzw.h"
#include "storage/catalogue/catalogue.h"

namespace zar {

// Of a chunk that a client may send.
inline constexpr std::uint32_t largestPiece = 64 << 20;
// Of what a client may send beside the chunks of an object.
inline constexpr std::uint64_t mostBesideChunks = 64 << 20;

// As a client sends it; without a place it says that the server has it.
struct SentPiece {
    ChunkId chunk;
    bool compressed = false;
    StoredStream stream{};
};

// The data of a new version.
struct SentStream : StoredStream {
    std::int64_t node = 0;  // whose pieces they are
    std::span<const SentPiece> pieces{};
    bool isPacked = false;
    ByteView checks{};  // PartSums; none for most
};

struct StoredPiece {
    std::uint64_t id = 0;
    std::int64_t node = 0;
    ChunkId chunk;
    bool compressed = false;  // by the client
    StoredStream stream;
    // Clients send none that is larger: the catalogue of a stranger's disk may say anything.
    bool isPossible() const { return chunk.size <= largestPiece && stream.sent() <= 2 * largestPiece; }
    // One that lies as it is has its digest.
    bool hasChecksum() const { return compressed || stream.plain != 0; }
};

// Which pieces a version has, in few bytes: most lie in the order in which they were made.
std::vector<std::uint8_t> packPieces(std::uint64_t version, std::span<const std::uint64_t> pieces);
bool unpackPieces(std::uint64_t version, ByteView packed, std::vector<std::uint64_t>& pieces);

// rc::notFound for a version without.
Rc piecesOf(SqlDatabase& sql, std::uint64_t version, std::vector<std::uint64_t>& pieces);
// rc::notFound when it is gone.
Rc findPiece(SqlDatabase& sql, std::uint64_t id, StoredPiece& piece);
// A new one, or another with its number.
Rc keepPiece(SqlDatabase& sql, const StoredPiece& piece, std::int64_t uses, bool damaged = false);
// Whether a chunk need not be sent. Nobody learns what other nodes have.
Rc hasPiece(SqlDatabase& sql, std::int64_t node, const ChunkId& chunk, bool& has);
// What is not its chunk any more is not referred to again; the next one who sends it mends it.
Rc notePieceDamage(SqlDatabase& sql, std::uint64_t id, bool damaged);
// After versions and pieces were taken in from what containers tell. What nobody uses goes.
Rc countUses(SqlDatabase& sql);

// All of a chunk that a client has compressed. rc::crcMismatch when it is shorter than it was said to be.
Rc expandChunk(ByteView packed, std::size_t size, std::vector<std::uint8_t>& plain);

// Whether bytes are the chunk that they are said to be, compressed or not. They come in parts.
class ChunkProof {
public:
    Rc begin(const ChunkId& chunk, bool compressed);
    Rc add(ByteView bytes);
    // rc::crcMismatch for others, and for a compressed stream that is none.
    Rc end();
    // The same for a chunk whose digest is to be found.
    Rc end(ChunkDigest& digest);

private:
    Rc take(ByteView plain);
    Rc expand(ByteView bytes, CmStatus until);

    ChunkId chunk_;
    std::uint64_t size_ = 0;
    ChunkHash hash_;
    std::optional<cmExpandObj> expander_;
    bool expanding_ = false;
    std::vector<std::uint8_t> room_;
};

// The same for all that a client sends in a transaction, made by another thread while the data goes to
// the disk: neither waits for the other.
class ProofsBehind {
public:
    ProofsBehind();
    void begin(const ChunkId& chunk, bool compressed);
    void add(ByteView bytes);
    // rc::crcMismatch when one of them since the last call was not what it was said to be.
    Rc finish();

private:
    struct Begin {
        std::size_t at = 0;  // in its block
        ChunkId chunk;
        bool compressed = false;
    };
    struct Block {
        std::vector<std::uint8_t> bytes;
        std::vector<Begin> begins;
        void clear() { bytes.clear(), begins.clear(); }
    };
    Rc prove(const Block& block);
    Rc end();

    ChunkProof proof_;
    bool inChunk_ = false;
    Rc rc_;
    Block block_;  // is being filled
    Crew crew_{u"Chunk Proof", 1};
    BlocksBehind<Block> behind_;
};

}  // namespace zar
