#include "storage/containers/piece_reader.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <tuple>
#include <utility>

#include "base/codes.h"
#include "base/threads/threads.h"
#include "localdb/codes.h"
#include "restore/codes.h"
#include "session/codes.h"
#include "storage/disk_failures.h"

namespace zar {
namespace {

constexpr std::uint64_t bytesTogether = 1 << 20;  // the processor still has them at hand when they are sent
constexpr std::size_t piecesTogether = 1024;

}  // namespace

std::size_t PieceReader::expect(std::span<const std::uint64_t> pieces) {
    const std::size_t first = expected_.size();
    expected_.insert(expected_.end(), pieces.begin(), pieces.end());
    return first;
}

const PieceReader::Piece* PieceReader::take(SqlDatabase& sql, std::size_t index) {
    if (index >= expected_.size()) return nullptr;
    if (index < first_ || index >= first_ + pieces_.size())
        if (const Rc rc = readFrom(sql, index); rc.failed()) {
            if (rc == rc::dbCorrupt) tellDamagedCatalogue();
            refusal_ = rc;
            return nullptr;
        }
    const Piece& piece = pieces_[index - first_];
    return piece.stored.id == expected_[index] ? &piece : nullptr;
}

Rc PieceReader::readFrom(SqlDatabase& sql, std::size_t index) {
    pieces_.clear();
    refusal_ = {};
    first_ = index;
    std::uint64_t bytes = 0;
    std::optional<SqlMoment> moment(sql);
    for (; index < expected_.size() && pieces_.size() < piecesTogether; ++index) {
        Piece piece;
        const Rc rc = findPiece(sql, expected_[index], piece.stored);
        if (rc.failed() && rc != rc::notFound) {
            if (pieces_.empty()) return rc;
            break;  // those before it can still be read
        }
        if (!piece.stored.isPossible()) piece.stored.stream = {};
        if (!pieces_.empty() && bytes + piece.size() > bytesTogether) break;
        piece.start = static_cast<std::size_t>(bytes);
        bytes += piece.size();
        pieces_.push_back(piece);
    }
    moment.reset();
    if (bytes > room_) {
        room_ = static_cast<std::size_t>(std::max(bytes, bytesTogether));
        bytes_.reset();
        bytes_ = std::make_unique_for_overwrite<std::uint8_t[]>(room_);
    }
    readBytes();
    // Others may close some files soon.
    if (std::exchange(refusal_, {}).failed())
        if (const Rc rc = psThreadDelay(std::chrono::milliseconds(100)); rc.failed()) return rc;
    // What could not be read is tried again; and a container may have been emptied since they were looked up.
    for (Piece& piece : pieces_) {
        const StoredStream before = piece.stored.stream;
        if (piece.sound || before.length == 0 || findPiece(sql, piece.stored.id, piece.stored).failed() ||
            piece.size() > before.sent())
            continue;
        const StoredStream& now = piece.stored.stream;
        const bool hasMoved = now.container != before.container || now.start != before.start;
        piece.sound = (piece.unread || hasMoved) && read(piece, 0);
    }
    return {};
}

void PieceReader::readBytes() {
    std::vector<Piece*> order;
    for (Piece& piece : pieces_)
        if (piece.size() != 0) order.push_back(&piece);
    const auto place = [](const Piece* piece) {
        return std::tuple(piece->stored.stream.container, piece->stored.stream.start);
    };
    std::ranges::sort(order, {}, place);
    // Small ones that lie close together are read together.
    std::vector<std::uint64_t> ends(order.size());
    for (std::size_t i = order.size(); i-- > 0;) {
        const StoredStream& stream = order[i]->stored.stream;
        ends[i] = stream.start + stream.length;
        if (i + 1 == order.size()) continue;
        const StoredStream& next = order[i + 1]->stored.stream;
        if (next.container == stream.container && next.start >= ends[i] &&
            next.start <= ends[i] + ContainerStore::Reader::worthReadingOver)
            ends[i] = ends[i + 1];
    }
    for (std::size_t i = 0; i < order.size(); ++i) {
        const StoredStream& stream = order[i]->stored.stream;
        order[i]->sound = read(*order[i], ends[i] - stream.start - stream.length);
    }
}

// What travels compressed has a checksum; expanding it is left to who restores it.
bool PieceReader::read(Piece& piece, std::uint64_t bytesBehind) {
    const std::span<std::uint8_t> room{bytes_.get() + piece.start, piece.size()};
    const Rc opened = reader_.open(store_, piece.stored.stream, bytesBehind);
    if (opened == rc::tooManyOpen) refusal_ = opened;
    const Rc rc = opened.ok() ? reader_.read(room) : opened;
    piece.unread = rc.failed() && rc != rc::crcMismatch;
    if (rc.failed() || !reader_.sound()) return false;
    return piece.stored.compressed ||
           (proof_.begin(piece.stored.chunk, false).ok() && proof_.add(room).ok() && proof_.end().ok());
}

Rc noteDamagedPieces(const ContainerStore& store, SqlDatabase& sql, std::uint64_t version) {
    std::vector<std::uint64_t> pieces;
    if (const Rc rc = piecesOf(sql, version, pieces); rc.failed()) return rc == rc::notFound ? Rc() : rc;
    PieceReader reader(store);
    reader.expect(pieces);
    for (std::size_t i = 0; i < pieces.size(); ++i) {
        const PieceReader::Piece* const piece = reader.take(sql, i);
        if (reader.refusal().failed()) return reader.refusal();
        if (!piece || piece->sound) continue;
        if (const Rc rc = notePieceDamage(sql, piece->stored.id, true); rc.failed()) return rc;
    }
    return {};
}

Rc knowsChunk(const ContainerStore& store, SqlDatabase& sql, std::int64_t node, const ChunkId& chunk,
              bool& knows) {
    if (const Rc rc = hasPiece(sql, node, chunk, knows);
        rc.failed() || knows || chunk.type == DigestType::sha1 || chunk.size < leastNamedAnew)
        return rc;
    std::vector<std::uint64_t> older;  // few chunks have the same size
    const Rc found = sql.list(older,
                              "SELECT id FROM pieces WHERE digestType = 2 AND size >= 65536 AND size = ? AND "
                              "node = ? AND damaged = 0 LIMIT 4",
                              chunk.size, node);
    if (found.failed() || older.empty()) return found;
    PieceReader reader(store);
    reader.expect(older);
    ChunkProof proof;
    for (std::size_t i = 0; i < older.size() && !knows; ++i) {
        const PieceReader::Piece* const piece = reader.take(sql, i);
        if (!piece || !piece->sound || proof.begin(chunk, piece->stored.compressed).failed() ||
            proof.add(reader.bytesOf(*piece)).failed() || proof.end().failed())
            continue;
        Rc rc = sql.run("UPDATE pieces SET digest = ?, digestType = ? WHERE id = ? AND damaged = 0",
                        ByteView(chunk.digest), chunk.type, piece->stored.id);
        if (rc.failed()) return rc;
        knows = sql.changes() != 0;
        // Who has used it until now knew it by SHA-1.
        rc = sql.run(
            "UPDATE facts SET value = (SELECT value FROM facts WHERE name = 'nextVersion') WHERE name = "
            "'piecesProve'");
        if (rc.failed()) return rc;
    }
    return {};
}

}  // namespace zar
