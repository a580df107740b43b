#include "storage/catalogue/groups_in_use.h"

#include <algorithm>

#include "storage/catalogue/sqlite.h"

namespace zar {
namespace {

constexpr Seconds longestSilence = 60 * 60;

}  // namespace

// Later dates are those of a clock that was wrong.
Rc GroupsInUse::read(SqlDatabase& sql, Seconds now) {
    leaders_.clear();
    SqlRows rows = sql.query("SELECT DISTINCT leader FROM groupsInUse WHERE until BETWEEN ? AND ?", now,
                             now + 2 * longestSilence);
    while (rows.next()) leaders_.push_back(rows.number<std::uint64_t>(0));
    return rows.result();
}

bool GroupsInUse::has(std::uint64_t leader) const {
    return std::ranges::find(leaders_, leader) != leaders_.end();
}

bool GroupsInUse::concerns(SqlDatabase& sql, std::uint64_t version, Rc& rc) const {
    if (empty()) return false;
    SqlRows above = sql.query(
        "WITH RECURSIVE above(id) AS (VALUES(?) UNION SELECT m.leader FROM members m JOIN above a ON "
        "m.member = a.id) SELECT id FROM above",
        version);
    bool found = false;
    while (!found && above.next()) found = has(above.number<std::uint64_t>(0));
    rc = above.result();
    return found;
}

bool GroupsInUse::areIn(SqlDatabase& sql, std::uint32_t fileSpace, Rc& rc) const {
    for (const std::uint64_t leader : leaders_) {
        const auto place = sql.value(
            rc, "SELECT d.fileSpace FROM versions v JOIN directories d ON d.id = v.directory WHERE v.id = ?",
            leader);
        if (rc.failed() || place == fileSpace) return rc.ok();
    }
    return false;
}

Rc GroupsInUse::use(SqlDatabase& sql, std::uint64_t leader, std::uint64_t reader, Seconds now) {
    SqlTransaction transaction(sql);
    Rc rc = transaction.begun();
    if (rc.ok()) rc = sql.run("DELETE FROM groupsInUse WHERE until < ?", now);
    if (rc.ok())
        rc = sql.run(
            "INSERT OR REPLACE INTO groupsInUse WITH RECURSIVE above(id) AS (VALUES(?) UNION SELECT m.leader "
            "FROM members m JOIN above a ON m.member = a.id) SELECT id, ?, ? FROM above",
            leader, reader, now + longestSilence);
    return rc.ok() ? transaction.commit() : rc;
}

Rc GroupsInUse::release(SqlDatabase& sql, std::uint64_t reader) {
    return sql.run("DELETE FROM groupsInUse WHERE reader = ?", reader);
}

}  // namespace zar
