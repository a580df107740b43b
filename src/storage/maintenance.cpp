/*
 * Runs the clean-up of the store as a chain of steps, each of which works in small batches and
 * looks for a request to stop between them. Versions are found by the time at which they ended:
 * the policy and the known clocks give periods, and a cursor walks through each period and has the
 * objects it meets thinned. The cursor and the time of the last complete clean-up are rows in the
 * table facts, so a clean-up that was cut off goes on where it was. The time of the last clean-up
 * is written only after all other removals have succeeded, because the periods are computed from
 * it.
 */
#include "storage/maintenance.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <limits>
#include <set>
#include <string_view>
#include <utility>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/threads/threads.h"
#include "storage/catalogue/deleted_names.h"
#include "storage/catalogue/thinned_versions.h"
#include "storage/containers/retelling.h"
#include "storage/containers/store_repair.h"
#include "storage/containers/stored_places.h"
#include "storage/kept_sets.h"
#include "storage/settings/sound_time.h"
#include "storage/settings/storage_settings.h"

namespace zar {
namespace {

// Upper limit of the rows that one batch of thinEnded or removeOldArchives takes.
constexpr std::size_t stepVersions = 1000;

constexpr Seconds hour = 60 * 60;
constexpr Seconds longestTime = std::numeric_limits<Seconds>::max();

struct Period {
    Seconds from = 0, until = 0;
};

// When versions must have ended, as the clock went, that the rules may remove now and might not at `since`.
std::vector<Period> periodsOf(const PolicySet& policy, const SoundTime& time, Seconds since) {
    // Sets, because many classes share the same days and each distinct number needs only one
    // period for each clock. Classes without a limit add nothing, since no day ends for them.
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
    if (areCounted || !limits.empty()) limits.insert(daysOfPatience);
    // Where versions are counted, one may be too many however recently it ended, so a first look
    // takes all of them. With limits in days alone, the shortest limit and the clock furthest
    // ahead give the latest end that can matter.
    if (since == 0 && areCounted) return {{0, longestTime}};
    if (since == 0 && !limits.empty()) return {{0, time.now() - *limits.begin() * day + *aheads.rbegin()}};
    // One window for each limit and clock. With 30 days, a clock that was right and a last
    // clean-up one day ago, this gives the versions that ended between 31 and 30 days ago; older
    // ones were looked at before.
    for (const std::uint16_t days : limits)
        for (const Seconds ahead : aheads)
            periods.push_back({since - days * day + ahead, time.now() - days * day + ahead});
    return periods;
}

// A jump of the clock that nobody has met before is noted.
Rc readTime(ObjectCatalogue& catalogue, const PolicySet& policy, SoundTime& time) {
    // The change itself does nothing but copy out the time that changeObjects has set up.
    return changeObjects(catalogue, policy, nullptr, [&](ObjectChanges& changes) {
        time = changes.time();
        return Rc();
    });
}

// How far a look at versions has come, in the order in which they have ended. One that was cut off goes on
// there: those that stay, when they are many, would take all the time of each clean-up, and none of the
// others would ever go.
struct LookedAt {
    Seconds begun = 0;   // 0: there is nothing to go on with
    Seconds period = 0;  // from when
    Seconds ended = 0;
    // The id of the version seen last. Many versions can end in the same second, so `ended` alone
    // would skip some or repeat them.
    std::uint64_t last = 0;
};

constexpr std::string_view factOfLook = "lookedAt";

// The fields must be read in the order in which keepLook writes them. A missing row, or a value
// that the reader can't take all fields from, gives an empty look, and the search starts afresh.
LookedAt readLook(SqlDatabase& sql) {
    SqlRows row = sql.query("SELECT value FROM facts WHERE name = ?", factOfLook);
    if (!row.next()) return {};
    ByteReader reader(row.bytes(0));
    const auto time = [&reader] { return static_cast<Seconds>(reader.u64()); };
    LookedAt look;
    look.begun = time();
    look.period = time();
    look.ended = time();
    look.last = reader.u64();
    return reader.ok() ? look : LookedAt();
}

Rc keepLook(SqlDatabase& sql, const LookedAt& look) {
    // Four numbers of eight bytes each.
    std::array<std::uint8_t, 32> value{};
    ByteWriter writer(value);
    for (const Seconds time : {look.begun, look.period, look.ended})
        writer.u64(static_cast<std::uint64_t>(time));
    writer.u64(look.last);
    return sql.run("INSERT OR REPLACE INTO facts VALUES(?, ?)", factOfLook, ByteView(value));
}

Rc thinEnded(ObjectCatalogue& catalogue, const PolicySet& policy, Seconds until, LookedAt& look) {
    while (!threadStopRequested()) {
        // The new position is collected in a copy and taken over only after the batch has
        // succeeded. After a failure or a stop, `look` therefore still names the last finished
        // batch, and the caller can store it.
        LookedAt next = look;
        // Several versions of one object in a batch need it thinned only once.
        std::set<std::pair<std::int64_t, std::vector<std::uint8_t>>> objects;
        std::size_t found = 0;
        {
            // The search goes on behind the last pair of time and id instead of counting rows, so
            // versions that stay are passed once and removed ones don't shift the rest. With 2500
            // versions the batches are 1000, 1000 and 500, and a fourth query finds nothing and
            // ends the loop. The rows are closed before anything is changed.
            SqlRows rows = catalogue.sql().query(
                "SELECT ended, id, directory, wholeName FROM versions WHERE ended IS NOT NULL AND ended <= ? "
                "AND (ended, id) > (?, ?) ORDER BY ended, id LIMIT ?",
                until, look.ended, look.last, stepVersions);
            while (rows.next()) {
                next.ended = rows.number(0);
                next.last = rows.number<std::uint64_t>(1);
                objects.emplace(rows.number(2), copied(rows.bytes(3)));
                ++found;
            }
            if (rows.result().failed()) return rows.result();
        }
        if (found == 0) return {};
        const Rc rc = changeObjects(catalogue, policy, nullptr, [&](ObjectChanges& changes) {
            FirstFailure failure;
            // A failure at one object doesn't keep the others from being tried; the first one is
            // reported.
            for (const auto& [directory, name] : objects) failure.note(changes.thin(directory, name));
            return failure.result();
        });
        if (rc.failed()) return rc;
        look = next;
    }
    return rc::abortedByUser;
}

Rc removeExpired(ObjectCatalogue& catalogue, const PolicySet& policy, const SoundTime& time, Seconds since,
                 LookedAt& look) {
    const std::vector<Period> periods = periodsOf(policy, time, since);
    // The old position counts only if a period still starts at the same time. That holds while
    // cleanedAt, the limits and the clocks are unchanged; otherwise the look begins anew with the
    // first period.
    auto period = std::ranges::find(periods, look.period, &Period::from);
    bool goesOn = look.begun != 0 && period != periods.end();
    if (!goesOn) {
        look.begun = time.now();
        period = periods.begin();
    }
    for (; period != periods.end(); ++period) {
        // Only the period that is resumed keeps its cursor. Each later one starts at its own
        // beginning with id 0, so versions that ended in that very second are included.
        if (!std::exchange(goesOn, false)) look = {look.begun, period->from, period->from, 0};
        if (const Rc rc = thinEnded(catalogue, policy, period->until, look); rc.failed()) return rc;
    }
    return catalogue.sql().run("DELETE FROM lastCommits WHERE time < ?", secondsNow() - day);
}

// Rows of directories that hold nothing any more.
Rc removeEmptyDirectories(ObjectCatalogue& catalogue) {
    constexpr std::int64_t together = 10'000;
    Rc rc;
    // An empty table has no highest id, and the -1 then ends the loop before its first step. The
    // ranges are 0 to 9999, 10000 to 19999 and so on, since BETWEEN includes both ends.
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
        // A file space without a node is one that was deleted. Its own row goes last, when no
        // directory belongs to it any more, so after a stop it is found again.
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
    // settle does a part at a time and sets isDone after the last; a failure to borrow skips the
    // loop.
    for (bool isDone = false; rc.ok() && !isDone;)
        rc = store.catalogues.interrupted()
                 ? rc::abortedByUser
                 : changeObjects(*catalogue, policy, nullptr,
                                 [&](ObjectChanges& changes) { return changes.settle(isDone); });
    return rc;
}

Rc removeExpired(ObjectStore& store, const PolicySet& policy) {
    CataloguePool::Lease catalogue;
    SoundTime time;
    Rc rc = store.catalogues.borrow(catalogue);
    if (rc.ok()) rc = time.read(catalogue->sql(), secondsNow());
    // An empty look and a `since` of 0 take in everything that may be due. The position is not
    // stored, so a call that was stopped starts again from the beginning.
    LookedAt look;
    return rc.ok() ? removeExpired(*catalogue, policy, time, 0, look) : rc;
}

Rc removeOldArchives(ObjectStore& store, const PolicySet& policy) {
    CataloguePool::Lease catalogue;
    if (const Rc rc = store.catalogues.borrow(catalogue); rc.failed()) return rc;
    while (!threadStopRequested()) {
        std::size_t removed = 0;
        const Rc rc = changeObjects(*catalogue, policy, nullptr, [&](ObjectChanges& changes) -> Rc {
            // Asked inside the transaction: somebody may want to hold them.
            std::vector<std::uint64_t> ids;
            // lastDay was written by the clock of its time, so it is compared with the present
            // time plus what that clock was ahead. With 3600 seconds ahead, a lastDay of 10000 is
            // over once the time is 6400. The largest `ahead` is a first, coarse bound for all
            // rows.
            const SoundTime& time = changes.time();
            const Seconds ahead = std::ranges::max_element(time.clocks(), {}, &ClockPeriod::ahead)->ahead;
            Rc gone = catalogue->sql().list(
                ids,
                "SELECT version FROM archives WHERE lastDay <= ?1 + ?2 AND lastDay <= ?1 + ifnull((SELECT "
                "ahead FROM clocks WHERE number <= max(version, dated) ORDER BY number DESC LIMIT 1), 0) "
                "AND daysAfterEvent IS NULL AND held = 0 LIMIT ?3",
                time.now(), ahead, stepVersions);
            for (auto id = ids.begin(); gone.ok() && id != ids.end(); ++id)
                gone = changes.removeArchived(*id);
            // Counted out here because the loop ends with the first batch that finds none.
            removed = ids.size();
            return gone;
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
    // The distance counts in both directions: half an hour before or after the last clean-up
    // nothing is done. If the clock was set back by more, the work goes on, and a `last` in the
    // future becomes 0, which means a full look.
    if (rc.failed() || std::abs(time.now() - last) < hour) return rc;
    if (rc = time.keep(catalogue->sql(), 0); rc.failed()) return rc;  // also when nobody has changed anything
    if (last > time.now()) last = 0;
    running.state("removes versions whose days are over");
    LookedAt look = readLook(catalogue->sql());
    rc = removeExpired(*catalogue, policy, time, last, look);
    // Noted after a failure or a stop as well, as that is when the next clean-up needs it. An
    // earlier failure is the one reported.
    if (const Rc noted = keepLook(catalogue->sql(), look); rc.ok()) rc = noted;
    Seconds kept = 0;  // what restores needed that are over now
    if (rc.ok()) rc = RestoreMoments::takeKept(catalogue->sql(), kept);
    if (rc.ok() && kept != 0) {
        // Starts a second early, so versions that ended at `kept` itself are included. If this is
        // cut off, the later of the two times is noted again and the next clean-up goes on from
        // there.
        LookedAt ofKept{.ended = kept - 1};
        rc = thinEnded(*catalogue, policy, longestTime, ofKept);
        if (rc.failed()) (void)RestoreMoments::noteKept(catalogue->sql(), std::max(kept, ofKept.ended));
    }
    // From here each step runs only if all before it succeeded. After a failure cleanedAt keeps
    // its old value, so the next clean-up computes the same starts of periods and finds its stored
    // look among them.
    if (rc.ok()) rc = RestoreMoments::forget(catalogue->sql());
    if (rc.ok()) rc = removeOldArchives(store, policy);
    if (rc.ok()) removeOldSets(store, time);
    if (rc.ok()) rc = ThinnedVersions(catalogue->sql()).removeOldest();
    if (rc.ok()) rc = DeletedNames(catalogue->sql()).forgetOld(time.now());
    if (rc.ok()) rc = removeEmptyDirectories(*catalogue);
    if (rc.ok())
        rc = catalogue->sql().run("DELETE FROM confirmed WHERE version NOT IN (SELECT id FROM versions)");
    if (rc.ok()) rc = store.containers.removeLeftovers(*catalogue);
    // What has come of age since the look began is for the next one.
    if (rc.ok()) rc = catalogue->sql().run("INSERT OR REPLACE INTO facts VALUES('cleanedAt', ?)", look.begun);
    // The look is dropped only once cleanedAt has been written.
    return rc.ok() ? catalogue->sql().run("DELETE FROM facts WHERE name = ?", factOfLook) : rc;
}

// After many versions have gone at once most of the catalogue is empty. A part of that stays for the next
// ones.
Rc shrinkCatalogue(ObjectStore& store) {
    constexpr std::int64_t worthIt = 4096, together = 1000;  // pages
    CataloguePool::Lease catalogue;
    Rc rc = store.catalogues.borrow(catalogue);
    if (rc.failed()) return rc;
    SqlDatabase& sql = catalogue->sql();
    const std::int64_t all = sql.value(rc, "PRAGMA page_count").value_or(0);
    std::int64_t unused = rc.ok() ? sql.value(rc, "PRAGMA freelist_count").value_or(0) : 0;
    // Worth the work only with at least 4096 unused pages that make up half of the file. Of 20000
    // pages with 12000 unused, (20000 - 12000) / 4 = 2000 stay, which takes ten steps.
    if (rc.failed() || unused < worthIt || unused < all / 2) return rc;
    for (const std::int64_t stay = (all - unused) / 4; rc.ok() && unused > stay; unused -= together) {
        if (threadStopRequested()) return rc::abortedByUser;
        SqlTransaction transaction(sql);
        rc = transaction.begun();
        // The number must match `together`, because the loop subtracts that without asking again.
        // SQLite gives pages back this way only if auto_vacuum is incremental.
        if (rc.ok()) rc = sql.execute("PRAGMA incremental_vacuum(1000)");
        if (rc.ok()) rc = transaction.commit();
    }
    return rc;
}

// Who opens the store next goes on, even if nothing changes until then.
void noteIfCutOff(ObjectStore& store, bool isCutOff) {
    CataloguePool::Lease catalogue;
    // If no catalogue can be borrowed, nothing is noted and the result of the clean-up stays as it
    // is.
    if (store.catalogues.borrow(catalogue).ok())
        (void)catalogue->sql().run(isCutOff ? "INSERT OR IGNORE INTO facts VALUES('cleanUpLeft', 1)"
                                            : "DELETE FROM facts WHERE name = 'cleanUpLeft'");
}

}  // namespace

Rc cleanUp(ObjectStore& store, const PolicySet& policy) {
    ServerProcesses::Running running(store.processes, "Clean-up");
    running.state("gives back the room of what was deleted");
    // A failed step doesn't keep the later ones from running; the first failure is what the caller
    // gets.
    FirstFailure failure;
    failure.note(reclaimSpace(store, policy));  // first: on a full disk nothing else can be done
    failure.note(removeDeletedFileSpaces(store, policy));
    failure.note(settleVersions(store, policy));
    failure.note(removeOld(store, policy, running));
    running.state("gives back the room of what was removed");
    // The second time is for the room of what the steps in between have removed.
    failure.note(reclaimSpace(store, policy));
    failure.note(shrinkCatalogue(store));
    running.state("copies the catalogue");
    failure.note(describeUntold(store, policy));
    failure.note(copyCatalogue(store));
    store.keepReserve();
    // Only a stop that is the first failure counts as cut off. Any other result clears an earlier
    // note.
    noteIfCutOff(store, failure.result() == rc::abortedByUser);
    return failure.result();
}

}  // namespace zar
