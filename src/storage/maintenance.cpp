#include "storage/maintenance.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/format.h"
#include "base/log_file.h"
#include "base/threads.h"
#include "platform/text.h"
#include "storage/object_changes.h"
#include "wire/names.h"

namespace zar {
namespace {

constexpr std::size_t stepVersions = 1000;
constexpr std::uint64_t stepBytes = 64 << 20;
constexpr std::size_t copySize = 256 * 1024;
constexpr Seconds day = 24 * 60 * 60;

// One SQL transaction around changes of objects.
template <class Change>
Rc changeObjects(ObjectCatalogue& catalogue, const PolicySet& policy, Change&& change) {
    SqlTransaction transaction(catalogue.sql());
    if (transaction.begun().failed()) return transaction.begun();
    ObjectChanges changes(catalogue, policy, secondsNow());
    if (const Rc rc = change(changes); rc.failed()) return rc;
    if (const Rc rc = changes.finish(); rc.failed()) return rc;
    return transaction.commit();
}

std::uint16_t fewestDays(const PolicySet& policy) {
    std::uint16_t days = 0xFFFF;
    for (const MgmtClass& mgmtClass : policy.classes)
        if (mgmtClass.backup)
            days = std::min({days, mgmtClass.backup->retainExtra, mgmtClass.backup->retainOnly});
    return days;
}

struct PlacedVersion {
    std::uint64_t id = 0;
    StoredStream stream;
};

// The next versions with data in this container, in its order.
Rc versionsIn(ObjectCatalogue& catalogue, std::uint32_t container, std::uint64_t from,
              std::vector<PlacedVersion>& versions) {
    versions.clear();
    SqlRows rows = catalogue.sql().query(
        "SELECT id, start, length, crc FROM versions WHERE container = ? AND start >= ? ORDER BY start LIMIT "
        "?",
        container, from, stepVersions);
    while (rows.next())
        versions.push_back({rows.number<std::uint64_t>(0),
                            {container, rows.number<std::uint64_t>(1), rows.number<std::uint64_t>(2),
                             rows.number<std::uint32_t>(3)}});
    return rows.result();
}

class Reclaimer {
public:
    Reclaimer(ObjectStore& store, ObjectCatalogue& catalogue, const PolicySet& policy)
        : store_(store), catalogue_(catalogue), policy_(policy), room_(copySize) {}

    // 933 while a client writes to the container.
    Rc empty(std::uint32_t container) {
        std::unique_ptr<ContainerStore::Container> held;
        if (const Rc rc = store_.containers.take(catalogue_, container, held);
            rc.failed() && rc != rc::notFound)
            return rc;
        while (true) {
            if (threadStopRequested()) return rc::abortedByUser;
            std::vector<PlacedVersion> versions;
            if (const Rc rc = versionsIn(catalogue_, container, 0, versions); rc.failed()) return rc;
            if (versions.empty()) break;
            if (const Rc rc = move(versions); rc.failed()) return rc;
        }
        if (const Rc rc = catalogue_.sql().run("DELETE FROM containers WHERE id = ?", container); rc.failed())
            return rc;
        return held ? store_.containers.remove(std::move(held)) : rc::success;
    }

private:
    Rc move(const std::vector<PlacedVersion>& versions) {
        ContainerStore::Writer writer;
        if (const Rc rc = store_.containers.borrow(catalogue_, writer); rc.failed()) return rc;
        std::vector<std::pair<PlacedVersion, StoredStream>> moved;
        std::uint64_t bytes = 0;
        for (const PlacedVersion& version : versions) {
            if (bytes > stepBytes) break;
            StoredStream to;
            if (const Rc rc = copy(version.stream, writer, to); rc.failed()) return rc;
            moved.emplace_back(version, to);
            bytes += to.length;
        }
        if (const Rc rc = writer.sync(); rc.failed()) return rc;
        const Rc rc = changeObjects(catalogue_, policy_, [&](ObjectChanges& changes) {
            FirstFailure failure;
            for (const auto& [version, to] : moved)
                failure.note(changes.moveStream(version.id, version.stream, to));
            return failure.result();
        });
        if (rc.ok()) writer.keep();
        return rc;
    }

    Rc copy(const StoredStream& from, ContainerStore::Writer& writer, StoredStream& to) {
        if (const Rc rc = reader_.open(store_.containers, from); rc.failed()) return rc;
        writer.begin();
        while (reader_.left() > 0) {
            const std::span<std::uint8_t> piece = std::span(room_).first(
                static_cast<std::size_t>(std::min<std::uint64_t>(reader_.left(), copySize)));
            if (const Rc rc = reader_.read(piece); rc.failed()) return rc;
            if (const Rc rc = writer.append(piece); rc.failed()) return rc;
        }
        to = writer.end();
        // Damage stays where the check can name it.
        return reader_.sound() ? rc::success : rc::crcMismatch;
    }

    ObjectStore& store_;
    ObjectCatalogue& catalogue_;
    const PolicySet& policy_;
    ContainerStore::Reader reader_;
    std::vector<std::uint8_t> room_;
};

std::u16string nameText(ByteView name) {
    std::u16string text;
    (void)cuExtractVchar(VF_HL, name, text, TextRules().with(Unicode::byMarker));
    return text;
}

}  // namespace

Rc removeDeletedFileSpaces(ObjectStore& store, const PolicySet& policy) {
    CataloguePool::Lease catalogue;
    if (const Rc rc = store.catalogues.borrow(catalogue); rc.failed()) return rc;
    while (!threadStopRequested()) {
        Rc rc;
        const auto fileSpace =
            catalogue->sql().value(rc, "SELECT id FROM fileSpaces WHERE node IS NULL LIMIT 1");
        if (rc.failed() || !fileSpace) return rc;
        const auto directory =
            catalogue->sql().value(rc, "SELECT id FROM directories WHERE fileSpace = ? LIMIT 1", *fileSpace);
        if (rc.failed()) return rc;
        rc = directory ? changeObjects(
                             *catalogue, policy,
                             [&](ObjectChanges& changes) { return changes.removeFromDirectory(*directory); })
                       : catalogue->sql().run("DELETE FROM fileSpaces WHERE id = ?", *fileSpace);
        if (rc.failed()) return rc;
    }
    return rc::abortedByUser;
}

Rc removeExpired(ObjectStore& store, const PolicySet& policy) {
    CataloguePool::Lease catalogue;
    if (const Rc rc = store.catalogues.borrow(catalogue); rc.failed()) return rc;
    const Seconds until = secondsNow() - fewestDays(policy) * day;
    Seconds ended = 0;
    std::uint64_t last = 0;
    while (!threadStopRequested()) {
        std::set<std::pair<std::int64_t, std::vector<std::uint8_t>>> objects;
        std::size_t found = 0;
        {
            SqlRows rows = catalogue->sql().query(
                "SELECT ended, id, directory, name FROM versions WHERE ended IS NOT NULL AND ended <= ? "
                "AND (ended, id) > (?, ?) ORDER BY ended, id LIMIT ?",
                until, ended, last, stepVersions);
            while (rows.next()) {
                ended = rows.number(0);
                last = rows.number<std::uint64_t>(1);
                const ByteView name = rows.bytes(3);
                objects.emplace(rows.number(2), std::vector<std::uint8_t>(name.begin(), name.end()));
                ++found;
            }
            if (rows.result().failed()) return rows.result();
        }
        if (found == 0) return {};
        const Rc rc = changeObjects(*catalogue, policy, [&](ObjectChanges& changes) {
            FirstFailure failure;
            for (const auto& [directory, name] : objects) failure.note(changes.thin(directory, name));
            return failure.result();
        });
        if (rc.failed()) return rc;
    }
    return rc::abortedByUser;
}

Rc removeOldArchives(ObjectStore& store, const PolicySet& policy) {
    CataloguePool::Lease catalogue;
    if (const Rc rc = store.catalogues.borrow(catalogue); rc.failed()) return rc;
    while (!threadStopRequested()) {
        std::size_t removed = 0;
        const Rc rc = changeObjects(*catalogue, policy, [&](ObjectChanges& changes) -> Rc {
            std::vector<std::uint64_t> ids;
            {
                // Asked inside the transaction: somebody may want to hold them.
                SqlRows rows = catalogue->sql().query(
                    "SELECT version FROM archives WHERE lastDay <= ? AND daysAfterEvent IS NULL AND held = 0 "
                    "LIMIT ?",
                    secondsNow(), stepVersions);
                while (rows.next()) ids.push_back(rows.number<std::uint64_t>(0));
                if (rows.result().failed()) return rows.result();
            }
            for (const std::uint64_t id : ids)
                if (const Rc gone = changes.removeArchived(id); gone.failed()) return gone;
            removed = ids.size();
            return {};
        });
        if (rc.failed() || removed == 0) return rc;
    }
    return rc::abortedByUser;
}

Rc reclaimSpace(ObjectStore& store, const PolicySet& policy) {
    CataloguePool::Lease catalogue;
    if (const Rc rc = store.catalogues.borrow(catalogue); rc.failed()) return rc;
    Reclaimer reclaimer(store, *catalogue, policy);
    std::set<std::uint32_t> passed;  // in use, or damaged
    while (!threadStopRequested()) {
        std::uint64_t size = 0, live = 0;
        std::uint32_t worst = 0;
        double worstShare = 0;
        {
            SqlRows rows = catalogue->sql().query("SELECT id, size, live FROM containers WHERE size > 0");
            while (rows.next()) {
                const auto its = rows.number<std::uint64_t>(1), used = rows.number<std::uint64_t>(2);
                size += its;
                live += used;
                const double share = 1.0 - static_cast<double>(used) / static_cast<double>(its);
                if (share > worstShare && !passed.contains(rows.number<std::uint32_t>(0))) {
                    worst = rows.number<std::uint32_t>(0);
                    worstShare = share;
                }
            }
            if (rows.result().failed()) return rows.result();
        }
        if (worst == 0 || (size - live) * 20 <= size) return {};
        const Rc rc = reclaimer.empty(worst);
        if (rc == rc::diskFull || rc == rc::abortedByUser) return rc;
        if (rc.failed()) passed.insert(worst);
    }
    return rc::abortedByUser;
}

Rc checkObjects(ObjectStore& store, std::vector<DamagedObject>& damaged) {
    damaged.clear();
    CataloguePool::Lease catalogue;
    if (const Rc rc = store.catalogues.borrow(catalogue); rc.failed()) return rc;
    std::vector<std::uint32_t> containers;
    {
        SqlRows rows = catalogue->sql().query("SELECT id FROM containers WHERE size > 0 ORDER BY id");
        while (rows.next()) containers.push_back(rows.number<std::uint32_t>(0));
        if (rows.result().failed()) return rows.result();
    }
    std::vector<std::uint8_t> room(copySize);
    ContainerStore::Reader reader;
    const auto isSound = [&](const StoredStream& stream) {
        if (reader.open(store.containers, stream).failed()) return false;
        while (reader.left() > 0)
            if (reader.read(std::span(room).first(std::min<std::uint64_t>(reader.left(), copySize))).failed())
                return false;
        return reader.sound();
    };
    const auto report = [&](const PlacedVersion& version) -> Rc {
        SqlRows rows = catalogue->sql().query("SELECT * FROM objects WHERE id = ?", version.id);
        if (!rows.next()) return rows.result();  // deleted meanwhile
        const StoredVersion now = readVersion(rows);
        // Or moved: then its data was read and found sound.
        if (now.stream.container != version.stream.container || now.stream.start != version.stream.start)
            return {};
        DamagedObject object;
        object.id = version.id;
        object.name = nameText(now.name.hl) + nameText(now.name.ll);
        object.container = store.containers.pathOf(now.stream.container);
        StoredFileSpace fileSpace;
        StoredNode node;
        if (catalogue->findFileSpace(now.name.fileSpace, fileSpace).ok()) {
            object.fileSpace = nameText(fileSpace.name);
            if (catalogue->findNode(fileSpace.node, node).ok()) object.node = toUtf16(node.name);
        }
        damaged.push_back(std::move(object));
        return {};
    };
    std::vector<PlacedVersion> versions;
    for (const std::uint32_t container : containers) {
        std::uint64_t from = 0;
        do {
            if (const Rc rc = versionsIn(*catalogue, container, from, versions); rc.failed()) return rc;
            for (const PlacedVersion& version : versions) {
                if (threadStopRequested()) return rc::abortedByUser;
                from = version.stream.start + 1;
                if (isSound(version.stream)) continue;
                if (const Rc rc = report(version); rc.failed()) return rc;
            }
        } while (!versions.empty());
    }
    return {};
}

}  // namespace zar
