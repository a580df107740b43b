#include "storage/maintenance.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/format.h"
#include "base/log_file.h"
#include "base/threads.h"
#include "platform/text.h"
#include "storage/stored_places.h"
#include "wire/names.h"

namespace zar {
namespace {

constexpr std::size_t stepVersions = 1000;
constexpr std::size_t copySize = 256 * 1024;
constexpr Seconds day = 24 * 60 * 60;

std::uint16_t fewestDays(const PolicySet& policy) {
    std::uint16_t days = 0xFFFF;
    for (const MgmtClass& mgmtClass : policy.classes)
        if (mgmtClass.backup)
            days = std::min({days, mgmtClass.backup->retainExtra, mgmtClass.backup->retainOnly});
    return days;
}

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
                             *catalogue, policy, nullptr,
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
        const Rc rc = changeObjects(*catalogue, policy, nullptr, [&](ObjectChanges& changes) {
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
        const Rc rc = changeObjects(*catalogue, policy, nullptr, [&](ObjectChanges& changes) -> Rc {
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
    for (const std::uint32_t container : containers) {
        PlacedVersion last;
        for (std::vector<PlacedVersion> versions;; last = versions.back()) {
            if (const Rc rc = versionsBehind(*catalogue, container, last, versions); rc.failed()) return rc;
            if (versions.empty()) break;
            for (const PlacedVersion& version : versions) {
                if (threadStopRequested()) return rc::abortedByUser;
                if (version.stream.length == 0 || isSound(version.stream)) continue;
                if (const Rc rc = report(version); rc.failed()) return rc;
            }
        }
    }
    return {};
}

}  // namespace zar
