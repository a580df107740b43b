/*
 * Turns what a transaction has changed into a run of facts for the container, and puts told table
 * rows back into a catalogue. While the transaction works, facts are appended at once, but of
 * table rows only table and key are noted. finish() then reads those rows as they stand at the end
 * and packs everything, so facts() has the new bytes only after it succeeds. On the way back,
 * replaceToldRows() decodes with bindValue() what putRow() encoded: the two must change together.
 */
#include "storage/containers/description.h"

#include <algorithm>
#include <array>
#include <map>
#include <mutex>
#include <string>

#include "base/codes.h"
#include "localdb/codes.h"
#include "platform/text/text_bytes.h"

namespace zar {
namespace {

// --- Statements for each table. SqlDatabase knows them by their address: they stay for ever. ---

struct Statements {
    std::string select, remove, removeLost;
};

// Built once, on the first call. The table's number is the index, so Told and toldTables must keep
// the same order.
const Statements& statementsFor(Told table) {
    static const auto all = [] {
        std::array<Statements, std::size(toldTables)> made;
        for (std::size_t i = 0; i < made.size(); ++i) {
            const std::string name = toldTables[i].name,
                              where = std::string(" WHERE ") + toldTables[i].key + " = ?";
            made[i] = {
                "SELECT * FROM " + name + where, "DELETE FROM " + name + where,
                "DELETE FROM " + name + " WHERE " + toldTables[i].key + " NOT IN (SELECT id FROM versions)"};
        }
        return made;
    }();
    return all[static_cast<std::size_t>(table)];
}

// Columns are added behind the ones that there are.
const char* insertStatement(SqlDatabase& sql, Told table, std::size_t columns) {
    static std::mutex mutex;
    // A map never moves its entries, so the text returned stays valid after the lock is released,
    // while others add theirs. The column count belongs to the key because rows told before a
    // column was added are shorter.
    static std::map<std::pair<Told, std::size_t>, std::string> all;
    const std::lock_guard lock(mutex);
    std::string& text = all[{table, columns}];
    if (!text.empty()) return text.c_str();
    std::string names, values;
    SqlRows row = sql.query("SELECT name FROM pragma_table_info(?)",
                            std::string_view(toldTables[static_cast<std::size_t>(table)].name));
    // Takes the first columns in the table's order: 2 columns give two names and VALUES(?,?), and
    // those behind them get their defaults.
    for (std::size_t i = 0; i < columns && row.next(); ++i) {
        names += (i ? "," : "") + std::string(row.text(0));
        values += i ? ",?" : "?";
    }
    text = std::string("INSERT OR REPLACE INTO ") + toldTables[static_cast<std::size_t>(table)].name + "(" +
           names + ") VALUES(" + values + ")";
    return text.c_str();
}

// --- Rows: the number of columns, then each value behind its type ---

void put(std::vector<std::uint8_t>& out, std::uint64_t number, std::size_t size) {
    while (size-- > 0) out.push_back(static_cast<std::uint8_t>(number >> 8 * size));
}

void putRow(std::vector<std::uint8_t>& out, const SqlRows& row) {
    const int columns = row.columns();
    out.push_back(static_cast<std::uint8_t>(columns));
    for (int i = 0; i < columns; ++i) {
        const int type = row.type(i);
        out.push_back(static_cast<std::uint8_t>(type));
        if (type == SQLITE_INTEGER) {
            // Highest byte first: 258 becomes six zero bytes, then 1 and 2. A negative number
            // keeps its bits and comes back through the cast in bindValue().
            put(out, static_cast<std::uint64_t>(row.number(i)), 8);
        } else if (type != SQLITE_NULL) {
            const ByteView bytes = row.bytes(i);
            put(out, bytes.size(), 4);
            out.insert(out.end(), bytes.begin(), bytes.end());
        }
    }
}

void bindValue(ByteReader& reader, auto&& next) {
    switch (reader.u8()) {
        case SQLITE_INTEGER:
            return next(static_cast<std::int64_t>(reader.u64()));
        case SQLITE_TEXT: {
            const ByteView text = reader.take(reader.u32());
            return next(std::string_view(reinterpret_cast<const char*>(text.data()), text.size()));
        }
        case SQLITE_BLOB:
            return next(reader.take(reader.u32()));
        default:
            // A null has no bytes behind its type, so nothing more is taken from the reader.
            return next(std::nullopt);
    }
}

}  // namespace

std::optional<Told> findToldTable(ByteView name) {
    const auto known = std::ranges::find_if(toldTables, [&](const ToldTable& table) {
        return std::ranges::equal(std::string_view(table.name), name);
    });
    if (known == std::end(toldTables)) return std::nullopt;
    return static_cast<Told>(known - std::begin(toldTables));
}

void Description::version(const StoredVersion& version) {
    packed(version.stream);
    facts_.begin(Fact::version);
    versionFacts(facts_, version);
}

// By itself, so that programs which don't know of it refuse the container.
void Description::packed(const StoredStream& stream) {
    if (stream.plain == 0) return;
    constexpr std::int64_t commonWords = 1;  // of the table's numbers
    // The set holds each table and key once, so many packed streams still tell this row a single
    // time.
    rows(Told::forms, commonWords);
    facts_.begin(Fact::packed);
    facts_(stream.plain);
}

std::uint32_t checksumOf(const StoredPiece& piece) {
    return piece.hasChecksum() ? piece.stream.crc : ByteReader(piece.chunk.digest).u32();
}

void Description::piece(const StoredPiece& piece) {
    packed(piece.stream);
    facts_.begin(Fact::piece);
    const ByteView digest =
        piece.chunk.size <= largestWithoutDigest ? ByteView() : ByteView(piece.chunk.digest);
    // A copy, so that the caller's piece keeps its own checksum. The digest is left out up to
    // 65536 bytes and told from 65537 on.
    StoredPiece told = piece;
    told.stream.crc = checksumOf(piece);
    pieceFacts(facts_, told, digest);
}

void Description::ended(std::uint64_t id, std::uint32_t container, Seconds when) {
    facts_.begin(Fact::ended);
    facts_(id, container, when);
}

void Description::gone(std::uint64_t id, std::uint32_t container) {
    facts_.begin(Fact::gone);
    facts_(id, container);
}

void Description::emptied(std::uint32_t fileSpace, Repository repository, std::uint64_t before) {
    facts_.begin(Fact::emptied);
    facts_(fileSpace, repository, before);
}

Rc Description::finish(SqlDatabase& sql) {
    std::vector<std::uint8_t> rows;
    for (const auto& [table, key] : rows_) {
        rows.clear();
        SqlRows row = sql.query(statementsFor(table).select.c_str(), key);
        while (row.next()) putRow(rows, row);
        if (row.result().failed()) return row.result();
        // Also when no row was found: the empty bytes make replaceToldRows() only delete, which is
        // how a removal is told.
        facts_.begin(Fact::rows);
        facts_(bytesOf(toldTables[static_cast<std::size_t>(table)].name), key, ByteView(rows));
    }
    rows_.clear();
    finished_ = facts_.packed();
    return {};
}

Rc replaceToldRows(SqlDatabase& sql, ByteView name, std::int64_t key, ByteView rows) {
    const std::optional<Told> known = findToldTable(name);
    if (!known) return rc::dbDownlevel;
    const Told table = *known;
    // The old rows go first: INSERT OR REPLACE alone would leave those that are no longer told.
    if (const Rc rc = sql.run(statementsFor(table).remove.c_str(), key); rc.failed()) return rc;
    ByteReader reader(rows);
    while (reader.left() > 0 && reader.ok()) {
        const std::size_t columns = reader.u8();
        const Rc rc = sql.runGroups(insertStatement(sql, table, columns), [&](const auto& next) {
            for (std::size_t i = 0; i < columns; ++i) bindValue(reader, next);
        });
        if (rc.failed()) return rc;
    }
    // A row cut short is noticed only after its insert has run, so a failure does not mean that
    // the table is unchanged.
    return reader.ok() ? rc::success : rc::dbCorrupt;
}

Rc removeLostRows(SqlDatabase& sql) {
    for (std::size_t i = 0; i < std::size(toldTables); ++i) {
        // The key of the other tables is not a version's id: without this, nodes, for one, would
        // lose the rows whose id no version happens to have.
        if (!toldTables[i].has) continue;
        const Rc rc = sql.run(statementsFor(static_cast<Told>(i)).removeLost.c_str());
        if (rc.failed()) return rc;
    }
    return {};
}

}  // namespace zar
