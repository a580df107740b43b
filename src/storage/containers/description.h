// What a container tells of the data in it, so that a catalogue that is lost, or older than the
// data, can be made anew (take_in.h). Each transaction that is committed has left behind its data
//
//     facts     who owns the objects, their names, attributes, times and places; and what else
//               it has changed, also about objects whose data lies elsewhere
//     trailer   container_file.h
//
// A subject with tables of its own gets its rows told by a line in toldTables.
#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "storage/catalogue/catalogue.h"
#include "storage/catalogue/facts.h"
#include "storage/containers/pieces.h"

namespace zar {

enum class Fact : std::uint8_t {
    version = 1,  // as it is now
    ended,        // id, container, time
    gone,         // id, container
    emptied,      // file space, repository: it has lost all versions below an id
    rows,         // name of a table, key: those that it has now; none when they are gone
    piece,        // that lies here
    packed,       // by the server is the version or piece that comes next: how many bytes it has expanded
};

struct ToldTable {
    const char* name;
    const char* key;  // the column that tells whose rows they are
    // For rows that belong to versions: which have some.
    bool (*has)(const StoredVersion&) = nullptr;
};
inline constexpr ToldTable toldTables[] = {
    {"nodes", "id"},
    {"fileSpaces", "id"},
    {"classes", "number"},
    {"containers", "id"},
    {"accessRules", "node"},
    {"extras", "version",
     [](const StoredVersion& version) { return (version.flags & StoredVersion::hasExtras) != 0; }},
    {"members", "member",
     [](const StoredVersion& version) { return (version.flags & StoredVersion::isMember) != 0; }},
    {"archives", "version",
     [](const StoredVersion& version) { return version.name.repository == Repository::archive; }},
    {"streams", "version",
     [](const StoredVersion& version) {
         return (version.flags & (StoredVersion::hasPieces | StoredVersion::hasOwnPiece)) ==
                StoredVersion::hasPieces;
     }},
    {"checks", "version",
     [](const StoredVersion& version) { return (version.flags & StoredVersion::hasChecks) != 0; }},
    {"clocks", "number"},
    {"forms", "number"},
};
// The same, for who asks for one.
enum class Told : std::uint8_t {
    nodes,
    fileSpaces,
    classes,
    containers,
    accessRules,
    extras,
    members,
    archives,
    streams,
    checks,
    clocks,
    forms
};
std::optional<Told> findToldTable(ByteView name);

// The fields of a version: for a FactWriter and a FactReader.
template <class Facts, class Version>
void versionFacts(Facts& facts, Version& version) {
    auto& name = version.name;
    auto& stream = version.stream;
    facts(version.id, name.fileSpace, name.repository, name.type, name.hl, name.ll);
    facts(version.mgmtClass, version.copyGroup, version.owner, version.info, version.inserted, version.ended);
    facts(stream.container, stream.start, stream.length, stream.crc, version.flags);
}

// That of a piece up to this size is not told: its data tells it as well. Its first bytes are, in place
// of the checksum of a piece that has none.
inline constexpr std::uint32_t largestWithoutDigest = 64 << 10;
std::uint32_t checksumOf(const StoredPiece& piece);

template <class Facts, class Piece, class Digest>
void pieceFacts(Facts& facts, Piece& piece, Digest& digest) {
    facts(piece.id, piece.node, digest, piece.chunk.size);
    unsigned form = (piece.compressed ? 1 : 0) + (piece.chunk.type == DigestType::sha256 ? 2 : 0);
    facts(form);
    piece.compressed = (form & 1) != 0;
    piece.chunk.type = (form & 2) != 0 ? DigestType::sha256 : DigestType::sha1;
    facts(piece.stream.container, piece.stream.start, piece.stream.length, piece.stream.crc);
}

class Description {
public:
    void version(const StoredVersion& version);
    void piece(const StoredPiece& piece);
    // The container is that of the version's data: with it goes what is told of the version.
    void ended(std::uint64_t id, std::uint32_t container, Seconds when);
    void gone(std::uint64_t id, std::uint32_t container);
    void emptied(std::uint32_t fileSpace, Repository repository, std::uint64_t before);
    // Looked up when the transaction ends.
    void rows(Told table, std::int64_t key) { rows_.emplace(table, key); }

    bool empty() const { return facts_.empty() && rows_.empty(); }
    // Inside the transaction, as the last of it.
    Rc finish(SqlDatabase& sql);
    ByteView facts() const { return finished_; }

private:
    void packed(const StoredStream& stream);

    FactWriter facts_;
    std::vector<std::uint8_t> finished_;
    std::set<std::pair<Told, std::int64_t>> rows_;
};

// The table gets the rows that a fact holds. Columns that are newer than it get their default.
// rc::dbDownlevel for a table that this server does not know.
Rc replaceToldRows(SqlDatabase& sql, ByteView table, std::int64_t key, ByteView rows);
// Rows of versions that are gone go as well.
Rc removeLostRows(SqlDatabase& sql);

}  // namespace zar
