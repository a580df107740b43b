#include "storage/maintenance.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/threads.h"
#include "storage/stored_places.h"

namespace zar {
namespace {

constexpr std::size_t stepVersions = 1000;
constexpr Seconds day = 24 * 60 * 60;

std::uint16_t fewestDays(const PolicySet& policy) {
    std::uint16_t days = 0xFFFF;
    for (const MgmtClass& mgmtClass : policy.classes)
        if (mgmtClass.backup)
            days = std::min({days, mgmtClass.backup->retainExtra, mgmtClass.backup->retainOnly});
    return days;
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
    if (const Rc rc = catalogue->sql().run("DELETE FROM lastCommits WHERE time < ?", secondsNow() - day);
        rc.failed())
        return rc;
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

}  // namespace zar
