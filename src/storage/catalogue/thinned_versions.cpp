/*
 * Remembers in the table thinned from when to when removed versions of a file were active, and
 * finds the files that had such a version at a moment. note and forgetFileOf look the file up by
 * the version's row, so they must run before that is deleted. When removeOldest drops rows, it
 * leaves the fact thinnedUntil, by which find knows that its answer may lack some.
 */
#include "storage/catalogue/thinned_versions.h"

#include <algorithm>

#include "wire/name_pattern.h"

namespace zar {

Rc ThinnedVersions::note(std::uint64_t version) {
    // A span that ends just when this version was inserted grows: 10 to 20 and a version of 20 to
    // 30 become 10 to 30. If the newer version came first, the two would not be joined.
    const Rc rc = sql_.run(
        "UPDATE thinned SET ended = v.ended FROM (SELECT directory, wholeName AS name, inserted, ended FROM "
        "versions "
        "WHERE id = ?) v WHERE thinned.directory = v.directory AND thinned.name = v.name "
        "AND thinned.ended = v.inserted",
        version);
    // changes() tells of the latest statement, so it is asked before another one runs. Zero means
    // that no span grew, and the version gets a row of its own.
    if (rc.failed() || sql_.changes() != 0) return rc;
    return sql_.run(
        "INSERT OR REPLACE INTO thinned SELECT directory, wholeName, inserted, ended FROM versions WHERE id "
        "= ?",
        version);
}

Rc ThinnedVersions::forgetFileOf(std::uint64_t version) {
    return sql_.run(
        "DELETE FROM thinned WHERE (directory, name) = (SELECT directory, wholeName FROM versions WHERE id = "
        "?)",
        version);
}

Rc ThinnedVersions::move(std::int64_t fromDirectory, ByteView fromName, std::int64_t directory,
                         ByteView name) {
    return sql_.run("UPDATE OR REPLACE thinned SET directory = ?, name = ? WHERE directory = ? AND name = ?",
                    directory, name, fromDirectory, fromName);
}

Rc ThinnedVersions::removeOldest(std::int64_t most) {
    Rc rc;
    const std::int64_t count = sql_.value(rc, "SELECT count(*) FROM thinned").value_or(0);
    if (rc.failed() || count <= most) return rc;
    // A tenth more, so that it is long until the next time.
    const auto until =
        sql_.value(rc, "SELECT ended FROM thinned ORDER BY ended LIMIT 1 OFFSET ?", count - most + most / 10);
    // With 1,050,000 rows and a limit of 1,000,000 the offset is 150,000. That row and all that
    // ended no later go, so at most 899,999 stay.
    if (rc.failed() || !until) return rc;
    // Fact and deletion belong together: without the fact, find would pass off a list with gaps as
    // whole.
    SqlTransaction transaction(sql_);
    rc = transaction.begun();
    if (rc.ok()) rc = sql_.run("INSERT OR REPLACE INTO facts VALUES('thinnedUntil', ?)", *until);
    if (rc.ok()) rc = sql_.run("DELETE FROM thinned WHERE ended <= ?", *until);
    return rc.ok() ? transaction.commit() : rc;
}

Rc ThinnedVersions::find(const ObjectFilter& filter, std::vector<File>& files) {
    constexpr std::size_t most = 10'000;
    const NamePattern path(filter.hl), name(filter.ll);
    Rc rc;
    // The rows dropped had ended by thinnedUntil, and a row counts here only if it ended after
    // `filter.at`. So they matter only where thinnedUntil is the later one.
    const auto forgotten =
        sql_.value(rc, "SELECT 1 FROM facts WHERE name = 'thinnedUntil' AND value > ?", filter.at);
    if (rc.failed()) return rc;
    bool areMore = forgotten.has_value();
    SqlRows rows = sql_.query(
        "SELECT d.path, t.name FROM directories d CROSS JOIN thinned t ON t.directory = d.id "
        "WHERE d.fileSpace = ? AND d.repository = ? AND d.path >= ? AND t.inserted <= ? AND t.ended > ? "
        "ORDER BY d.path, t.name",
        filter.fileSpace, Repository::backup, path.prefix(), filter.at, filter.at);
    while (rows.next()) {
        const ByteView hl = rows.bytes(0), ll = rows.bytes(1);
        // Rows come sorted by path, starting at the prefix, so no later one can have it once it is
        // missing.
        if (!std::ranges::equal(hl.first(std::min(hl.size(), path.prefix().size())), path.prefix())) break;
        if (!path.matches(hl) || !name.matches(ll)) continue;
        // The match after the 10,000th is not added; it only shows that there are more.
        if (areMore |= files.size() == most; files.size() == most) break;
        files.push_back({copied(hl), copied(ll)});
    }
    if (areMore) files.emplace_back();
    return rows.result();
}

}  // namespace zar
