/*
 * Lists the streams of a container in the order in which they lie there, while the catalogue may
 * change between the steps. PlacedStreams::find loads a small sorted index of starts and ids;
 * behind then walks it in batches and reads each row afresh, so what has moved or gone meanwhile
 * is left out. Versions without a container get no index: they are paged through by id.
 */
#include "storage/containers/stored_places.h"

#include <algorithm>

namespace zar {
namespace {

constexpr std::size_t together = 1000;

}  // namespace

Rc PlacedStreams::find(std::uint32_t container) {
    container_ = container;
    places_.clear();
    if (container == 0) return {};
    SqlDatabase& sql = catalogue_.sql();
    std::uint64_t first = 0, last = 0;
    {
        // The range of ids narrows both searches below. A container that the catalogue doesn't
        // know gives an empty list, not a failure.
        SqlRows row = sql.query("SELECT firstId, lastId FROM containers WHERE id = ?", container);
        if (!row.next()) return row.result();
        row.read(first, last);
    }
    Rc rc = take(sql.query("SELECT id, start FROM versions WHERE id BETWEEN ? AND ? AND container = ?", first,
                           last, container),
                 false);
    if (rc.ok())
        rc = take(sql.query("SELECT id, start FROM pieces WHERE id BETWEEN ? AND ? AND container = ?", first,
                            last, container),
                  true);
    std::ranges::sort(places_);
    return rc;
}

Rc PlacedStreams::take(SqlRows rows, bool isPiece) {
    // The lowest bit tells pieces from versions, as their ids come from two tables: version 5
    // becomes 10, piece 5 becomes 11. Ids must therefore fit in 63 bits.
    while (rows.next())
        places_.push_back({rows.number<std::uint64_t>(1), rows.number<std::uint64_t>(0) << 1 | isPiece});
    return rows.result();
}

Rc PlacedStreams::behind(const PlacedStream& last, std::vector<PlacedStream>& streams) {
    streams.clear();
    if (container_ == 0) return nowhereBehind(last.id, streams);
    // The last stream is found by its place, not by an index, so it need not exist any more. It
    // must still carry the start it had when it was listed.
    const Place passed{last.stream.start, last.id << 1 | last.isPiece};
    // The limit counts streams that were found, not places tried, so an empty result means the end
    // even if a thousand places in a row are gone.
    for (auto next = std::ranges::upper_bound(places_, passed);
         next != places_.end() && streams.size() < together; ++next)
        if (const Rc rc = look(*next, streams); rc.failed()) return rc;
    return {};
}

Rc PlacedStreams::look(const Place& place, std::vector<PlacedStream>& streams) {
    const std::uint64_t id = place.idAndKind >> 1;
    const bool isPiece = place.idAndKind & 1;
    // Container and start are asked for again: a stream that was moved since find() gives no row,
    // and nothing is added for it.
    SqlRows row = catalogue_.sql().query(
        isPiece ? "SELECT taken, crc, compressed = 0, iif(compressed = 2, size, 0) FROM pieces WHERE id = ? "
                  "AND container = ? AND start = ?"
                : "SELECT length, crc, 0, plain FROM versions WHERE id = ? AND container = ? AND start = ?",
        id, container_, place.start);
    if (row.next()) {
        StoredStream& stream =
            streams.emplace_back(id, StoredStream{container_, place.start}, isPiece).stream;
        row.read(stream.length, stream.crc, stream.hasDigest, stream.plain);
    }
    return row.result();
}

Rc PlacedStreams::nowhereBehind(std::uint64_t id, std::vector<PlacedStream>& streams) {
    SqlRows rows = catalogue_.sql().query(
        "SELECT id, start, length, crc FROM versions WHERE container IS NULL AND id > ? ORDER BY id LIMIT ?",
        id, together);
    while (rows.next()) {
        PlacedStream& placed = streams.emplace_back();
        rows.read(placed.id, placed.stream.start, placed.stream.length, placed.stream.crc);
    }
    return rows.result();
}

}  // namespace zar
