#include "storage/sealed_states.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "platform/text/text.h"
#include "reduction/digest.h"
#include "storage/catalogue/row_sum.h"
#include "wire/codes.h"

namespace zar {
namespace {

struct ServedFileSpace {
    std::uint32_t id = 0;
    std::u16string node, name;
    std::vector<std::uint8_t> info;
    NotePlace place() const { return {node, name}; }
    // As "\\PC1\C$". Those of databases, the system state and machines are named otherwise.
    bool isDrive() const {
        const std::u16string_view whole = name;
        return whole.starts_with(u"\\\\") && whole.find(u'\\', 2) == whole.rfind(u'\\');
    }
};

Rc findFileSpaces(ObjectCatalogue& catalogue, std::vector<ServedFileSpace>& found) {
    SqlRows rows = catalogue.sql().query(
        "SELECT f.id, n.name, f.name, f.info FROM fileSpaces f JOIN nodes n ON n.id = f.node ORDER BY f.id");
    while (rows.next())
        found.push_back({rows.number<std::uint32_t>(0), toUtf16(rows.text(1)), nameText(rows.bytes(2)),
                         copied(rows.bytes(3))});
    return rows.result();
}

// Of numbers, names, owners and attributes of all that exists. It is found as restores find it
// (object_query.cpp), also where rows have what no program writes, as an end that is still to come: what
// these don't see is not there. Members of groups come and go with these. Files and folders of a drive are
// none, whatever is written there.
Rc readAll(SqlDatabase& sql, const ServedFileSpace& fileSpace, RowSum& sum) {
    SqlRows rows = sql.query(
        "SELECT summed(x'', 1, v.id, v.type, v.name, v.owner, v.info, d.path) FROM directories d "
        "CROSS JOIN versions v ON v.directory = d.id AND v.shortName >= x'' "
        "WHERE d.fileSpace = ? AND d.repository = ? AND d.path >= x'' "
        "AND (ifnull(CAST(v.ended AS INTEGER), 0) = 0 "
        "OR v.endNumber >= (SELECT value FROM facts WHERE name = 'nextVersion')) "
        "AND (v.flags & ? = 0 OR (? AND v.type & 255 IN (?, ?, ?) AND (v.flags & ? = 0 OR NOT EXISTS "
        "(SELECT 1 FROM members m WHERE m.member = v.id AND m.type <> ?))))",
        fileSpace.id, Repository::backup, StoredVersion::isLeader | StoredVersion::isMember,
        fileSpace.isDrive(), ObjType::file, ObjType::directory, ObjType::wildcard, StoredVersion::isMember,
        groupType::delta);
    while (rows.next()) sum.add(RowSum(rows.bytes(0)));
    return rows.result();
}

// Of the differences that are the newest versions of files (deltas.cpp): they are members, which neither
// readAll nor the carried sums know. Nothing where no version ever was one. They are found as restores do, by
// what ties them to their base.
Rc readDeltas(SqlDatabase& sql, const ServedFileSpace& fileSpace, std::optional<RowSum>& sum) {
    if (!fileSpace.isDrive()) return {};
    SqlRows rows = sql.query(
        "SELECT CASE WHEN (ifnull(CAST(v.ended AS INTEGER), 0) = 0 "
        "OR v.endNumber >= (SELECT value FROM facts WHERE name = 'nextVersion')) "
        "AND v.shortName >= x'' AND d.path >= x'' "
        "AND NOT EXISTS (SELECT 1 FROM members o WHERE o.member = v.id AND o.type <> ?1) "
        "THEN summed(x'', 1, v.id, v.type, v.name, v.owner, v.info, d.path) ELSE x'' END "
        "FROM members m CROSS JOIN versions v ON v.id = m.member CROSS JOIN directories d ON d.id = "
        "v.directory WHERE m.type & 255 = ?1 AND d.fileSpace = ?2 AND d.repository = ?3",
        groupType::delta, fileSpace.id, Repository::backup);
    while (rows.next()) {
        if (!sum) sum.emplace();
        sum->add(RowSum(rows.bytes(0)));
    }
    return rows.result();
}

// As each change has carried it on, where that is known and reading all takes too long.
Rc findSum(SqlDatabase& sql, const ServedFileSpace& fileSpace, bool reads, RowSum& sum) {
    {
        SqlRows known = sql.query("SELECT sum FROM sums WHERE fileSpace = ?", fileSpace.id);
        if (!reads && known.next()) {
            sum = RowSum(known.bytes(0));
            return {};
        }
        if (known.result().failed()) return known.result();
    }
    return readAll(sql, fileSpace, sum);
}

// They are counted: who has changed them can write any number beside them.
Rc hasAtMost(SqlDatabase& sql, CompareStates versions, bool& has) {
    Rc rc;
    has = versions == CompareStates::all ||
          (versions != CompareStates::no &&
           !sql.value(rc, "SELECT 1 FROM versions LIMIT 1 OFFSET ?", static_cast<std::uint64_t>(versions)));
    return rc;
}

struct FoundState {
    RowSum sum;
    std::optional<RowSum> deltas;

    std::uint64_t number() const {
        std::string text;
        const auto add = [&](ByteView bytes) { text.append(bytes.begin(), bytes.end()); };
        add(sum.bytes());
        if (deltas) add(deltas->bytes());
        return std::max<std::uint64_t>(shortDigestOf(text), 1);
    }
    // Deltas that have expired since are no change. A state without any is of a time when there were none, or
    // of a program that did not count them: one with them never looks like it.
    bool is(std::uint64_t state) const {
        return state == FoundState{sum, {}}.number() ||
               state == FoundState{sum, deltas.value_or(RowSum())}.number();
    }
};

Rc findState(SqlDatabase& sql, const ServedFileSpace& fileSpace, bool reads, FoundState& state) {
    const Rc rc = findSum(sql, fileSpace, reads, state.sum);
    return rc.ok() ? readDeltas(sql, fileSpace, state.deltas) : rc;
}

}  // namespace

Rc findNotes(ObjectCatalogue& catalogue, const std::vector<Secret>& keys, CompareStates compare,
             std::vector<FoundNote>& found) {
    const SqlMoment moment(catalogue.sql());  // somebody may begin to change something
    std::vector<ServedFileSpace> served;
    if (const Rc rc = findFileSpaces(catalogue, served); rc.failed()) return rc;
    bool reads = false;
    if (const Rc rc = hasAtMost(catalogue.sql(), compare, reads); rc.failed()) return rc;
    Rc rc;
    const auto keyless = static_cast<std::uint32_t>(
        catalogue.sql().value(rc, "SELECT value FROM facts WHERE name = 'keyless'").value_or(0));
    if (rc.failed()) return rc;
    for (ServedFileSpace& one : served) {
        std::optional<SealedNote> note = openNote(one.info, one.place(), amongKeys(keys));
        bool isChanged = false;
        if (compare != CompareStates::no && note && note->state != 0) {
            FoundState state;
            if (rc = findState(catalogue.sql(), one, reads, state); rc.failed()) return rc;
            isChanged = !state.is(note->state);
        }
        const bool isClosed = !note && hasState(one.info);
        const std::uint32_t unknownKey = isChanged ? keyless
                                         : note    ? 0
                                                   : unknownKeyOf(one.info, amongKeys(keys));
        found.push_back({one.id, std::move(one.node), std::move(one.name), std::move(note), isClosed,
                         isChanged, unknownKey});
    }
    return {};
}

Rc putStates(ObjectCatalogue& catalogue, const std::vector<Secret>& keys, NewStates how,
             std::uint32_t keyless) {
    SqlDatabase& sql = catalogue.sql();
    if (keyless != 0)
        if (const Rc rc = sql.run("INSERT OR REPLACE INTO facts VALUES('keyless', ?)", keyless); rc.failed())
            return rc;
    std::vector<ServedFileSpace> noted;
    const FindSealingKey find = amongKeys(keys);
    if (const Rc rc = findFileSpaces(catalogue, noted); rc.failed()) return rc;
    std::erase_if(noted, [&](const ServedFileSpace& one) {
        const std::optional<SealedNote> note = openNote(one.info, one.place(), find);
        return !note || (how == NewStates::unknown && note->state == 0);
    });
    if (noted.empty()) return {};
    SqlTransaction transaction(sql);
    Rc rc = transaction.begun();
    if (rc.ok() && how == NewStates::asTheyAre) rc = sql.run("DELETE FROM facts WHERE name = 'keyless'");
    for (ServedFileSpace& one : noted) {
        const std::vector<std::uint8_t> before = one.info;
        std::uint64_t number = 0;
        if (rc.ok() && how == NewStates::believed)
            rc = sql.run("DELETE FROM sums WHERE fileSpace = ?", one.id);
        if (FoundState state; rc.ok() && how == NewStates::asTheyAre) {
            rc = findState(sql, one, false, state);
            if (rc.ok()) rc = sql.run("INSERT OR IGNORE INTO sums VALUES(?, ?)", one.id, state.sum.bytes());
            number = state.number();
        }
        if (rc.ok()) rc = sealState(number, one.place(), find, one.info);
        if (rc.ok())
            rc = sql.run("UPDATE fileSpaces SET info = ? WHERE id = ? AND info = ?", ByteView(one.info),
                         one.id, ByteView(before));
    }
    return rc.ok() ? transaction.commit() : rc;
}

}  // namespace zar
