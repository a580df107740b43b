#include "storage/catalogue/restore_moments.h"

#include <algorithm>

#include "storage/catalogue/sqlite.h"

namespace zar {
namespace {

// Dates further ahead are those of a clock that was wrong.
constexpr Seconds farAhead = 60 * 60;

}  // namespace

Rc RestoreMoments::read(SqlDatabase& sql, Seconds now) {
    moments_.clear();
    SqlRows rows = sql.query(
        "SELECT fileSpace, started, firstLater FROM restores WHERE firstLater <> 0 AND touched >= ?",
        now - longestRestore);
    while (rows.next())
        moments_.push_back({rows.number<std::uint32_t>(0), rows.number(1), rows.number<std::uint64_t>(2)});
    return rows.result();
}

Seconds RestoreMoments::dateOfChanges(Seconds now) const {
    Seconds date = now;
    for (const RestoreMoment& moment : moments_)
        if (moment.time < now + farAhead) date = std::max(date, moment.time + 1);
    return date;
}

bool RestoreMoments::need(std::uint32_t fileSpace, std::uint64_t version, Seconds ended) const {
    return std::ranges::any_of(moments_, [&](const RestoreMoment& moment) {
        return moment.fileSpace == fileSpace && moment.needs(version, ended);
    });
}

Rc RestoreMoments::keepAttributes(SqlDatabase& sql, std::uint32_t fileSpace, std::uint64_t version) const {
    const auto sees = [&](const RestoreMoment& moment) {
        return moment.fileSpace == fileSpace && version < moment.firstLater;
    };
    if (std::ranges::none_of(moments_, sees)) return {};
    return sql.run(
        "INSERT OR IGNORE INTO formerAttributes SELECT id, (SELECT value FROM facts WHERE name = "
        "'nextVersion'), owner, info FROM versions WHERE id = ?",
        version);
}

Rc RestoreMoments::forgetAttributes(SqlDatabase& sql) {
    return sql.run("DELETE FROM formerAttributes WHERE NOT EXISTS (SELECT 1 FROM restores)");
}

Rc RestoreMoments::next(SqlDatabase& sql, Seconds now, RestoreMoment& moment) {
    Rc rc;
    moment.time = std::max(
        now, sql.value(rc, "SELECT max(ended) FROM versions WHERE ended <= ?", now + farAhead).value_or(0));
    if (rc.failed()) return rc;
    moment.firstLater = static_cast<std::uint64_t>(
        sql.value(rc, "SELECT value FROM facts WHERE name = 'nextVersion'").value_or(0));
    return rc;
}

Rc RestoreMoments::find(SqlDatabase& sql, Seconds time, std::uint64_t& firstLater) {
    Rc rc;
    firstLater = static_cast<std::uint64_t>(
        sql.value(rc, "SELECT max(firstLater) FROM restores WHERE started = ?", time).value_or(0));
    return rc;
}

Rc RestoreMoments::noteKept(SqlDatabase& sql, Seconds ended) {
    return sql.run(
        "INSERT INTO facts VALUES('keptForRestores', ?1) ON CONFLICT(name) DO UPDATE SET value = min(value, "
        "?1)",
        ended);
}

Rc RestoreMoments::takeKept(SqlDatabase& sql, Seconds& since) {
    Rc rc;
    since = sql.value(rc, "SELECT value FROM facts WHERE name = 'keptForRestores'").value_or(0);
    return rc.ok() && since != 0 ? sql.run("DELETE FROM facts WHERE name = 'keptForRestores'") : rc;
}

}  // namespace zar
