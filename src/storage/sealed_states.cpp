#include "storage/sealed_states.h"

#include <algorithm>
#include <array>
#include <map>
#include <optional>
#include <utility>

#include "base/codes.h"
#include "platform/text/text.h"
#include "reduction/digest.h"
#include "wire/codes.h"

namespace zar {
namespace {

constexpr std::int64_t mostNumbers = 40'000;  // of versions: these take 20 ms

struct ServedFileSpace {
    std::uint32_t id = 0;
    std::u16string node, name;
    std::vector<std::uint8_t> info;
    NotePlace place() const { return {node, name}; }
};

Rc findFileSpaces(ObjectCatalogue& catalogue, std::vector<ServedFileSpace>& found) {
    SqlRows rows = catalogue.sql().query(
        "SELECT f.id, n.name, f.name, f.info FROM fileSpaces f JOIN nodes n ON n.id = f.node ORDER BY f.id");
    while (rows.next())
        found.push_back({rows.number<std::uint32_t>(0), toUtf16(rows.text(1)), nameText(rows.bytes(2)),
                         copied(rows.bytes(3))});
    return rows.result();
}

// A digest of numbers, names, owners and attributes of all that exists, in the order in which it was stored.
// It is found as restores find it (object_query.cpp): what these don't see is not there. Members of groups
// come and go with these.
class StateOf {
public:
    Rc find(SqlDatabase& sql, std::uint32_t fileSpace, std::uint64_t& state) {
        if (const Rc rc = digest_.DigestInit(); rc.failed()) return rc;
        SqlRows rows = sql.query(
            "SELECT d.path, v.name, v.owner, v.info, v.id, v.type FROM directories d "
            "CROSS JOIN versions v ON v.directory = d.id AND v.shortName >= x'' "
            "WHERE d.fileSpace = ? AND d.repository = ? AND d.path >= x'' AND v.ended IS NULL "
            "AND v.flags & ? = 0 ORDER BY v.id",
            fileSpace, Repository::backup, StoredVersion::isLeader | StoredVersion::isMember);
        while (rows.next()) {
            for (int column = 0; column < 4; ++column) add(rows.bytes(column));
            if (const Rc rc = endRow(rows.number<std::uint64_t>(4), rows.number<std::uint8_t>(5));
                rc.failed())
                return rc;
        }
        if (rows.result().failed()) return rows.result();
        Sha256Value all;
        if (const Rc rc = digest_.DigestData(rows_); rc.failed()) return rc;
        if (const Rc rc = digest_.DigestFinal(all); rc.failed()) return rc;
        state = std::max<std::uint64_t>(ByteReader(all).u64(), 1);
        return {};
    }

private:
    void add(ByteView field) {
        std::array<std::uint8_t, 4> size;
        ByteWriter(size).u32(static_cast<std::uint32_t>(field.size()));
        rows_.insert(rows_.end(), size.begin(), size.end());
        rows_.insert(rows_.end(), field.begin(), field.end());
    }
    Rc endRow(std::uint64_t id, std::uint8_t type) {
        constexpr std::size_t worthADigest = 64 << 10;
        std::array<std::uint8_t, 9> numbers;
        ByteWriter writer(numbers);
        writer.u64(id);
        writer.u8(type);
        rows_.insert(rows_.end(), numbers.begin(), numbers.end());
        if (rows_.size() < worthADigest) return {};
        const Rc rc = digest_.DigestData(rows_);
        rows_.clear();
        return rc;
    }

    Digest digest_{DigestType::sha256};
    std::vector<std::uint8_t> rows_;  // not in the digest yet
};

}  // namespace

Rc findNotes(ObjectCatalogue& catalogue, const std::vector<Secret>& keys, CompareStates compare,
             std::vector<FoundNote>& found) {
    const SqlMoment moment(catalogue.sql());  // somebody may begin to change something
    std::vector<ServedFileSpace> served;
    if (const Rc rc = findFileSpaces(catalogue, served); rc.failed()) return rc;
    for (ServedFileSpace& one : served) {
        std::optional<SealedNote> note = openNote(one.info, one.place(), amongKeys(keys));
        bool isChanged = false;
        if (compare == CompareStates::yes && note && note->state != 0) {
            std::uint64_t state = 0;
            if (const Rc rc = StateOf().find(catalogue.sql(), one.id, state); rc.failed()) return rc;
            isChanged = state != note->state;
        }
        const bool isClosed = !note && hasState(one.info);
        found.push_back(
            {one.id, std::move(one.node), std::move(one.name), std::move(note), isClosed, isChanged});
    }
    return {};
}

Rc putStates(ObjectCatalogue& catalogue, const std::vector<Secret>& keys, NewStates how) {
    std::vector<ServedFileSpace> noted;
    const FindSealingKey find = amongKeys(keys);
    Rc asked;
    if (how == NewStates::asTheyAre &&
        catalogue.sql().value(asked, "SELECT value FROM facts WHERE name = 'nextVersion'") > mostNumbers)
        how = NewStates::unknown;
    if (asked.failed()) return asked;
    if (const Rc rc = findFileSpaces(catalogue, noted); rc.failed()) return rc;
    std::erase_if(noted, [&](const ServedFileSpace& one) {
        const std::optional<SealedNote> note = openNote(one.info, one.place(), find);
        return !note || (how == NewStates::unknown && note->state == 0);
    });
    if (noted.empty()) return {};
    std::map<std::uint32_t, std::uint64_t> states;
    if (how == NewStates::asTheyAre)
        for (const ServedFileSpace& one : noted)
            if (const Rc rc = StateOf().find(catalogue.sql(), one.id, states[one.id]); rc.failed()) return rc;
    SqlTransaction transaction(catalogue.sql());
    Rc rc = transaction.begun();
    for (ServedFileSpace& one : noted) {
        const std::vector<std::uint8_t> before = one.info;
        if (rc.ok()) rc = sealState(states[one.id], one.place(), find, one.info);
        if (rc.ok())
            rc = catalogue.sql().run("UPDATE fileSpaces SET info = ? WHERE id = ? AND info = ?",
                                     ByteView(one.info), one.id, ByteView(before));
    }
    return rc.ok() ? transaction.commit() : rc;
}

}  // namespace zar
