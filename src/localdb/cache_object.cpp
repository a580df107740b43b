/*
 * Puts a mutex, a limit on key lengths, tracing and timing round one bTree and looks after its
 * file: opening with retries and an optional lock file, deleting, restarting, copying and
 * compacting. Members that use the tree hold mutex_ for the whole call, and some call others
 * meanwhile, so the same thread must be able to take it again. dbOpen() sets fileName_, on which
 * the later file operations depend. The owner's area of the file holds an OwnerRecord followed by
 * the user's data.
 */
#include "localdb/cache_object.h"

#include <algorithm>

#include "base/threads/threads.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace_diagnostics.h"
#include "localdb/btree.h"

namespace zar {

namespace {

// Database 3 is stored as 35. A stored id below 32 therefore shows that no owner record was
// written.
constexpr std::uint8_t dbidOffset = 32;  // what the file adds to a database id
constexpr std::uint16_t recordMagic = 0xCDEF;
constexpr std::chrono::seconds beforeSecondRemoval{5};

// The owner's area of the database file.
struct OwnerRecord {
    std::uint8_t dbid = 0;
    std::uint16_t recordMagicNumber = recordMagic;
    std::uint8_t versionMajor = 1;
    std::uint8_t versionMinor = 0;

    // The order given here is the layout in the file, so changing it makes existing files
    // unreadable.
    void fields(auto&& field) { field(dbid, Gap<1>{}, recordMagicNumber, versionMajor, versionMinor); }
};
// One byte for the id, a gap of one, two for the magic number and one for each version. The user's
// data begins right behind.
constexpr std::size_t ownerRecordSize = 6;

// Times an operation while somebody wants to know; costs two tests otherwise.
class Timed {
public:
    // Keeps a reference and a pointer, so the total and the text must outlive this object. Callers
    // declare the total first for that reason.
    Timed(cacheObject::Timing& total, const char* what) : total_(total), what_(what) {
        if (traceOn(TR_DBPERF) || traceOn(TR_DBSTATS)) begin_ = std::chrono::steady_clock::now();
    }
    ~Timed() {
        // begin_ stays at its default when neither trace was on at the start, and the operation is
        // then not counted either. Totals thus cover only what ran while tracing was on.
        if (begin_ == std::chrono::steady_clock::time_point{}) return;
        // Where a guard on mutex_ was declared before this object, the totals are still updated
        // under the lock, because the guard is destroyed later.
        const auto time = std::chrono::steady_clock::now() - begin_;
        ++total_.operations;
        total_.time += time;
        ZAR_TRACE(TR_DBPERF, "%s Operation - Elapsed time %s \n", what_, timeText(time));
    }

    // Minutes, seconds and milliseconds: 61234 ms gives 01:01:234. There are no hours, so one hour
    // appears as 60:00:000.
    static std::string timeText(std::chrono::steady_clock::duration time) {
        const auto ms = std::chrono::duration_cast<std::chrono::milliseconds>(time).count();
        if (ms < 1) return "< 1 ms";
        return formatNarrow("%02d:%02d:%03d", static_cast<int>(ms / 60000), static_cast<int>(ms / 1000 % 60),
                            static_cast<int>(ms % 1000));
    }

private:
    cacheObject::Timing& total_;
    const char* what_;
    std::chrono::steady_clock::time_point begin_;
};

Keeping keepingOf(std::uint8_t dbid) {
    // A range test, so it depends on the order of the id constants: a new id between these two
    // becomes a repository.
    return dbid >= dbid::nodeProxy && dbid <= dbid::objects ? Keeping::repository : Keeping::cache;
}

}  // namespace

cacheObject::cacheObject(std::uint16_t dataSize, std::uint16_t keySize, std::uint8_t dbid, DbDisk& disk)
    : disk_(disk),
      dataSize_(dataSize),
      keySize_(keySize),
      dbid_(dbid),
      tree_(std::make_unique<bTree>(disk, dataSize, keepingOf(dbid))) {}

cacheObject::~cacheObject() {
    // A destructor can't report a failure, so the result is dropped. Nobody else may be using the
    // object by now, as the test itself takes no lock.
    if (tree_->isOpen()) static_cast<void>(dbClose().ok());
    if (traceOn(TR_DBPERF) || traceOn(TR_DBSTATS)) traceStatistics();
}

void cacheObject::traceStatistics() const {
    const auto average = [](const Timing& timing) {
        // Without a counted operation there is nothing to divide by.
        return timing.operations == 0 ? std::string("N/A") : Timed::timeText(timing.time / timing.operations);
    };
    traceLine(formatNarrow(
        "\n---------Cumulative DB Statistics---------\n"
        "    Total Query Operations         : %u\n    Total Query Time               : %s\n"
        "    Avg   Query Time               : %s\n    Total Insert/Update Operations : %u\n"
        "    Total Insert Time              : %s\n    Avg   Insert/Update Time       : %s\n"
        "    Total Delete Operations        : %u\n    Total Delete Time              : %s\n"
        "    Avg   Delete Time              : %s\n    Max   Key Length  (characters) : %d\n"
        "----------------------------------------------\n\n",
        queries_.operations, Timed::timeText(queries_.time), average(queries_), updates_.operations,
        Timed::timeText(updates_.time), average(updates_), deletions_.operations,
        Timed::timeText(deletions_.time), average(deletions_), longestKey_));
}

Rc cacheObject::dbOpen(std::u16string_view fileName, const DbOpenMode& mode) {
    const pkMutexGuard hold(mutex_);
    return open(fileName, mode, false);
}

Rc cacheObject::dbOpenReadOnly(std::u16string_view fileName, const DbOpenMode& mode) {
    const pkMutexGuard hold(mutex_);
    return open(fileName, mode, true);
}

// Both callers hold mutex_ already. A database that is open stays as it is, and the call succeeds
// without looking at the name or the mode.
Rc cacheObject::open(std::u16string_view fileName, const DbOpenMode& mode, bool readOnly) {
    if (tree_->isOpen()) return {};
    Timing total;
    const Timed timed(total, "dbOpen(): DB Open");
    // Set before the first try and kept after a failure, so that dbDelete() can remove a file that
    // would not open.
    fileName_ = fileName;

    Rc rc;
    for (int tries = 0;; ++tries) {
        // A lock file taken in an earlier try is kept, and only the database itself is tried
        // again.
        rc = mode.lock && !lock_ ? takeLock() : Rc{};
        // A repository locks its own file, whoever asks for a lock file or not.
        if (rc.ok()) rc = tree_->openBtDb(fileName_, mode.createNew, readOnly);
        // Only a cache may be thrown away and begun anew. A damaged repository is reported to the
        // caller.
        if (mode.renewDamaged && keepingOf(dbid_) == Keeping::cache &&
            (rc == rc::dbNotClosed || rc == rc::dbCorrupt)) {
            traceErrorMsg(TR_CACHEDB, "dbOpen(): '%s' begins anew, rc=%d .\n", fileName_, rc);
            rc = tree_->openBtDb(fileName_, true, readOnly);
        }
        // Only a locked database is worth waiting for. The first try is not a retry: with
        // lockRetries 2 there are up to three attempts.
        if (rc != rc::dbLocked || tries >= mode.lockRetries) break;
        // If the wait itself fails, the result remains dbLocked.
        if (psThreadDelay(mode.lockRetryDelay).failed()) break;
    }
    if (rc.failed()) {
        // A failed opening must not keep others out through the lock file.
        lock_.reset();
        traceErrorMsg(TR_CACHEDB, "dbOpen(): Error opening database '%s', rc=%d .\n", fileName_, rc);
    }
    return rc;
}

// Creates the lock file if need be and locks it. lock_ keeps the file object, and with it the
// lock, until it is reset; if locking fails, the object goes at once and the code, such as
// dbLocked, reaches the retry loop in open().
Rc cacheObject::takeLock() {
    std::unique_ptr<DbFile> file;
    const std::u16string name = fileName_ + u".Lock";
    if (disk_.open(name, DbDisk::Open::always, file).failed()) {
        traceErrorMsg(TR_CACHEDB, "dbOpen(): error opening/creating lock file '%s' .\n", name);
        return rc::dbLockFileFailed;
    }
    const Rc rc = file->lock();
    if (rc.ok()) lock_ = std::move(file);
    return rc;
}

bool cacheObject::dbIsOpen() const {
    const pkMutexGuard hold(mutex_);
    return tree_->isOpen();
}

Rc cacheObject::dbGetLastError() const {
    const pkMutexGuard hold(mutex_);
    return tree_->dbGetLastError();
}

// Marks the file in the same way as the tree does when it meets dbCorrupt itself.
void cacheObject::dbNoteCorrupt() {
    const pkMutexGuard hold(mutex_);
    (void)tree_->file().corrupt();
}

bool cacheObject::dbIsCorrupt() const {
    const pkMutexGuard hold(mutex_);
    return tree_->file().isCorrupt();
}

void cacheObject::dbSetCacheSize(std::size_t bytes) {
    const pkMutexGuard hold(mutex_);
    tree_->file().nodes().setLimit(bytes);
}

Rc cacheObject::dbClose() {
    const pkMutexGuard hold(mutex_);
    if (!tree_->isOpen()) {
        ZAR_TRACE(TR_CACHEDB, "dbClose(): db file '%s' isn't open.\n", fileName_);
        return {};
    }
    Timing total;
    const Timed timed(total, "dbClose(): DB Close");
    const Rc rc = tree_->closeBtDb();
    // Given up only after the tree has been closed, so that whoever waits for the lock file finds
    // the writing finished. This happens after a failed closing too.
    lock_.reset();
    return rc;
}

Rc cacheObject::dbDelete() {
    const pkMutexGuard hold(mutex_);
    // The file is about to go, so nothing in memory is written to it first.
    tree_->discardBtDb();
    tree_->file().forgetOwnerArea();
    const auto remove = [&] {
        const Rc rc = disk_.remove(fileName_);
        // A repository may have a log beside it. It is removed only once the database itself is
        // gone, and its result then counts for both.
        return rc.ok() && keepingOf(dbid_) == Keeping::repository ? disk_.remove(fileName_ + u".redo") : rc;
    };
    Rc rc = remove();
    if (rc.failed()) {
        ZAR_TRACE(TR_CACHEDB, "dbDelete(): first remove('%s'): rc=%d.\n", fileName_, rc);
        // A positive test flag replaces the usual five seconds. mutex_ is held during the wait, so
        // other callers wait as well.
        const std::int32_t seconds = testFlagNumber(TEST_CACHEDELETEREPEATTIME);
        static_cast<void>(
            psThreadDelay(seconds > 0 ? std::chrono::seconds(seconds) : beforeSecondRemoval).ok());
        rc = remove();
    }
    if (rc.failed()) traceErrorMsg(TR_CACHEDB, "dbDelete(): remove('%s'): rc=%d.\n", fileName_, rc);
    lock_.reset();
    return rc;
}

Rc cacheObject::dbRestart(bool lock) {
    const pkMutexGuard hold(mutex_);
    // A copy, because dbDelete() makes the file forget its owner area. It is written back after
    // the new file is open, so the restart loses the entries but not the user's data.
    const std::vector<std::uint8_t> area = tree_->file().ownerArea();
    Rc rc = dbDelete();
    if (rc.ok()) rc = dbOpen(fileName_, {.createNew = true, .lock = lock});
    if (rc.ok() && hasOwnerRecord(area)) rc = tree_->file().setOwnerArea(0, area);
    return rc;
}

Rc cacheObject::dbUpdEntry(std::u16string_view key, ByteView record) {
    const pkMutexGuard hold(mutex_);
    const InstrInterval measured(InstrCategory::dbInsUpdate);
    const Timed timed(updates_, "dbUpdEntry(): DB Insert/Update Entry");
    // The longest key allowed has keySize_ - 1 characters: with a limit of 10, nine pass and ten
    // are refused.
    if (key.size() >= keySize_) {
        traceErrorMsg(TR_CACHEDB,
                      "dbUpdEntry(): Size %d of key '%s' equals or exceeds DB maximum key size %d .\n",
                      key.size(), key, keySize_);
        return rc::nameTooLong;
    }
    longestKey_ = std::max(longestKey_, key.size());
    const Rc rc = tree_->Insert(key, record);
    if (rc.failed()) traceErrorMsg(TR_CACHEDB, "dbUpdEntry(): Insert(): rc=%d\n", rc);
    return rc;
}

Rc cacheObject::dbDelEntry(std::u16string_view key) {
    const pkMutexGuard hold(mutex_);
    const InstrInterval measured(InstrCategory::dbDelete);
    const Timed timed(deletions_, "dbDelEntry(): DB Del Entry");
    if (key.size() > keySize_) {
        traceErrorMsg(TR_CACHEDB, "dbDelEntry(): Size %d of key '%s' exceeds DB maximum key size %d .\n",
                      key.size(), key, keySize_);
        return rc::nameTooLong;
    }
    const Rc rc = tree_->Delete(key);
    // The entry is gone either way, so a missing one counts as deleted.
    if (rc == rc::notFound) return {};
    if (rc.failed()) traceErrorMsg(TR_CACHEDB, "dbDelEntry(): Delete(): rc=%d\n", rc);
    return rc;
}

Rc cacheObject::dbQueryEntry(std::u16string_view key, std::span<std::uint8_t> record) {
    const pkMutexGuard hold(mutex_);
    const InstrInterval measured(InstrCategory::dbQuery);
    const Timed timed(queries_, "dbQueryEntry(): DB Query Entry");
    if (key.size() >= keySize_) {
        ZAR_TRACE(TR_CACHEDB,
                  "dbQueryEntry():  Size %d of key '%s' equals or exceeds DB maximum key size %d .\n",
                  key.size(), key, keySize_);
        // dbUpdEntry() stores no key this long, so the answer is that it is not there, and not an
        // error as in an update.
        return rc::notFound;
    }
    longestKey_ = std::max(longestKey_, key.size());
    const Rc rc = tree_->Search(key, record);
    if (rc.failed() && rc != rc::notFound) traceErrorMsg(TR_CACHEDB, "dbQueryEntry(): Search(): rc=%d\n", rc);
    return rc;
}

// Success is never returned: alreadyExists means yes, notFound means no, and other codes are
// failures. The record is read only because the search needs a buffer of the full size.
Rc cacheObject::dbEntryExists(std::u16string_view key) {
    std::vector<std::uint8_t> record(dataSize_);
    const Rc rc = dbQueryEntry(key, record);
    return rc.ok() ? rc::alreadyExists : rc;
}

Rc cacheObject::dbRenEntry(std::u16string_view oldKey, std::u16string_view newKey, bool replace) {
    // Without this the entry would be written over itself and then deleted.
    if (oldKey == newKey) return {};
    // Held over all steps, so other threads see no state in which both entries or a half-done
    // renaming exist.
    const pkMutexGuard hold(mutex_);
    std::vector<std::uint8_t> record(dataSize_);
    Rc rc = dbQueryEntry(oldKey, record);
    if (rc.failed()) return rc;
    // With replace the new key is treated as missing, and the update overwrites whatever is there.
    // Without it an existing entry keeps its record, and only the old one is deleted.
    rc = replace ? Rc{rc::notFound} : dbEntryExists(newKey);
    if (rc == rc::notFound)
        rc = dbUpdEntry(newKey, record);
    else if (rc == rc::alreadyExists)
        rc = {};
    // The old entry goes last, so a failure before this leaves it in place.
    return rc.ok() ? dbDelEntry(oldKey) : rc;
}

Rc cacheObject::dbQuery(const Callback& callback, std::u16string_view startKey) {
    const pkMutexGuard hold(mutex_);
    Timing total;
    const Timed timed(total,
                      startKey.empty() ? "dbQuery(): DB Walk Entire DB" : "dbQuery(): DB Walk Partial DB");
    const InstrInterval measured(InstrCategory::dbTreewalk);
    // The callback runs with mutex_ held. It may use this object from the same thread, while other
    // threads wait until the walk ends.
    const Rc rc = tree_->WalkSubTree(startKey, [&](std::u16string_view key, ByteView record) {
        const InstrInterval inCallback(InstrCategory::dbTreewalkCallback);
        return callback(key, record);
    });
    // A callback returns finished to stop early, which is a success for the caller. Other failures
    // are passed on.
    if (rc == rc::finished) return {};
    if (rc.failed()) traceErrorMsg(TR_CACHEDB, "dbQuery(): WalkTree(): rc = %d.\n", rc);
    return rc;
}

bool cacheObject::hasOwnerRecord(ByteView area) {
    OwnerRecord record;
    return readRecord(area, record) && record.dbid >= dbidOffset && record.recordMagicNumber == recordMagic;
}

std::vector<std::uint8_t> cacheObject::dbGetUserCtrlData() const {
    const pkMutexGuard hold(mutex_);
    const std::vector<std::uint8_t>& area = tree_->file().ownerArea();
    // The result has userDataSize bytes whatever the area holds; what the area doesn't fill stays
    // zero.
    std::vector<std::uint8_t> data(userDataSize);
    std::copy_n(area.begin() + ownerRecordSize, std::min(area.size() - ownerRecordSize, data.size()),
                data.begin());
    return data;
}

Rc cacheObject::dbSetUserCtrlData(ByteView data) {
    const pkMutexGuard hold(mutex_);
    if (!tree_->isOpen()) return rc::dbUnusable;
    if (data.size() > userDataSize) return rc::invalidParameter;
    // Begins as zeros and is written as a whole, so shorter data also clears the rest of what was
    // stored before.
    std::vector<std::uint8_t> record(ownerRecordSize + userDataSize);
    if (!writeRecord(OwnerRecord{.dbid = static_cast<std::uint8_t>(dbid_ + dbidOffset)}, record))
        return rc::invalidParameter;
    std::copy(data.begin(), data.end(), record.begin() + ownerRecordSize);
    const Rc rc = tree_->file().setOwnerArea(0, record);
    if (rc.failed()) traceErrorMsg(TR_CACHEDB, "dbWriteCntrlRec(): WriteCtrlRec(): rc=%d\n", rc);
    return rc;
}

std::u16string cacheObject::dbGetFileName() const {
    const pkMutexGuard hold(mutex_);
    return fileName_;
}

// An open tree tells its own size; otherwise the file is asked. Zero also stands for a name never
// set and for a file that can't be opened or measured.
std::uint64_t cacheObject::dbGetSize() const {
    const pkMutexGuard hold(mutex_);
    if (tree_->isOpen()) return tree_->dbSize();
    std::unique_ptr<DbFile> file;
    std::uint64_t size = 0;
    if (fileName_.empty() || disk_.open(fileName_, DbDisk::Open::existing, file).failed() ||
        file->size(size).failed())
        return 0;
    return size;
}

Rc cacheObject::dbCopy(std::u16string_view destination) {
    const pkMutexGuard hold(mutex_);
    // The destination is begun from scratch, so copying onto the open file itself would destroy
    // the source.
    if (!tree_->isOpen() || destination.empty() || destination == fileName_) return rc::dbUnusable;
    // Until it is whole the copy needs no log, whatever it is a copy of.
    bTree copy(disk_, dataSize_, Keeping::cache);
    Rc rc = copy.openBtDb(destination, true);
    const std::vector<std::uint8_t>& area = tree_->file().ownerArea();
    if (rc.ok() && hasOwnerRecord(area)) rc = copy.file().setOwnerArea(0, area);
    if (rc.ok())
        rc = tree_->WalkTree(
            [&](std::u16string_view key, ByteView record) { return copy.Insert(key, record); });
    if (rc.ok()) rc = copy.closeBtDb();
    std::unique_ptr<DbFile> file;
    if (rc.ok()) rc = disk_.open(destination, DbDisk::Open::existing, file);
    // The content must have reached the disk before success is reported, because dbReclaimSpace()
    // then puts the copy in the place of the original.
    if (rc.ok()) rc = file->sync();
    if (rc.failed()) {
        traceErrorMsg(TR_CACHEDB, "dbCopy(): error %d creating database '%s'.\n", rc, destination);
        copy.discardBtDb();
        // Nothing half made stays behind. The first error is what the caller gets, whatever comes
        // of the removal.
        static_cast<void>(disk_.remove(destination).ok());
    }
    return rc;
}

Rc cacheObject::dbReclaimSpace(bool keepCopy, std::u16string_view saveDirectory) {
    const pkMutexGuard hold(mutex_);
    if (!tree_->isOpen() || tree_->file().readOnly()) return rc::dbUnusable;
    if (keepCopy) {
        std::u16string kept = fileName_;
        if (!saveDirectory.empty()) {
            if (const Rc rc = disk_.makePath(saveDirectory); rc.failed()) return rc;
            kept = saveDirectory;
            if (kept.back() != u'\\') kept += u'\\';
            // Takes the part behind the last backslash; without one, rfind() + 1 wraps to 0 and
            // gives the whole name. For C:\db\a.db and the directory D:\keep the copy is
            // D:\keep\a.db.reclaim.copy.
            kept += fileName_.substr(fileName_.rfind(u'\\') + 1);
        }
        // If the copy that was asked for can't be made, the original is left as it is.
        if (const Rc rc = dbCopy(kept + u".reclaim.copy"); rc.failed()) return rc;
    }

    // The file stays, open and locked, until the copy has taken its name.
    const std::u16string compact = fileName_ + u".reclaim";
    if (const Rc rc = dbCopy(compact); rc.failed()) return rc;
    if (const Rc rc = disk_.rename(compact, fileName_); rc.failed()) {
        traceErrorMsg(TR_CACHEDB, "dbReclaimSpace(): rename operation failed, rc=%d.\n", rc);
        // The tree still has its old file open and goes on with it; only the unused copy is
        // removed.
        static_cast<void>(disk_.remove(compact).ok());
        return rc;
    }
    // What is in memory belongs to the file just replaced, and its entries are already in the
    // copy, so it is discarded and not written.
    tree_->discardBtDb();
    const Rc rc = tree_->openBtDb(fileName_, false);
    if (rc.failed()) {
        traceErrorMsg(TR_CACHEDB, "dbReclaimSpace(): error opening reclaimed db '%s' .\n", fileName_);
        // The database is closed now, so the lock file is given up as after a failed dbOpen().
        lock_.reset();
    }
    return rc;
}

// Tries to lock the file and takes only dbLocked as a yes; a missing file is not in use. A lock
// gained by the test ends with the local file object.
bool cacheObject::dbIsInUse(std::u16string_view fileName, DbDisk& disk) {
    std::unique_ptr<DbFile> file;
    return disk.open(fileName, DbDisk::Open::existing, file).ok() && file->lock() == rc::dbLocked;
}

Rc cacheObject::dbReadCtrlRec(std::u16string_view fileName, ControlRecord& record, DbDisk& disk) {
    record = {};
    zar::ControlRecord control;
    const Rc rc = bTree::btDbReadCtrlRec(disk, fileName, control);
    // For a corrupt file the header has been read, so its state can be told even though the call
    // fails.
    if (rc.ok() || rc == rc::dbCorrupt) record.state = control.header.dbState;
    if (rc.failed()) return rc;
    OwnerRecord owner;
    if (!readRecord(control.ownerArea, owner) || owner.recordMagicNumber != recordMagic)
        return rc::dbBadMagic;
    if (owner.versionMajor != 1) return rc::dbRecordDownlevel;
    // Takes off what was added on writing: 35 in the file is database 3.
    record.dbid = static_cast<std::uint8_t>(owner.dbid - dbidOffset);
    record.userData.assign(control.ownerArea.begin() + ownerRecordSize, control.ownerArea.end());
    record.userData.resize(userDataSize);
    return {};
}

// Narrows the codes to those a cache reports. Whatever isn't listed becomes cacheFailed, notFound
// included, so a caller to whom a missing entry matters has to test for it first.
Rc mapDBResult(Rc result) {
    const Rc mapped = result.ok()                 ? Rc{}
                      : result == rc::diskFull    ? rc::cacheDiskFull
                      : result == rc::noMemory    ? rc::noMemory
                      : result == rc::nameTooLong ? rc::cacheKeyTooLong
                                                  : rc::cacheFailed;
    ZAR_TRACE(TR_BACACHE, "mapDBResult(): mapped db result code %d to retcode %d .\n", result, mapped);
    return mapped;
}

}  // namespace zar
