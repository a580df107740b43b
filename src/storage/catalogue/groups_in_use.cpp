/*
 * Keeps in groupsInUse which groups somebody needs: readers, whose rows run out unless they are
 * renewed, and holds, which last until they are let go. Both enter the group together with all
 * leaders above it. read() loads the leaders in use, and has(), concerns() and areIn() answer from
 * that copy, so they don't notice later changes until it is called again.
 */
#include "storage/catalogue/groups_in_use.h"

#include <algorithm>
#include <limits>
#include <string>

#include "base/codes.h"
#include "reduction/digest.h"
#include "storage/catalogue/sqlite.h"

namespace zar {
namespace {

// How long a use lasts: a reader that needs the group for longer has to call use() again before.
constexpr Seconds longestSilence = 60 * 60;
constexpr Seconds withoutEnd = std::numeric_limits<Seconds>::max();

// Sessions have smaller numbers.
std::uint64_t numberOfHold(std::uint64_t number) {
    // Holds have bit 62, while numbers from readerOf() have bit 61 and never bit 62, so the two
    // can't meet. Higher bits of the given number are dropped.
    constexpr std::uint64_t held = std::uint64_t{1} << 62;
    return held | (number & (held - 1));
}

Rc checkOwner(SqlDatabase& sql, std::uint64_t leader, std::int64_t node) {
    Rc rc;
    const auto owner =
        sql.value(rc,
                  "SELECT f.node FROM versions v JOIN directories d ON d.id = v.directory JOIN "
                  "fileSpaces f ON f.id = d.fileSpace WHERE v.id = ?",
                  leader);
    // A version that isn't there has no owner, so it gives accessDenied too.
    return rc.failed() || owner == node ? rc : Rc(rc::accessDenied);
}

Rc insert(SqlDatabase& sql, std::uint64_t leader, std::uint64_t reader, Seconds until) {
    // If group 7 is a member of 9, both get a row. UNION drops ids that were already met, so the
    // search would end even if members formed a circle.
    return sql.run(
        "INSERT OR REPLACE INTO groupsInUse WITH RECURSIVE above(id) AS (VALUES(?) UNION SELECT m.leader "
        "FROM "
        "members m JOIN above a ON m.member = a.id) SELECT id, ?, ? FROM above",
        leader, reader, until);
}

}  // namespace

// The same node and number give the same reader each time, so letGo() can work it out again
// instead of looking it up.
std::uint64_t GroupsInUse::readerOf(std::int64_t node, std::uint64_t number) {
    constexpr std::uint64_t mark = std::uint64_t{1} << 61;
    return mark | (shortDigestOf(std::to_string(node) + ' ' + std::to_string(number)) & (mark - 1));
}

// Later dates are those of a clock that was wrong.
Rc GroupsInUse::read(SqlDatabase& sql, Seconds now) {
    leaders_.clear();
    // use() reaches one hour ahead, so a limit of two leaves room for a clock that was set back a
    // little. withoutEnd lies far beyond that and needs its own condition.
    return sql.list(leaders_,
                    "SELECT DISTINCT leader FROM groupsInUse WHERE until BETWEEN ? AND ? OR until = ?", now,
                    now + 2 * longestSilence, withoutEnd);
}

bool GroupsInUse::has(std::uint64_t leader) const {
    return std::ranges::find(leaders_, leader) != leaders_.end();
}

bool GroupsInUse::concerns(SqlDatabase& sql, std::uint64_t version, Rc& rc) const {
    // Saves the query when nothing is in use; rc stays as the caller had it.
    if (empty()) return false;
    SqlRows above = sql.query(
        "WITH RECURSIVE above(id) AS (VALUES(?) UNION SELECT m.leader FROM members m JOIN above a ON "
        "m.member = a.id) SELECT id FROM above",
        version);
    // The version itself is the first row, so it is also found when it is a leader in use.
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
        // A failure gives false as well, so rc has to be looked at first. A leader whose version
        // is gone has no place and is passed over.
        if (rc.failed() || place == fileSpace) return rc.ok();
    }
    return false;
}

Rc GroupsInUse::use(SqlDatabase& sql, std::uint64_t leader, std::uint64_t reader, Seconds now) {
    SqlTransaction transaction(sql);
    Rc rc = transaction.begun();
    // Rows that ran out are cleared along with each new use, and both are committed together or
    // not at all.
    if (rc.ok()) rc = sql.run("DELETE FROM groupsInUse WHERE until < ?", now);
    if (rc.ok()) rc = insert(sql, leader, reader, now + longestSilence);
    return rc.ok() ? transaction.commit() : rc;
}

Rc GroupsInUse::release(SqlDatabase& sql, std::uint64_t reader) {
    return sql.run("DELETE FROM groupsInUse WHERE reader = ?", reader);
}

Rc GroupsInUse::hold(SqlDatabase& sql, std::uint64_t leader, std::int64_t node, std::uint64_t number) {
    const Rc rc = checkOwner(sql, leader, node);
    return rc.ok() ? insert(sql, leader, numberOfHold(number), withoutEnd) : rc;
}

Rc GroupsInUse::letGo(SqlDatabase& sql, std::uint64_t leader, std::int64_t node, std::uint64_t number) {
    // Comes before the check of the owner: the number is made from the node itself, and a reader
    // is released even if the version is gone and checkOwner() refuses.
    if (const Rc rc = release(sql, readerOf(node, number)); rc.failed()) return rc;
    const Rc rc = checkOwner(sql, leader, node);
    if (rc.failed()) return rc;
    // Another node may have the same number, or guess it.
    return sql.run(
        "DELETE FROM groupsInUse WHERE reader = ?1 AND coalesce((SELECT f.node FROM versions v JOIN "
        "directories d ON d.id = v.directory JOIN fileSpaces f ON f.id = d.fileSpace WHERE v.id = "
        "groupsInUse.leader), ?2) = ?2",
        numberOfHold(number), node);
}

Rc GroupsInUse::list(SqlDatabase& sql, Seconds now, std::vector<GroupUse>& uses) {
    SqlRows rows = sql.query(
        "SELECT d.fileSpace, v.inserted, max(u.until) FROM groupsInUse u JOIN versions v ON v.id = u.leader "
        "JOIN directories d ON d.id = v.directory WHERE u.until BETWEEN ? AND ? OR u.until = ? "
        "GROUP BY v.id ORDER BY v.inserted",
        now, now + 2 * longestSilence, withoutEnd);
    while (rows.next()) {
        const Seconds until = rows.number(2);
        // withoutEnd is the greatest value, so one hold outweighs all readers in max(), and the
        // group is listed with 0 for no end.
        uses.push_back({rows.number<std::uint32_t>(0), rows.number(1), until == withoutEnd ? 0 : until});
    }
    return rows.result();
}

Rc GroupsInUse::letGoAll(SqlDatabase& sql, std::uint32_t fileSpace) {
    // Finds the rows through their versions, so it has to run while these are still in the
    // catalogue.
    return sql.run(
        "DELETE FROM groupsInUse WHERE leader IN (SELECT v.id FROM versions v JOIN directories d ON d.id = "
        "v.directory WHERE d.fileSpace = ?)",
        fileSpace);
}

}  // namespace zar
