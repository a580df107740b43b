// The part of ObjectChanges that knows of pieces: versions begin and end to use them.
#include "backup/codes.h"
#include "base/codes.h"
#include "storage/catalogue/object_changes.h"

#include <utility>

namespace zar {

Rc ObjectChanges::usePieces(std::uint64_t version, const SentStream& stream, std::uint16_t& flags) {
    if (stream.pieces.empty()) return {};
    std::vector<std::uint64_t> pieces;
    pieces.reserve(stream.pieces.size());
    for (const SentPiece& sent : stream.pieces)
        if (const Rc rc = usePiece(stream.node, sent, pieces.emplace_back()); rc.failed()) return rc;
    flags |= StoredVersion::hasPieces;
    if (pieces.size() == 1 && pieces.front() == version + 1) {
        flags |= StoredVersion::hasOwnPiece;
        return {};
    }
    description.rows(Told::streams, static_cast<std::int64_t>(version));
    return sql_.run("INSERT INTO streams VALUES(?, ?)", version, ByteView(packPieces(version, pieces)));
}

// One that is damaged gets the data of whoever sends it again, and all who use it are sound.
Rc ObjectChanges::usePiece(std::int64_t node, const SentPiece& sent, std::uint64_t& id) {
    const bool isSent = sent.stream.container != 0;
    bool damaged = false;
    std::int64_t uses = 0;
    StoredStream before;
    {
        SqlRows row = sql_.query(
            "SELECT id, damaged, uses, container, taken FROM pieces WHERE substr(digest, 1, 5) = "
            "substr(?1, 1, 5) AND digest = ?1 AND node = ?2 AND size = ?3",
            ByteView(sent.chunk.digest), node, sent.chunk.size);
        while ((id == 0 || damaged) && row.next()) {
            row.read(id, damaged, uses, before.container, before.length);
        }
        if (row.result().failed()) return row.result();
    }
    if (!isSent && (id == 0 || damaged)) return rc::dedupRefused;
    if (id != 0 && !damaged) return sql_.run("UPDATE pieces SET uses = uses + 1 WHERE id = ?", id);
    if (damaged)
        countOut(before);
    else if (const Rc rc = takeNumber(id); rc.failed())
        return rc;
    countIn(id, sent.stream);
    ++toldHere_;
    const StoredPiece piece{id, node, sent.chunk, sent.compressed, sent.stream};
    description.piece(piece);
    return keepPiece(sql_, piece, uses + 1);
}

Rc ObjectChanges::releasePieces(std::uint64_t version) {
    std::vector<std::uint64_t> pieces;
    Rc rc = piecesOf(sql_, version, pieces);
    if (rc.failed()) return rc == rc::notFound ? rc::success : rc;
    for (const std::uint64_t piece : pieces) {
        if (rc = sql_.run("UPDATE pieces SET uses = uses - 1 WHERE id = ?", piece); rc.failed()) return rc;
        released_.push_back(piece);
    }
    return sql_.run("DELETE FROM streams WHERE version = ?", version);
}

// At the end: a client may have been told that they are known, and uses them in the same transaction.
Rc ObjectChanges::removeUnusedPieces() {
    for (const std::uint64_t piece : std::exchange(released_, {})) {
        SqlRows gone =
            sql_.query("DELETE FROM pieces WHERE id = ? AND uses <= 0 RETURNING container, taken", piece);
        while (gone.next()) countOut({gone.number<std::uint32_t>(0), 0, gone.number<std::uint64_t>(1), 0});
        if (gone.result().failed()) return gone.result();
    }
    return {};
}

Rc ObjectChanges::movePiece(std::uint64_t id, const StoredStream& from, const StoredStream& to) {
    const Rc rc =
        sql_.run("UPDATE pieces SET container = ?, start = ? WHERE id = ? AND container = ? AND start = ?",
                 to.container, to.start, id, from.container, from.start);
    return rc.ok() && countMoved(id, from, to) ? tellPiece(id) : rc;
}

Rc ObjectChanges::tellPiece(std::uint64_t id) {
    StoredPiece piece;
    const Rc rc = findPiece(sql_, id, piece);
    if (rc.ok()) description.piece(piece);
    return rc == rc::notFound ? rc::success : rc;
}

void ObjectChanges::countIn(std::uint64_t id, const StoredStream& stream) {
    Account& account = containers_[stream.container];
    account.end = std::max(account.end, stream.start + stream.length);
    account.live += static_cast<std::int64_t>(stream.length);
    ++account.versions;
    account.firstId = std::min(account.firstId, id);
    account.lastId = std::max(account.lastId, id);
}

bool ObjectChanges::countMoved(std::uint64_t id, const StoredStream& from, const StoredStream& to) {
    Account& account = containers_[to.container];
    account.end = std::max(account.end, to.start + to.length);
    if (sql_.changes() == 0) return false;
    countIn(id, to);
    if (from.container != 0) countOut(from);
    ++toldHere_;
    return true;
}

void ObjectChanges::countOut(const StoredStream& stream) {
    Account& account = containers_[stream.container];
    account.live -= static_cast<std::int64_t>(stream.length);
    --account.versions;
}

}  // namespace zar
