/*
 * Gathers what one container's descriptions say about things that lie elsewhere, and repeats in
 * another description what the catalogue still bears out. The first half works in rounds: add()
 * sorts facts into three collections, and tell() checks them against the catalogue, passes them to
 * the ObjectChanges of a running change and empties the collections. The second half starts from
 * the catalogue instead: containers with toldOf below versions are described from their own rows,
 * and then versions in no container are given a place.
 */
#include "storage/containers/retelling.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "base/codes.h"
#include "localdb/codes.h"
#include "storage/containers/stored_places.h"

namespace zar {

// The loop runs until begin() yields 0, and facts.ok() then tells a proper end from broken bytes.
// Fields are read even where nobody uses them, as in packed, because the reader has to pass them
// to reach the next fact.
Rc Retelling::add(ByteView bytes) {
    FactReader facts(bytes);
    while (const std::uint8_t kind = facts.begin()) {
        std::uint64_t id = 0;
        std::uint32_t container = 0;
        switch (static_cast<Fact>(kind)) {
            case Fact::version: {
                StoredVersion version;
                versionFacts(facts, version);
                id = version.id;
                container = version.stream.container;
                break;
            }
            case Fact::ended: {
                Seconds when = 0;
                facts(id, container, when);
                break;
            }
            case Fact::gone:
                facts(id, container);
                break;
            case Fact::emptied: {
                std::uint32_t fileSpace = 0;
                Repository repository{};
                std::uint64_t before = 0;
                facts(fileSpace, repository, before);
                // Facts about the same pair melt into one with the largest value. A new entry
                // starts at 0, so 30, then 50, then 40 leaves 50.
                std::uint64_t& known = emptied_[{fileSpace, repository}];
                known = std::max(known, before);
                break;
            }
            case Fact::rows: {
                ByteView name, rows;
                std::int64_t key = 0;
                facts(name, key, rows);
                // A table name that isn't known here is passed over and the reading goes on, while
                // an unknown kind of fact ends it with dbDownlevel.
                if (const std::optional<Told> table = findToldTable(name)) rows_.emplace(*table, key);
                break;
            }
            case Fact::piece: {
                StoredPiece piece;  // it moved, and is told where it lies now
                ByteView digest;
                pieceFacts(facts, piece, digest);
                break;
            }
            case Fact::packed: {
                std::uint64_t plain = 0;
                facts(plain);
                break;
            }
            default:
                return rc::dbDownlevel;
        }
        // The id stays 0 for kinds that don't speak of a version. For container_ 7, a fact that
        // puts version 12 into 9 is kept, and one that puts it into 7 is dropped.
        if (id != 0 && container != container_) versions_[id] = container;
    }
    return facts.ok() ? rc::success : rc::dbCorrupt;
}

Rc Retelling::tell(ObjectCatalogue& catalogue, ObjectChanges& changes) {
    SqlDatabase& sql = catalogue.sql();
    Rc rc;
    // Three outcomes for a version noted in container 9: its row still says 9 and it is told
    // again; the row names another container, or none (0), and nothing is said; there is no row,
    // and it is told as gone if container 9 still exists.
    for (const auto& [id, container] : versions_) {
        const auto now = sql.value(rc, "SELECT ifnull(container, 0) FROM versions WHERE id = ?", id);
        if (rc.failed()) return rc;
        if (now == container) {
            if (rc = changes.tellAgain(id); rc.failed()) return rc;
        } else if (!now) {
            // As long as its container tells that it is there.
            const auto tells = sql.value(rc, "SELECT 1 FROM containers WHERE id = ?", container);
            if (rc.failed()) return rc;
            if (tells) changes.description.gone(id, container);
        }
    }
    for (const auto& [where, before] : emptied_)
        changes.description.emptied(where.first, where.second, before);
    // The key is taken for a version's id just where the table's entry has `has` set; such rows
    // are dropped once the version is gone. Rows of other tables are told in either case.
    for (const auto& [table, key] : rows_) {
        const bool ofVersion = toldTables[static_cast<std::size_t>(table)].has;
        const auto exists = sql.value(rc, "SELECT 1 FROM versions WHERE id = ?", key);
        if (rc.failed()) return rc;
        if (exists || !ofVersion) changes.description.rows(table, key);
    }
    // Reached only when nothing failed, so an early return leaves the collections as they were.
    versions_.clear();
    emptied_.clear();
    rows_.clear();
    return {};
}

namespace {

class Describer {
public:
    Describer(ObjectStore& store, ObjectCatalogue& catalogue, const PolicySet& policy)
        : store_(store), catalogue_(catalogue), policy_(policy) {}

    // Versions without data that lie nowhere get a place.
    Rc placeAll() {
        // Container 0 stands for no container. Each batch borrows its own writer and is a change
        // of its own, so earlier batches stay if a later one fails.
        return forPlacedStreams(catalogue_, 0, [&](const std::vector<PlacedStream>& versions) -> Rc {
            ContainerStore::Writer writer;
            if (const Rc rc = store_.containers.borrow(catalogue_, writer); rc.failed()) return rc;
            return changeObjects(catalogue_, policy_, &writer, [&](ObjectChanges& changes) {
                FirstFailure failure;
                for (const PlacedStream& version : versions)
                    failure.note(moveStream(changes, version, writer.place()));
                return failure.result();
            });
        });
    }

    // The writer is borrowed for this very container, so the description lands beside the data it
    // is about. toldOf catches up with versions only after the last batch; after a failure it
    // stays lower, and describeUntold() finds the container again.
    Rc describe(std::uint32_t container) {
        ContainerStore::Writer writer;
        if (const Rc rc = store_.containers.borrow(catalogue_, container, writer); rc.failed()) return rc;
        const Rc rc = forPlacedStreams(catalogue_, container, [&](const std::vector<PlacedStream>& versions) {
            return changeObjects(catalogue_, policy_, &writer, [&](ObjectChanges& changes) {
                FirstFailure failure;
                for (const PlacedStream& version : versions) failure.note(tellAgain(changes, version));
                return failure.result();
            });
        });
        return rc.ok()
                   ? catalogue_.sql().run("UPDATE containers SET toldOf = versions WHERE id = ?", container)
                   : rc;
    }

private:
    ObjectStore& store_;
    ObjectCatalogue& catalogue_;
    const PolicySet& policy_;
};

}  // namespace

Rc describeUntold(ObjectStore& store, const PolicySet& policy) {
    CataloguePool::Lease catalogue;
    if (const Rc rc = store.catalogues.borrow(catalogue); rc.failed()) return rc;
    std::vector<std::uint32_t> untold;
    if (const Rc rc = catalogue->sql().list(untold, "SELECT id FROM containers WHERE toldOf < versions");
        rc.failed())
        return rc;
    Describer describer(store, *catalogue, policy);
    // One container's failure doesn't keep the others, or placeAll(), from their turn; the first
    // failure is what the caller gets. Only abortedByUser ends the loop at once.
    FirstFailure failure;
    for (const std::uint32_t container : untold) {
        const Rc rc = describer.describe(container);
        if (rc == rc::abortedByUser) return rc;
        if (rc != rc::fileInUse) failure.note(rc);  // who uses it will come to it
    }
    failure.note(describer.placeAll());
    return failure.result();
}

}  // namespace zar
