/*
 * Reads and writes the catalogue's rows about chunks that versions share, and proves that bytes
 * are the chunk they were announced as. Lists of piece numbers are packed as small differences.
 * ChunkProof wants begin, then the bytes, then end, and checks the size as well as the digest.
 * ProofsBehind gathers begins and bytes into blocks, which one crew thread feeds through a
 * ChunkProof; finish waits for it, proves the rest itself and gives one verdict for all.
 */
#include "storage/containers/pieces.h"

#include <algorithm>
#include <new>
#include <utility>

#include "base/codes.h"
#include "localdb/codes.h"
#include "session/codes.h"
#include "storage/catalogue/facts.h"

namespace zar {
namespace {

// The column `compressed`.
enum class PieceForm : std::uint8_t { asItIs, compressed, packed };

}  // namespace

// Each number becomes its distance from the expected one: version + 1 at first, then the last
// piece + 1. For version 100 the pieces 101, 102, 103, 7 give 0, 0, 0 and -97. Unsigned arithmetic
// wraps, so a step backwards is fine.
std::vector<std::uint8_t> packPieces(std::uint64_t version, std::span<const std::uint64_t> pieces) {
    std::vector<std::uint8_t> packed;
    std::uint64_t expected = version + 1;
    for (const std::uint64_t piece : pieces) {
        putNumber(packed, folded(piece - expected));
        expected = piece + 1;
    }
    return packed;
}

// Must expect the same numbers as packPieces. On false, `pieces` holds what came before the broken
// number.
bool unpackPieces(std::uint64_t version, ByteView packed, std::vector<std::uint64_t>& pieces) {
    pieces.clear();
    std::uint64_t expected = version + 1;
    while (!packed.empty()) {
        std::uint64_t difference = 0;
        if (!takeNumber(packed, difference)) return false;
        pieces.push_back(expected + unfolded(difference));
        expected = pieces.back() + 1;
    }
    return true;
}

Rc piecesOf(SqlDatabase& sql, std::uint64_t version, std::vector<std::uint64_t>& pieces) {
    SqlRows row = sql.query("SELECT pieces FROM usedPieces WHERE version = ?", version);
    if (!row.next()) return row.result().failed() ? row.result() : rc::notFound;
    return unpackPieces(version, row.bytes(0), pieces) ? rc::success : rc::dbCorrupt;
}

Rc findPiece(SqlDatabase& sql, std::uint64_t id, StoredPiece& piece) {
    SqlRows row = sql.query(
        "SELECT node, digest, size, compressed, container, start, taken, crc, digestType FROM pieces WHERE "
        "id = ?",
        id);
    if (!row.next()) return row.result().failed() ? row.result() : rc::notFound;
    ByteView digest = row.bytes(1);
    // Checked before the copy, which writes as many bytes as the blob has into a digest of fixed
    // size.
    if (digest.size() != piece.chunk.digest.size()) return rc::dbCorrupt;
    piece.id = id;
    std::ranges::copy(digest, piece.chunk.digest.begin());
    PieceForm form{};
    StoredStream& stream = piece.stream;
    row.read(piece.node, digest, piece.chunk.size, form, stream.container, stream.start, stream.length,
             stream.crc, piece.chunk.type);
    piece.compressed = form == PieceForm::compressed;
    stream.hasDigest = form == PieceForm::asItIs;
    stream.plain = form == PieceForm::packed ? piece.chunk.size : 0;
    return {};
}

// See step 15 of the ladder.
Rc keepPiece(SqlDatabase& sql, const StoredPiece& piece, std::int64_t uses, bool damaged) {
    const StoredStream& stream = piece.stream;
    // The client's compression is asked about first, so such a piece is never entered as packed. A
    // row with the same id is replaced altogether, its uses and damage mark too.
    return sql.run("INSERT OR REPLACE INTO pieces VALUES(?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)", piece.id,
                   piece.node, ByteView(piece.chunk.digest), piece.chunk.size,
                   piece.compressed    ? PieceForm::compressed
                   : stream.plain != 0 ? PieceForm::packed
                                       : PieceForm::asItIs,
                   stream.container, stream.start, piece.hasChecksum() ? stream.length : 0,
                   piece.hasChecksum() ? stream.crc : 0, uses, damaged, piece.chunk.type);
}

// The digest's first five bytes add nothing to the outcome, but let an index on them serve.
// Damaged pieces count as absent, so that the client sends them again.
Rc hasPiece(SqlDatabase& sql, std::int64_t node, const ChunkId& chunk, bool& has) {
    Rc rc;
    has = sql.value(rc,
                    "SELECT 1 FROM pieces WHERE substr(digest, 1, 5) = substr(?1, 1, 5) AND digest = ?1 "
                    "AND node = ?2 AND size = ?3 AND damaged = 0",
                    ByteView(chunk.digest), node, chunk.size)
              .has_value();
    return rc;
}

Rc notePieceDamage(SqlDatabase& sql, std::uint64_t id, bool damaged) {
    Rc rc;
    const bool isNews =
        sql.value(rc, "SELECT 1 FROM pieces WHERE id = ? AND damaged <> ?", id, damaged).has_value();
    if (isNews && damaged && sql.isGone()) return rc::dbCannotOpen;  // with its data, or on the way
    return isNews ? sql.run("UPDATE pieces SET damaged = ? WHERE id = ?", damaged, id) : rc;
}

Rc countUses(SqlDatabase& sql) {
    Rc rc = sql.run("UPDATE pieces SET uses = 0");
    std::vector<std::uint64_t> pieces;
    SqlRows streams = sql.query("SELECT version, pieces FROM usedPieces");
    while (rc.ok() && streams.next()) {
        if (!unpackPieces(streams.number<std::uint64_t>(0), streams.bytes(1), pieces)) return rc::dbCorrupt;
        for (const std::uint64_t piece : pieces)
            if (rc = sql.run("UPDATE pieces SET uses = uses + 1 WHERE id = ?", piece); rc.failed()) return rc;
    }
    // The DELETE may only follow a complete read: after a broken one, pieces whose versions were
    // not reached would still stand at 0 and go.
    if (rc.ok()) rc = streams.result();
    return rc.ok() ? sql.run("DELETE FROM pieces WHERE uses = 0") : rc;
}

// --- Proof ---

Rc expandChunk(ByteView packed, std::size_t size, std::vector<std::uint8_t>& plain) {
    plain.resize(size);
    std::span<std::uint8_t> room = plain;
    cmExpandObj expander;
    CmStatus status{};
    Rc rc = expander.process(packed, room, status);
    ByteView noMore;
    if (rc.ok() && status == CmStatus::needInput) rc = expander.process(noMore, room, status);
    return rc.failed() || !room.empty() ? rc::crcMismatch : rc;
}

Rc ChunkProof::begin(const ChunkId& chunk, bool compressed) {
    chunk_ = chunk;
    size_ = 0;
    expanding_ = compressed;
    if (compressed && !expander_) expander_.emplace();
    if (compressed) expander_->init();
    return hash_.begin(chunk.type);
}

// Checked before hashing, so a stream that expands without end is stopped at the first part beyond
// the announced size.
Rc ChunkProof::take(ByteView plain) {
    size_ += plain.size();
    return size_ <= chunk_.size ? hash_.add(plain) : rc::crcMismatch;
}

Rc ChunkProof::add(ByteView bytes) {
    return expander_ && expanding_ ? expand(bytes, CmStatus::needInput) : take(bytes);
}

Rc ChunkProof::expand(ByteView bytes, CmStatus until) {
    room_.resize(64 * 1024);
    // Starts as outputFull so that process() runs at least once. add() stops when the input is
    // used up, end() only at the stream's own end; each round passes on at most 64 KiB.
    for (CmStatus status = CmStatus::outputFull; status != until && status != CmStatus::finished;) {
        std::span<std::uint8_t> room = room_;
        if (expander_->process(bytes, room, status).failed()) return rc::crcMismatch;
        if (const Rc rc = take(ByteView(room_).first(room_.size() - room.size())); rc.failed()) return rc;
    }
    return {};
}

Rc ChunkProof::end() {
    ChunkDigest digest;
    const Rc rc = end(digest);
    return rc.ok() && digest != chunk_.digest ? rc::crcMismatch : rc;
}

Rc ChunkProof::end(ChunkDigest& digest) {
    // Must come before hash_.end(): the last expanded bytes still have to be counted and hashed.
    if (expanding_)
        if (const Rc rc = expand({}, CmStatus::finished); rc.failed()) return rc;
    if (const Rc rc = hash_.end(digest); rc.failed()) return rc;
    return size_ == chunk_.size ? rc::success : rc::crcMismatch;
}

ProofsBehind::ProofsBehind()
    : behind_(crew_, [this](const Block& block) noexcept {
          try {
              if (rc_.ok()) rc_ = prove(block);
          } catch (const std::bad_alloc&) {
              rc_ = rc::noMemory;
          }
      }) {}

void ProofsBehind::begin(const ChunkId& chunk, bool compressed) {
    block_.begins.push_back({block_.bytes.size(), chunk, compressed});
}

void ProofsBehind::add(ByteView bytes) {
    constexpr std::size_t enough = 64 << 10;  // each session may have ten of them
    while (!bytes.empty()) {
        block_.bytes.reserve(enough);
        const ByteView some = bytes.first(std::min(bytes.size(), enough - block_.bytes.size()));
        block_.bytes.insert(block_.bytes.end(), some.begin(), some.end());
        // put() has to leave an empty block here, or the next round would find no room. 100000
        // bytes into an empty block hand over 65536 and leave 34464 for later.
        if (block_.bytes.size() == enough) behind_.put(block_);
        bytes = bytes.subspan(some.size());
    }
}

Rc ProofsBehind::prove(const Block& block) {
    const ByteView bytes = block.bytes;
    std::size_t done = 0;
    Rc rc;
    // A chunk may run through several blocks. With begins at 10 and 30, bytes 0 to 9 end the chunk
    // left open before, 10 to 29 are the first one's, and the rest belongs to the second, which
    // stays open.
    for (const Begin& next : block.begins) {
        if (inChunk_) rc = proof_.add(bytes.subspan(done, next.at - done));
        if (rc.ok()) rc = end();
        if (rc.ok()) rc = proof_.begin(next.chunk, next.compressed);
        if (rc.failed()) return rc;
        inChunk_ = true;
        done = next.at;
    }
    return inChunk_ ? proof_.add(bytes.subspan(done)) : rc;
}

Rc ProofsBehind::end() {
    return std::exchange(inChunk_, false) ? proof_.end() : rc::success;
}

Rc ProofsBehind::finish() {
    // proof_, inChunk_ and rc_ belong to the crew's thread until it is done.
    behind_.wait();
    if (rc_.ok()) rc_ = prove(block_);
    block_.clear();
    // Called after a failure too, since it clears inChunk_ for the next transaction.
    const Rc last = end();
    return std::exchange(rc_, {}).failed() ? rc::crcMismatch : last;
}

}  // namespace zar
