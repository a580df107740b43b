/*
 * Keeps for unfinished restores what they would otherwise lose to later changes. read() loads
 * their moments; need(), keepName(), noteEmptied() and keepAttributes() then compare versions with
 * them. The notes go to the tables removedLater, emptiedLater and formerAttributes, and forget()
 * clears those that are older than every restore. Versions, ends and moments are all counted in
 * the numbers that versions get, so comparing them needs no clock. The keeping methods copy from
 * the present rows and must therefore run before the change itself.
 */
#include "storage/catalogue/restore_moments.h"

#include <algorithm>

#include "base/codes.h"
#include "storage/catalogue/sqlite.h"

namespace zar {

Rc RestoreMoments::read(SqlDatabase& sql, Seconds now) {
    moments_.clear();
    // A firstLater of 0 means that the moment is unknown, and nothing can be kept for it. A
    // restore that was touched exactly a week ago still counts.
    SqlRows rows = sql.query(
        "SELECT fileSpace, started, firstLater FROM restores WHERE firstLater <> 0 AND touched >= ?",
        now - longestRestore);
    while (rows.next())
        moments_.push_back({rows.number<std::uint32_t>(0), rows.number(1), rows.number<std::uint64_t>(2)});
    return rows.result();
}

bool RestoreMoments::concern(std::uint32_t fileSpace) const {
    return std::ranges::find(moments_, fileSpace, &RestoreMoment::fileSpace) != moments_.end();
}

// With firstLater 100, version 40 that ended at 120 is needed: it was there at the beginning. Had
// it ended at 90, it was gone before, and version 105 came too late. An end at 100 itself counts
// as afterwards.
bool RestoreMoments::need(std::uint32_t fileSpace, std::uint64_t version, std::uint64_t endNumber) const {
    return std::ranges::any_of(moments_, [&](const RestoreMoment& moment) {
        return moment.fileSpace == fileSpace && version < moment.firstLater && endNumber >= moment.firstLater;
    });
}

Rc RestoreMoments::keepName(SqlDatabase& sql, std::uint32_t fileSpace, std::uint64_t version) const {
    if (!concern(fileSpace)) return {};
    Rc rc;
    // A version that has not ended yet is treated as if it ended now, with the number that the
    // next version gets.
    const auto ended = sql.value(rc,
                                 "SELECT CASE WHEN ended IS NULL THEN (SELECT value FROM facts WHERE name = "
                                 "'nextVersion') ELSE endNumber END FROM versions WHERE id = ?",
                                 version);
    // No value means that there is no such version or that the query failed; rc tells which.
    if (!ended || !need(fileSpace, version, static_cast<std::uint64_t>(*ended))) return rc;
    return sql.run(
        "INSERT OR REPLACE INTO removedLater SELECT id, directory, shortName, wholeName, type, mgmtClass, "
        "owner, info, inserted, ? FROM versions WHERE id = ?",
        *ended, version);
}

Rc RestoreMoments::noteEmptied(SqlDatabase& sql, std::uint32_t fileSpace) const {
    if (!concern(fileSpace)) return {};
    return sql.run(
        "INSERT OR REPLACE INTO emptiedLater SELECT ?, value FROM facts WHERE name = 'nextVersion'",
        fileSpace);
}

// Compares the moment with the number that noteEmptied() has stored. An equal one counts as
// emptied afterwards, since the number stays the same while no new version comes.
Rc RestoreMoments::checkNotEmptied(SqlDatabase& sql, const RestoreMoment& moment) {
    Rc rc;
    if (moment.firstLater == 0) return rc;  // nobody knows
    const auto emptied = sql.value(rc, "SELECT 1 FROM emptiedLater WHERE fileSpace = ? AND number >= ?",
                                   moment.fileSpace, moment.firstLater);
    return emptied ? rc::notFound : rc;
}

Rc RestoreMoments::keepAttributes(SqlDatabase& sql, std::uint32_t fileSpace, std::uint64_t version) const {
    // Unlike need(), this does not ask when the version ended. At worst attributes are kept that
    // no restore will ask for.
    const auto sees = [&](const RestoreMoment& moment) {
        return moment.fileSpace == fileSpace && version < moment.firstLater;
    };
    if (std::ranges::none_of(moments_, sees)) return {};
    // OR IGNORE lets a row stand that is already there, so a later change does not overwrite what
    // was kept first.
    return sql.run(
        "INSERT OR IGNORE INTO formerAttributes SELECT id, (SELECT value FROM facts WHERE name = "
        "'nextVersion'), owner, info FROM versions WHERE id = ?",
        version);
}

// Goes by the oldest moment in the table. It does not look at touched as read() does: a restore
// that has rested for long holds its notes until its row goes or gets a firstLater of 0.
Rc RestoreMoments::forget(SqlDatabase& sql) {
    Rc rc;
    const auto oldest = sql.value(rc, "SELECT min(firstLater) FROM restores WHERE firstLater <> 0");
    if (rc.ok() && !oldest) rc = sql.run("DELETE FROM formerAttributes");
    if (rc.ok() && !oldest) rc = sql.run("DELETE FROM emptiedLater");
    if (rc.ok() && !oldest) rc = sql.run("DELETE FROM removedLater");
    if (rc.failed() || !oldest) return rc;
    FirstFailure failure;
    // Only smaller numbers go. need() still wants an end that equals firstLater, so a row with the
    // oldest number itself has to stay.
    failure.note(sql.run("DELETE FROM formerAttributes WHERE until < ?", *oldest));
    failure.note(sql.run("DELETE FROM emptiedLater WHERE number < ?", *oldest));
    failure.note(sql.run("DELETE FROM removedLater WHERE endNumber < ?", *oldest));
    return failure.result();
}

Rc RestoreMoments::next(SqlDatabase& sql, RestoreMoment& moment) {
    Rc rc;
    // If the fact is missing, the moment becomes 0, which the other methods take as unknown.
    moment.firstLater = static_cast<std::uint64_t>(
        sql.value(rc, "SELECT value FROM facts WHERE name = 'nextVersion'").value_or(0));
    return rc;
}

Rc RestoreMoments::find(SqlDatabase& sql, std::int64_t node, Seconds name, std::uint64_t& firstLater) {
    Rc rc;
    firstLater = static_cast<std::uint64_t>(
        sql.value(rc, "SELECT firstLater FROM restores WHERE node = ? AND started = ?", node, name)
            .value_or(0));
    return rc;
}

// The earliest date wins: after 500, 300 and 400 the fact holds 300, and the later look begins
// early enough for all of them.
Rc RestoreMoments::noteKept(SqlDatabase& sql, Seconds ended) {
    return sql.run(
        "INSERT INTO facts VALUES('keptForRestores', ?1) ON CONFLICT(name) DO UPDATE SET value = min(value, "
        "?1)",
        ended);
}

// Reads the date and removes it. Both belong in one transaction: a date noted between them would
// be deleted unread. If the DELETE fails, since is already set.
Rc RestoreMoments::takeKept(SqlDatabase& sql, Seconds& since) {
    Rc rc;
    since = sql.value(rc, "SELECT value FROM facts WHERE name = 'keptForRestores'").value_or(0);
    return rc.ok() && since != 0 ? sql.run("DELETE FROM facts WHERE name = 'keptForRestores'") : rc;
}

}  // namespace zar
