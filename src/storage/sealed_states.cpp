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
// Members of groups come and go with these.
class States {
public:
    void add(std::uint32_t fileSpace) { made_.try_emplace(fileSpace); }
    Rc find(SqlDatabase& sql) {
        for (auto& [id, state] : made_)
            if (const Rc rc = state.digest.DigestInit(); rc.failed()) return rc;
        if (made_.empty()) return {};
        SqlRows rows = sql.query(
            "SELECT d.fileSpace, d.path, v.name, v.owner, v.info, v.id, v.type FROM versions v "
            "CROSS JOIN directories d ON d.id = v.directory "
            "WHERE v.ended IS NULL AND v.flags & ? = 0 AND d.repository = ? ORDER BY v.id",
            StoredVersion::isLeader | StoredVersion::isMember, Repository::backup);
        while (rows.next()) {
            const auto state = made_.find(rows.number<std::uint32_t>(0));
            if (state == made_.end()) continue;
            for (int column = 1; column < 5; ++column) state->second.add(rows.bytes(column));
            if (const Rc rc =
                    state->second.endRow(rows.number<std::uint64_t>(5), rows.number<std::uint8_t>(6));
                rc.failed())
                return rc;
        }
        return rows.result();
    }
    Rc take(std::uint32_t fileSpace, std::uint64_t& value) {
        State& state = made_.at(fileSpace);
        Sha256Value all;
        if (const Rc rc = state.digest.DigestData(std::exchange(state.rows, {})); rc.failed()) return rc;
        if (const Rc rc = state.digest.DigestFinal(all); rc.failed()) return rc;
        value = std::max<std::uint64_t>(ByteReader(all).u64(), 1);
        return {};
    }

private:
    struct State {
        Digest digest{DigestType::sha256};
        std::vector<std::uint8_t> rows;  // not in the digest yet

        void add(ByteView field) {
            std::array<std::uint8_t, 4> size;
            ByteWriter(size).u32(static_cast<std::uint32_t>(field.size()));
            rows.insert(rows.end(), size.begin(), size.end());
            rows.insert(rows.end(), field.begin(), field.end());
        }
        Rc endRow(std::uint64_t id, std::uint8_t type) {
            constexpr std::size_t worthADigest = 64 << 10;
            std::array<std::uint8_t, 9> numbers;
            ByteWriter writer(numbers);
            writer.u64(id);
            writer.u8(type);
            rows.insert(rows.end(), numbers.begin(), numbers.end());
            if (rows.size() < worthADigest) return {};
            const Rc rc = digest.DigestData(rows);
            rows.clear();
            return rc;
        }
    };
    std::map<std::uint32_t, State> made_;
};

}  // namespace

Rc findNotes(ObjectCatalogue& catalogue, const std::vector<Secret>& keys, CompareStates compare,
             std::vector<FoundNote>& found) {
    const SqlMoment moment(catalogue.sql());  // somebody may begin to change something
    std::vector<ServedFileSpace> served;
    if (const Rc rc = findFileSpaces(catalogue, served); rc.failed()) return rc;
    States states;
    std::map<std::uint32_t, std::size_t> compared;  // places in `found`
    for (ServedFileSpace& one : served) {
        std::optional<SealedNote> note = openNote(one.info, one.place(), amongKeys(keys));
        if (compare == CompareStates::yes && note && note->state != 0) {
            states.add(one.id);
            compared.emplace(one.id, found.size());
        }
        found.push_back({one.id, std::move(one.node), std::move(one.name), std::move(note)});
    }
    if (const Rc rc = states.find(catalogue.sql()); rc.failed()) return rc;
    for (const auto& [fileSpace, place] : compared) {
        std::uint64_t state = 0;
        if (const Rc rc = states.take(fileSpace, state); rc.failed()) return rc;
        found[place].isChanged = state != found[place].note->state;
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
    States states;
    if (how == NewStates::asTheyAre)
        for (const ServedFileSpace& one : noted) states.add(one.id);
    if (const Rc rc = states.find(catalogue.sql()); rc.failed()) return rc;
    SqlTransaction transaction(catalogue.sql());
    Rc rc = transaction.begun();
    for (ServedFileSpace& one : noted) {
        std::uint64_t state = 0;
        const std::vector<std::uint8_t> before = one.info;
        if (rc.ok() && how == NewStates::asTheyAre) rc = states.take(one.id, state);
        if (rc.ok()) rc = sealState(state, one.place(), find, one.info);
        if (rc.ok())
            rc = catalogue.sql().run("UPDATE fileSpaces SET info = ? WHERE id = ? AND info = ?",
                                     ByteView(one.info), one.id, ByteView(before));
    }
    return rc.ok() ? transaction.commit() : rc;
}

}  // namespace zar
