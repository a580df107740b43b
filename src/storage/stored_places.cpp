#include "storage/stored_places.h"

namespace zar {

Rc versionsBehind(ObjectCatalogue& catalogue, std::uint32_t container, const PlacedVersion& last,
                  std::vector<PlacedVersion>& versions) {
    constexpr int together = 1000;
    versions.clear();
    SqlRows rows =
        container != 0
            ? catalogue.sql().query(
                  "SELECT id, start, length, crc FROM versions WHERE container = ? AND (start, id) > (?, ?) "
                  "ORDER BY start, id LIMIT ?",
                  container, last.stream.start, last.id, together)
            : catalogue.sql().query(
                  "SELECT id, start, length, crc FROM versions WHERE container IS NULL AND id > ? "
                  "ORDER BY id LIMIT ?",
                  last.id, together);
    while (rows.next())
        versions.push_back({rows.number<std::uint64_t>(0),
                            {container, rows.number<std::uint64_t>(1), rows.number<std::uint64_t>(2),
                             rows.number<std::uint32_t>(3)}});
    return rows.result();
}

}  // namespace zar
