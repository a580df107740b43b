// Gives the pieces of objects as they are sent, and reads them as they lie: many at a time, from the
// front of each container to its back.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "storage/containers/containers.h"
#include "storage/containers/pieces.h"

namespace zar {

class PieceReader {
public:
    explicit PieceReader(const ContainerStore& store) : store_(store) {}

    // Pieces that will be asked for, by their place in this list.
    void begin() { expected_.clear(), pieces_.clear(); }
    std::size_t expect(std::span<const std::uint64_t> pieces);

    struct Piece {
        StoredPiece stored;
        std::size_t start = 0;  // of its bytes
        bool sound = false;
        bool unread = false;  // that says nothing of its data
        std::size_t size() const { return static_cast<std::size_t>(stored.stream.sent()); }
    };
    // Null for one that is not in the catalogue, or can't be found there. Good until the next one is taken.
    const Piece* take(SqlDatabase& sql, std::size_t index);
    // Why it can't tell whether pieces are sound: the catalogue can't be read, or too many files are open.
    Rc refusal() const { return refusal_; }
    ByteView bytesOf(const Piece& piece) const { return {bytes_.get() + piece.start, piece.size()}; }

private:
    Rc readFrom(SqlDatabase& sql, std::size_t index);
    void readBytes();
    bool read(Piece& piece, std::uint64_t bytesBehind);

    const ContainerStore& store_;
    std::vector<std::uint64_t> expected_;
    std::size_t first_ = 0;  // of those that were read
    std::vector<Piece> pieces_;
    std::unique_ptr<std::uint8_t[]> bytes_;
    std::size_t room_ = 0;  // in it
    ContainerStore::Reader reader_;
    ChunkProof proof_;
    Rc refusal_;
};

// Of chunks that are known by SHA-1 only from this size on it is found out whether they are meant.
inline constexpr std::uint32_t leastNamedAnew = 65536;

// Whether a chunk need not be sent. A large one that an older program has sent is known by its data: it gets
// the digest by which it is asked for.
Rc knowsChunk(const ContainerStore& store, SqlDatabase& sql, std::int64_t node, const ChunkId& chunk,
              bool& knows);

// Of a damaged version: what is sent in its place must not refer to others of its pieces that are damaged,
// too.
Rc noteDamagedPieces(const ContainerStore& store, SqlDatabase& sql, std::uint64_t version);

}  // namespace zar
