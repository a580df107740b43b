#include "storage/maintenance.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <set>
#include <utility>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/threads/threads.h"
#include "storage/catalogue/thinned_versions.h"
#include "storage/containers/retelling.h"
#include "storage/containers/store_repair.h"
#include "storage/containers/stored_places.h"
#include "storage/kept_sets.h"
#include "storage/settings/sound_time.h"

namespace zar {
namespace {

constexpr std::size_t stepVersions = 1000;

constexpr Seconds hour = 60 * 60, day = 24 * hour;
constexpr Seconds longestTime = std::numeric_limits<Seconds>::max();
constexpr std::uint16_t noLimit = 0xFFFF;

struct Period {
    Seconds from = 0, until = 0;
};

// When versions must have ended, as the clock went, that the rules may remove now and might not at `since`.
std::vector<Period> periodsOf(const PolicySet& policy, const SoundTime& time, Seconds since) {
    std::set<std::uint16_t> limits;
    for (const MgmtClass& mgmtClass : policy.classes)
        if (mgmtClass.backup) limits.insert({mgmtClass.backup->retainExtra, mgmtClass.backup->retainOnly});
    limits.erase(noLimit);
    std::set<Seconds> aheads;
    for (const ClockPeriod& clock : time.clocks()) aheads.insert(clock.ahead);
    std::vector<Period> periods;
    // After another policy all others lie in this one, and what is too many may have ended a moment ago.
    const bool areCounted = std::ranges::any_of(policy.classes, [](const MgmtClass& mgmtClass) {
        return mgmtClass.backup &&
               (mgmtClass.backup->versionsExists != noLimit || mgmtClass.backup->versionsDeleted != noLimit);
    });
    if (since == 0 && areCounted) return {{0, longestTime}};
    if (since == 0 && !limits.empty()) return {{0, time.now() - *limits.begin() * day + *aheads.rbegin()}};
    for (const std::uint16_t days : limits)
        for (const Seconds ahead : aheads)
            periods.push_back({since - days * day + ahead, time.now() - days * day + ahead});
    return periods;
}

// A jump of the clock that nobody has met before is noted.
Rc readTime(ObjectCatalogue& catalogue, const PolicySet& policy, SoundTime& time) {
    return changeObjects(catalogue, policy, nullptr, [&](ObjectChanges& changes) {
        time = changes.time();
        return Rc();
    });
}

Rc thinEndedIn(ObjectCatalogue& catalogue, const PolicySet& policy, const Period& period) {
    Seconds ended = period.from;
    std::uint64_t last = 0;
    while (!threadStopRequested()) {
        std::set<std::pair<std::int64_t, std::vector<std::uint8_t>>> objects;
        std::size_t found = 0;
        {
            SqlRows rows = catalogue.sql().query(
                "SELECT ended, id, directory, wholeName FROM versions WHERE ended IS NOT NULL AND ended <= ? "
                "AND (ended, id) > (?, ?) ORDER BY ended, id LIMIT ?",
                period.until, ended, last, stepVersions);
            while (rows.next()) {
                ended = rows.number(0);
                last = rows.number<std::uint64_t>(1);
                objects.emplace(rows.number(2), copied(rows.bytes(3)));
                ++found;
            }
            if (rows.result().failed()) return rows.result();
        }
        if (found == 0) return {};
        const Rc rc = changeObjects(catalogue, policy, nullptr, [&](ObjectChanges& changes) {
            FirstFailure failure;
            for (const auto& [directory, name] : objects) failure.note(changes.thin(directory, name));
            return failure.result();
        });
        if (rc.failed()) return rc;
    }
    return rc::abortedByUser;
}

// Rows of directories that hold nothing any more.
Rc removeEmptyDirectories(ObjectCatalogue& catalogue) {
    constexpr std::int64_t together = 10'000;
    Rc rc;
    const auto end = catalogue.sql().value(rc, "SELECT max(id) FROM directories");
    for (std::int64_t from = 0; rc.ok() && from <= end.value_or(-1); from += together) {
        if (threadStopRequested()) return rc::abortedByUser;
        rc = catalogue.sql().run(
            "DELETE FROM directories WHERE id BETWEEN ? AND ? AND NOT EXISTS "
            "(SELECT 1 FROM versions WHERE directory = directories.id) AND NOT EXISTS "
            "(SELECT 1 FROM thinned WHERE directory = directories.id)",
            from, from + together - 1);
    }
    return rc;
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

Rc settleVersions(ObjectStore& store, const PolicySet& policy) {
    CataloguePool::Lease catalogue;
    Rc rc = store.catalogues.borrow(catalogue);
    for (bool isDone = false; rc.ok() && !isDone;)
        rc = store.catalogues.interrupted()
                 ? rc::abortedByUser
                 : changeObjects(*catalogue, policy, nullptr,
                                 [&](ObjectChanges& changes) { return changes.settle(isDone); });
    return rc;
}

Rc removeExpired(ObjectStore& store, const PolicySet& policy, Seconds since) {
    CataloguePool::Lease catalogue;
    SoundTime time;
    Rc rc = store.catalogues.borrow(catalogue);
    if (rc.ok()) rc = time.read(catalogue->sql(), secondsNow());
    if (rc.failed()) return rc;
    for (const Period& period : periodsOf(policy, time, since))
        if (rc = thinEndedIn(*catalogue, policy, period); rc.failed()) return rc;
    return catalogue->sql().run("DELETE FROM lastCommits WHERE time < ?", secondsNow() - day);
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
                const SoundTime& time = changes.time();
                const Seconds ahead = std::ranges::max_element(time.clocks(), {}, &ClockPeriod::ahead)->ahead;
                SqlRows rows = catalogue->sql().query(
                    "SELECT version FROM archives WHERE lastDay <= ?1 + ?2 AND lastDay <= ?1 + "
                    "ifnull((SELECT "
                    "ahead FROM clocks WHERE number <= max(version, dated) ORDER BY number DESC LIMIT 1), 0) "
                    "AND daysAfterEvent IS NULL AND held = 0 LIMIT ?3",
                    time.now(), ahead, stepVersions);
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

namespace {

// The day of each version ends once; after another policy all are looked at.
Rc removeOld(ObjectStore& store, const PolicySet& policy, ServerProcesses::Running& running) {
    CataloguePool::Lease catalogue;
    Rc rc = store.catalogues.borrow(catalogue);
    if (rc.failed()) return rc;
    SoundTime time;
    if (rc = readTime(*catalogue, policy, time); rc.failed()) return rc;
    Seconds last = catalogue->sql().value(rc, "SELECT value FROM facts WHERE name = 'cleanedAt'").value_or(0);
    if (rc.failed() || std::abs(time.now() - last) < hour) return rc;
    if (rc = time.keep(catalogue->sql(), 0); rc.failed()) return rc;  // also when nobody has changed anything
    if (last > time.now()) last = 0;
    running.state("removes versions whose days are over");
    rc = removeExpired(store, policy, last);
    Seconds kept = 0;  // what restores needed that are over now
    if (rc.ok()) rc = RestoreMoments::takeKept(catalogue->sql(), kept);
    if (rc.ok() && kept != 0) {
        rc = thinEndedIn(*catalogue, policy, {kept - 1, longestTime});
        if (rc.failed()) (void)RestoreMoments::noteKept(catalogue->sql(), kept);
    }
    if (rc.ok()) rc = RestoreMoments::forget(catalogue->sql());
    if (rc.ok()) rc = removeOldArchives(store, policy);
    if (rc.ok()) removeOldSets(store, time);
    if (rc.ok()) rc = ThinnedVersions(catalogue->sql()).removeOldest();
    if (rc.ok()) rc = removeEmptyDirectories(*catalogue);
    if (rc.ok())
        rc = catalogue->sql().run("DELETE FROM confirmed WHERE version NOT IN (SELECT id FROM versions)");
    if (rc.ok()) rc = store.containers.removeLeftovers(*catalogue);
    if (rc.ok()) rc = catalogue->sql().run("INSERT OR REPLACE INTO facts VALUES('cleanedAt', ?)", time.now());
    return rc;
}

}  // namespace

Rc cleanUp(ObjectStore& store, const PolicySet& policy) {
    ServerProcesses::Running running(store.processes, "Clean-up");
    running.state("gives back the room of what was deleted");
    FirstFailure failure;
    failure.note(reclaimSpace(store, policy));  // first: on a full disk nothing else can be done
    failure.note(removeDeletedFileSpaces(store, policy));
    failure.note(settleVersions(store, policy));
    failure.note(removeOld(store, policy, running));
    running.state("gives back the room of what was removed");
    failure.note(reclaimSpace(store, policy));
    running.state("copies the catalogue");
    failure.note(describeUntold(store, policy));
    failure.note(copyCatalogue(store));
    store.keepReserve();
    return failure.result();
}

}  // namespace zar
