/*
 * Makes the daily copy of the catalogue and rebuilds a damaged one. Both ways end in copyTo, which
 * fills a file beside the target and renames it, so the target is replaced in one step. A repair
 * examines the catalogue, then the copy if needed, moves the damaged files away, puts a
 * replacement there, takes in what the containers tell and renews the copy. The daily way first
 * has to win a claim, kept in the facts table that all users of the catalogue share.
 */
#include "storage/containers/store_repair.h"

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/long_path.h"
#include "base/files/private_files.h"
#include "base/text/format.h"
#include "localdb/codes.h"
#include "platform/files/files.h"
#include "restore/codes.h"
#include "storage/catalogue/node_keys.h"

namespace zar {
namespace {

// Whether it is time for a copy, and nobody else is at it. On its first day a store has none: its
// containers tell everything.
Rc claimCopy(SqlDatabase& sql, bool& claimed) {
    claimed = false;
    // Due when nextVersion differs from the value noted as copied, and copiedAt is a day old or
    // more. IS NOT also holds while no 'copied' row exists, and a missing copiedAt counts as 0.
    // Without a nextVersion row it is never due.
    const auto isDue = [&](Rc& rc) {
        return sql
            .value(rc,
                   "SELECT 1 FROM facts WHERE name = 'nextVersion' AND "
                   "value IS NOT (SELECT value FROM facts WHERE name = 'copied') AND "
                   "ifnull((SELECT value FROM facts WHERE name = 'copiedAt'), 0) <= ?",
                   secondsNow() - day)
            .has_value();
    };
    Rc rc;
    // Asked once without a transaction, so that the usual answer, no, needs none. It is asked
    // again inside, since another process may have made its claim in between.
    if (!isDue(rc) || rc.failed()) return rc;
    SqlTransaction transaction(sql);
    if (rc = transaction.begun(); rc.failed() || !isDue(rc) || rc.failed()) return rc;
    // The first call only notes the time: 'copied' stays absent, so the first real copy is due a
    // day later.
    const bool isFirst = !sql.value(rc, "SELECT value FROM facts WHERE name = 'copiedAt'");
    if (rc.ok()) rc = sql.run("INSERT OR REPLACE INTO facts VALUES('copiedAt', ?)", secondsNow());
    // Noted before the copying starts, so that others see the claim while this one is still at
    // work.
    if (rc.ok() && !isFirst)
        rc = sql.run(
            "INSERT OR REPLACE INTO facts SELECT 'copied', value FROM facts WHERE name = 'nextVersion'");
    if (rc.ok()) rc = transaction.commit();
    claimed = rc.ok() && !isFirst;
    return rc;
}

// Nobody needs what they held, but each copy reads them, and fails where one is damaged.
Rc writeFreePages(SqlDatabase& sql) {
    // The table takes up the free pages, and dropping it under secure_delete overwrites them with
    // zeros. The recursion counts down from the number of free pages to 0: with 3 of them it gives
    // 3, 2, 1, 0, thus four blobs.
    SqlTransaction transaction(sql);
    Rc rc = transaction.begun();
    if (rc.ok())
        rc = sql.execute(
            "PRAGMA secure_delete = ON; CREATE TABLE freePages(bytes);"
            "INSERT INTO freePages WITH RECURSIVE page(number) AS (SELECT freelist_count FROM "
            "pragma_freelist_count UNION ALL SELECT number - 1 FROM page WHERE number > 0) "
            "SELECT zeroblob(2048) FROM page; DROP TABLE freePages");
    return rc.ok() ? transaction.commit() : rc;
}

Rc copyTo(SqlDatabase& sql, const std::u16string& target) {
    const std::u16string beside = target + u".new";
    FileHandle file;
    // Created as a private file before anything is in it, so its content is at no time open to
    // others.
    Rc rc = psCreatePrivateFile(file, beside);
    if (rc.ok()) rc = sql.copyTo(beside);
    // Damage in free pages alone can be mended, so one more try follows. If the damage is
    // elsewhere, this try fails too and the target stays as it was.
    if (rc == rc::dbCorrupt && writeFreePages(sql).ok()) rc = sql.copyTo(beside);
    // The data must be on the disk before the rename: otherwise a crash could leave the target's
    // name on an incomplete file.
    if (rc.ok()) rc = psFileSync(file);
    if (const Rc closed = file.close(); rc.ok()) rc = closed;
    if (rc.ok() && !MoveFileExW(beside.c_str(), target.c_str(), MOVEFILE_REPLACE_EXISTING))
        rc = rc::ioFailure;
    DWORD ignored = 0;
    if (rc.failed()) uc_DeleteFile(beside, ignored);
    return rc;
}

// One that a newer program has written is not damaged: it fails, and stays as it is.
Rc examine(const std::u16string& path, bool& isSound) {
    isSound = false;
    // A file that is not there counts as unsound, not as a failure: the caller then goes on to the
    // copy or to a new catalogue.
    if (!psFileExists(path)) return {};
    ObjectCatalogue catalogue;
    Rc rc = catalogue.open(path);
    if (rc == rc::dbDownlevel) return rc;
    if (rc.ok()) rc = catalogue.verify();
    isSound = rc.ok();
    // These say nothing of it.
    return rc == rc::tooManyOpen || rc == rc::busy ? rc : rc::success;
}

// With the log that belongs to it.
Rc setAside(const ObjectStore& store, std::u16string& shown) {
    std::u16string to;
    // The first free number is taken: damaged1, or damaged2 if that exists. Only the main file
    // counts, and it is renamed last, so a run after a failed rename comes to the same number
    // again.
    for (int number = 1; to.empty() || psFileExists(store.path(to)); ++number)
        to = formatText(u"catalogue.db.damaged%d", number);
    // A log left behind would lie beside the new database, to which it doesn't belong.
    for (const std::u16string part : {u"-wal", u"-shm", u""}) {
        const std::u16string from = store.path(u"catalogue.db" + part);
        if (!psFileExists(from)) continue;
        if (const Rc rc = psFileRename(from, store.path(to + part)); rc.failed()) return rc;
    }
    shown = store.directory() + u'\\' + to;
    return {};
}

Rc repairCatalogue(ObjectStore& store, StoreRepair& repair) {
    const std::u16string database = store.path(u"catalogue.db"), copy = store.path(u"catalogue.copy");
    if (const Rc rc = examine(database, repair.wasSound); rc.failed()) return rc;
    if (!repair.wasSound) {
        // Both files are examined before anything is moved, so a copy from a newer program ends
        // the repair with the folder unchanged.
        if (const Rc rc = examine(copy, repair.fromCopy); rc.failed()) return rc;
        if (repair.beginsAnew) repair.beginsAnew();
        if (psFileExists(database))
            if (const Rc rc = setAside(store, repair.setAside); rc.failed()) return rc;
        Rc rc;
        if (repair.fromCopy) {
            ObjectCatalogue source;
            rc = source.open(copy);
            // Copied, not renamed: the copy is still there if a later step fails.
            if (rc.ok()) rc = copyTo(source.sql(), database);
        } else {
            rc = ObjectCatalogue::create(database);
        }
        if (rc.failed()) return rc;
    }
    CataloguePool::Lease catalogue;
    if (const Rc rc = store.catalogues.borrow(catalogue); rc.failed()) return rc;
    if (!repair.wasSound && !repair.fromCopy)
        if (const Rc rc = nameServer(store.vault, catalogue->sql()); rc.failed()) return rc;
    // Done for a sound catalogue as well, and after it the copy is renewed without asking whether
    // one is due.
    if (const Rc rc = takeIn(store, *catalogue, repair.taken); rc.failed()) return rc;
    return copyTo(catalogue->sql(), copy);
}

}  // namespace

Rc copyCatalogue(ObjectStore& store) {
    psMakePrivate(store.path(u"catalogue.copy"));  // others could read those of earlier versions
    CataloguePool::Lease catalogue;
    if (const Rc rc = store.catalogues.borrow(catalogue); rc.failed()) return rc;
    bool claimed = false;
    if (const Rc rc = claimCopy(catalogue->sql(), claimed); rc.failed() || !claimed) return rc;
    return copyTo(catalogue->sql(), store.path(u"catalogue.copy"));
}

Rc repairStore(ObjectStore& store, StoreRepair& repair) {
    // Without the key nobody can tell a description from other bytes.
    if (!psFileExists(store.path(u"key"))) return rc::notFound;
    if (const Rc rc = store.openAlone(); rc.failed()) return rc;
    const Rc rc = repairCatalogue(store, repair);
    // Reached after success and failure alike, so the store never stays open for this caller
    // alone.
    store.close();
    return rc;
}

}  // namespace zar
