/*
 * Records in the table runs when the named runs of a user began and ended, and tells which of them
 * matter for a moment. A row whose ended is NULL is underway; begin adds none while one of that
 * name is, so the earliest start stays, and end closes it. list first follows overlapping runs
 * back in time, then collects the rows.
 */
#include "storage/catalogue/stored_runs.h"

#include <algorithm>

#include "platform/text/text.h"
#include "storage/catalogue/sqlite.h"

namespace zar {

StoredRuns::StoredRuns(SqlDatabase& sql, std::uint32_t fileSpace, const std::u16string& user)
    : sql_(sql), fileSpace_(fileSpace), user_(toUtf8(user)) {}

Rc StoredRuns::begin(ByteView name, Seconds now) {
    return sql_.run(
        "INSERT OR IGNORE INTO runs SELECT ?1, ?2, ?3, ?4, NULL WHERE NOT EXISTS "
        "(SELECT 1 FROM runs WHERE fileSpace = ?1 AND user = ?2 AND name = ?3 AND ended IS NULL)",
        fileSpace_, user_, name, now);
}

Rc StoredRuns::end(ByteView name, Seconds now) {
    // With the backslash only what lies below the folder matches: docs takes docs\a along, but not
    // docs2.
    std::vector<std::uint8_t> below = copied(name);
    below.push_back('\\');
    return sql_.run(
        "UPDATE runs SET ended = ?1 WHERE fileSpace = ?2 AND user = ?3 AND ended IS NULL AND "
        "(name = ?4 OR substr(name, 1, length(?5)) = ?5)",
        now, fileSpace_, user_, name, ByteView(below));
}

Rc StoredRuns::list(Seconds moment, std::vector<Run>& runs) {
    // What seems to have taken longer has met a clock that jumped, or nobody has gone on with it.
    constexpr Seconds longest = 30 * 24 * 60 * 60;
    // Stands in for the end of runs still underway. It has to be later than the moment, even if
    // the clock is behind it, or they would not count as underway then.
    const Seconds now = std::max(secondsNow(), moment + 1);
    Rc rc;
    Seconds first = moment;
    while (rc.ok()) {
        // Each round goes to the second before the earliest start of what was underway at `first`.
        // With runs of 10 to 20 and 5 to 12, a moment of 15 leads to 9, then to 4, where nothing
        // is found. `first` falls each time, so the loop ends.
        const auto began =
            sql_.value(rc,
                       "SELECT min(began) FROM runs WHERE fileSpace = ?1 AND (user = ?2 OR ?2 = "
                       "'*') AND began <= ?3 AND coalesce(ended, ?4) > ?3 AND "
                       "coalesce(ended, ?4) - began <= ?5",
                       fileSpace_, user_, first, now, longest);
        if (!began) break;
        first = *began - 1;
    }
    if (rc.failed()) return rc;
    // Three parts, and a run may come from more than one. HAVING keeps a name with a single ended
    // run from coming twice out of the last two. Beside a lone min or max, SQLite takes began from
    // the same row.
    SqlRows rows = sql_.query(
        "SELECT name, began, coalesce(ended, 0) FROM runs WHERE fileSpace = ?1 AND (user = ?2 OR ?2 = '*') "
        "AND "
        "began <= ?3 AND (ended IS NULL OR ended > ?4 AND ended - began <= ?5) UNION ALL "
        "SELECT name, began, min(ended) FROM runs WHERE fileSpace = ?1 AND (user IN (?2, '*') OR ?2 = '*') "
        "AND "
        "ended <= ?3 GROUP BY name UNION ALL "
        "SELECT name, began, max(ended) FROM runs WHERE fileSpace = ?1 AND (user IN (?2, '*') OR ?2 = '*') "
        "AND ended <= ?3 GROUP BY name HAVING count(*) > 1",
        fileSpace_, user_, moment, first, longest);
    while (rows.next()) {
        Run& run = runs.emplace_back();
        rows.read(run.name, run.began, run.ended);
    }
    return rows.result();
}

}  // namespace zar
