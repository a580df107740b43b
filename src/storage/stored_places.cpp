/*
 * Reads a container's versions and pieces in batches of up to 1000, by start, versions before
 * pieces, then by id. The caller hands in the last row of one batch as `last` to get the next.
 */
#include "storage/stored_places.h"

namespace zar {

Rc streamsBehind(ObjectCatalogue& catalogue, std::uint32_t container, const PlacedStream& last,
                 std::vector<PlacedStream>& streams) {
    constexpr int together = 1000;
    streams.clear();
    // After the piece with id 7 at start 500, versions at 500 are done, since (500, 0, id) is
    // below (500, 1, 7); piece 8 at 500 still comes.
    SqlRows rows =
        container != 0
            ? catalogue.sql().query(
                  "SELECT id, start, length, crc, 0 AS isPiece FROM versions "
                  "WHERE container = ?1 AND start >= ?2 AND (start, 0, id) > (?2, ?3, ?4) UNION ALL "
                  "SELECT id, start, length, crc, 1 FROM pieces "
                  "WHERE container = ?1 AND start >= ?2 AND (start, 1, id) > (?2, ?3, ?4) "
                  "ORDER BY start, isPiece, id LIMIT ?5",
                  container, last.stream.start, last.isPiece, last.id, together)
            : catalogue.sql().query(
                  "SELECT id, start, length, crc, 0 FROM versions WHERE container IS NULL AND id > ? "
                  "ORDER BY id LIMIT ?",
                  last.id, together);
    while (rows.next())
        streams.push_back({rows.number<std::uint64_t>(0),
                           {container, rows.number<std::uint64_t>(1), rows.number<std::uint64_t>(2),
                            rows.number<std::uint32_t>(3)},
                           rows.number(4) != 0});
    return rows.result();
}

}  // namespace zar
