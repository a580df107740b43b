/*
 * Brings a tree's file from the disk into nodes_ and back. An opening reads what is there, creates
 * a file when there is none to use, lets the redo log replay its changes and sets the file's state
 * last. Later a change passes through prepare, which may run a checkpoint first, and through log.
 * Creating, checkpoints and closing share writeAll, which is told where to write and which state
 * to record. Whether log_ exists decides between the two ways of working, and flags such as
 * touched_ and corrupt_ tell close what happened in between.
 */
#include "localdb/database_file.h"

#include "base/codes.h"
#include "base/trace/trace_diagnostics.h"
#include "localdb/codes.h"

namespace zar {

using namespace dbformat;

namespace {

Rc neverClosed() {
    traceErrorMsg(TR_BTREEDB,
                  "openBtDb(): Previous process didn't close the database, database may be corrupt.\n");
    return rc::dbNotClosed;
}

}  // namespace

DatabaseFile::DatabaseFile(DbDisk& disk, std::uint16_t dataSize, Keeping keeping)
    : disk_(disk),
      dataSize_(dataSize),
      keeping_(keeping),
      nodes_(dataSize,
             keeping == Keeping::cache ? NodeCache::Writing::anyTime : NodeCache::Writing::atCheckpoints) {}

Rc DatabaseFile::open(std::u16string_view name, bool createNew, bool readOnly,
                      const std::function<Rc(const RedoLog::Change&)>& redo) {
    name_ = name;
    readOnly_ = false;
    wasReset_ = touched_ = corrupt_ = halfWritten_ = ownerAreaDamaged_ = false;
    if (keeping_ == Keeping::repository) log_ = std::make_unique<RedoLog>(disk_, name_ + u".redo");

    bool found = false;
    // With createNew an existing file is not read. A repository's file is only locked, and this
    // object holds the lock until open returns, while create puts the new file in its place.
    std::unique_ptr<DbFile> replaced;
    Rc rc;
    if (!createNew)
        rc = openExisting(found);
    else if (log_ && disk_.open(name_, DbDisk::Open::existing, replaced).ok())
        rc = replaced->lock();  // not under somebody's feet
    // At this point found is false for createNew, for a missing file and for a cache that was put
    // aside.
    if (rc.ok() && !found) rc = create(createNew);
    if (rc.ok() && found) rc = redoChanges(redo);
    // Nobody looks for a log beside a file that is only read.
    if (rc.ok() && readOnly && log_ && touched_) rc = checkpoint(false);
    // The log tells an older file that is ours from one that its writer left open.
    if (rc.ok() && !readOnly && log_ && !control_.checked && log_->size() == 0) rc = log_->clear();
    if (rc.ok()) {
        readOnly_ = readOnly;
        // readExisting takes only the state opened for a file that was not closed, so one left as
        // openedReadOnly opens normally next time.
        control_.header.dbState = readOnly ? DbState::openedReadOnly : DbState::opened;
        rc = writeDbState(*file_, control_.header.dbState);
    }
    if (rc.failed()) discard();
    return rc;
}

// A new file appears whole under its name, so no process ever meets half of one.
Rc DatabaseFile::create(bool replace) {
    const std::u16string beside = name_ + u".new";
    if (const Rc rc = disk_.open(beside, DbDisk::Open::always, file_); rc.failed()) {
        traceErrorMsg(TR_BTREEDB, "openBtDb(): Unable to open db file '%s'.\n", name_);
        return rc;
    }
    // The lock comes before the look at name_: another creator may have finished and renamed its
    // file in the meantime, and then the look finds it.
    Rc rc = file_->lock();
    std::unique_ptr<DbFile> other;
    if (rc.ok() && log_ && !replace && disk_.open(name_, DbDisk::Open::existing, other).ok())
        rc = rc::dbLocked;  // somebody else created it just now
    // Open::always may have found the remains of an earlier attempt. They are cut off only under
    // the lock, as they could be another creator's work.
    if (rc.ok()) rc = file_->resize(0);
    if (rc.failed()) return rc;

    // This also drops what readExisting took from a file that was put aside.
    control_ = {};
    control_.header.dbDataLen = dataSize_;
    makeEmpty();
    std::uint64_t end = 0;
    const NodeCache::Write write = [&](std::uint64_t at, ByteView bytes) { return file_->write(at, bytes); };
    rc = writeAll(write, DbState::closed, false, end);
    // The contents must be on the disk before the name leads to them, or a loss of power could
    // leave a repository's name on an unfinished file.
    if (rc.ok() && log_) rc = file_->sync();
    if (rc.ok()) rc = disk_.rename(beside, name_);
    // The log belongs to the replaced file. Removed before the rename, it would be missing if the
    // old file stayed; left over after it, it does no harm, as readExisting removes a log beside a
    // closed file.
    if (rc.ok() && log_) rc = log_->remove();
    if (rc.ok())
        nodes_.written();
    else
        static_cast<void>(disk_.remove(beside).ok());
    // makeEmpty set this, but the file already holds the empty root, so a close without changes
    // needs to write the state only.
    touched_ = false;
    return rc;
}

void DatabaseFile::makeEmpty() {
    nodes_.clear(*file_, control_.size());
    Node& root = nodes_.add();
    nodes_.changed(root);
    control_.header.rootOffset = root.subscript();
    touched_ = true;
}

Rc DatabaseFile::openExisting(bool& found) {
    Rc rc = disk_.open(name_, DbDisk::Open::existing, file_);
    if (rc == rc::notFound) {
        ZAR_TRACE(TR_BTREEDB, "openBtDb(): file '%s' doesn't exist, will be created.\n", name_);
        return {};
    }
    found = true;
    // A cache that somebody has open is one that was not closed, dead or alive.
    if (rc.ok()) rc = file_->lock();
    // For a cache a refused lock and the state opened mean the same to the caller; a repository
    // passes dbLocked on.
    if (rc == rc::dbLocked && !log_) return neverClosed();
    if (rc.ok()) rc = readExisting();
    if (rc == rc::dbDownlevel && !log_) {
        // A cache begins anew; whatever the file was, it stays.
        found = false;
        wasReset_ = true;
        return putAside();
    }
    // The mark makes the next opening stop at the state. If it can't be written, the caller still
    // gets dbCorrupt.
    if (rc == rc::dbCorrupt && !log_ && control_.header.dbState != DbState::corrupt)
        static_cast<void>(writeDbState(*file_, DbState::corrupt).ok());
    return rc;
}

Rc DatabaseFile::readExisting() {
    Rc rc = control_.readHeader(*file_);
    const ControlHeader& header = control_.header;
    if (rc == rc::finished) {
        traceErrorMsg(TR_BTREEDB, "openBtDb(): error reading base control record of '%s'.\n", name_);
        return rc::dbCorrupt;  // it was cut off
    }
    // Another data length counts as another format even if the version fits: with dataSize_ 100
    // and a file made for 96 the result is dbDownlevel.
    if (rc == rc::dbDownlevel || (rc.ok() && header.dbDataLen != dataSize_)) {
        traceErrorMsg(TR_BTREEDB, "openBtDb(): '%s' has version '%d.%d' and data length %d.\n", name_,
                      header.versionMajor, header.versionMinor, header.dbDataLen);
        return rc::dbDownlevel;
    }
    if (rc.failed()) return rc;
    if (header.dbMagic != magic) {
        traceErrorMsg(TR_BTREEDB, "openBtDb(): Invalid Control record, magic number=%04x, expected %04x .\n",
                      header.dbMagic, magic);
        return rc::dbBadMagic;
    }
    if (header.dbState == DbState::corrupt) {
        traceErrorMsg(TR_BTREEDB, "openBtDb(): Can't open database, corruption detected.\n");
        return rc::dbCorrupt;
    }

    const bool notClosed = header.dbState == DbState::opened;
    if (notClosed && !log_) return neverClosed();
    if (notClosed) {
        // Recovery may have changed the control record, so it is read again. The reference header
        // then shows the new values, while notClosed keeps what was found first.
        if (rc = log_->recover(*file_); rc.ok()) rc = control_.readHeader(*file_);
    } else if (log_) {
        rc = log_->remove();  // left behind after everything had reached the file
    }
    // Only in a file that was not closed may the owner's area be damaged here, since its last
    // write may have stopped halfway. redoChanges decides whether the log makes up for it.
    if (rc.ok()) rc = control_.readRest(*file_, notClosed ? &ownerAreaDamaged_ : nullptr);
    if (rc == rc::finished) rc = rc::dbCorrupt;
    // Older writers changed the file in place.
    if (notClosed && rc.ok() && !control_.checked && log_->size() == 0) return neverClosed();
    inFile_ = header;
    if (rc.ok()) rc = nodes_.load(*file_, header, control_.size(), control_.checked);
    if (rc.ok()) rc = readRoot();
    if (rc == rc::dbCorrupt) traceErrorMsg(TR_BTREEDB, "openBtDb(): Corrupt disknode detected.\n");
    return rc;
}

Rc DatabaseFile::readRoot() {
    if (nodes_.slots().empty()) {
        // Older writers could leave a file without a root; this one never does.
        if (control_.checked) return rc::dbCorrupt;
        makeEmpty();
        return {};
    }
    Node* root = nullptr;
    // The node isn't used. Fetching it lets an unreadable root fail the opening and not the first
    // search.
    return nodes_.fetch(control_.header.rootOffset, root);
}

// Under a name that no other file has: nothing is lost by opening it.
Rc DatabaseFile::putAside() {
    // Gives up the file and its lock; create then puts the new file in this member.
    file_.reset();
    std::u16string aside = name_ + u".old";
    for (unsigned i = 2;; ++i) {
        std::unique_ptr<DbFile> taken;
        // Anything but notFound counts as taken, even a file that can't be opened. The names tried
        // are name.old, name.old2, name.old3 and so on.
        if (disk_.open(aside, DbDisk::Open::existing, taken) == rc::notFound) break;
        aside = formatText(u"%s.old%u", name_, i);
    }
    traceErrorMsg(TR_BTREEDB,
                  "openBtDb(): Downlevel db or format change, db will be reset. The old file is now '%s'.\n",
                  aside);
    return disk_.rename(name_, aside);
}

Rc DatabaseFile::redoChanges(const std::function<Rc(const RedoLog::Change&)>& redo) {
    if (!log_) return {};
    // The changes come back through prepare and log. While this is set, neither starts a
    // checkpoint nor appends, so the log isn't altered while it is being replayed.
    redoing_ = true;
    Rc rc = log_->redo([&](const RedoLog::Change& change) {
        touched_ = true;
        if (change.kind != RedoLog::Kind::userData) return redo(change);
        // setOwnerArea logs the whole area, so one such change replaces all of it and mends a
        // damaged one.
        control_.ownerArea.assign(change.bytes.begin(), change.bytes.end());
        ownerAreaDamaged_ = false;
        return writeOwnerArea();
    });
    redoing_ = false;
    if (rc.ok() && ownerAreaDamaged_) rc = rc::dbCorrupt;
    return rc;
}

Rc DatabaseFile::prepare(std::size_t depth, std::size_t entrySize) {
    if (halfWritten_) return rc::ioFailure;
    touched_ = true;
    // The checkpoint runs before the change, when the tree is whole. With a limit of 16 MiB it is
    // due above 8 MiB of changed nodes or a log above 64 MiB. The wider type keeps the product
    // from overflowing.
    if (log_ && !redoing_ &&
        (nodes_.changedBytes() > nodes_.limit() / 2 || log_->size() > 4 * std::uint64_t{nodes_.limit()}))
        if (const Rc rc = checkpoint(false); rc.failed()) return rc;
    return nodes_.prepare(depth, entrySize);
}

Rc DatabaseFile::log(const RedoLog::Change& change) {
    return log_ && !redoing_ ? log_->append(change) : Rc{};
}

Rc DatabaseFile::setOwnerArea(std::size_t offset, ByteView bytes) {
    if (halfWritten_) return rc::ioFailure;
    std::vector<std::uint8_t> area = control_.ownerArea;
    if (offset > area.size()) return rc::invalidParameter;
    // What reaches past the end is dropped: in an area of 4096 bytes, 10 bytes at offset 4090
    // leave 6. An offset equal to the size is accepted and changes nothing.
    std::copy_n(bytes.begin(), std::min(bytes.size(), area.size() - offset), area.begin() + offset);
    // Logged before the file is touched, so that a write that stops halfway can be repeated. If
    // logging fails, the area in memory is still the old one.
    if (const Rc rc = log({RedoLog::Kind::userData, {}, area}); rc.failed()) return rc;
    control_.ownerArea = std::move(area);
    return writeOwnerArea();
}

// The header stays as the file has it: newer nodes may only be in memory.
Rc DatabaseFile::writeOwnerArea() {
    ControlRecord record = control_;
    // If the root moved from subscript 5 to 9 since the last checkpoint, the file must go on
    // naming 5.
    record.header = inFile_;
    record.header.dbState = control_.header.dbState;
    return record.write(*file_);
}

Rc DatabaseFile::corrupt() {
    corrupt_ = true;
    return rc::dbCorrupt;
}

// The control record comes last: in a cache it says that the rest is there.
Rc DatabaseFile::writeAll(const NodeCache::Write& write, DbState state, bool closing, std::uint64_t& end) {
    nodes_.settle();
    if (const Rc rc = nodes_.writeAll(write); rc.failed()) return rc;
    ControlRecord record = control_;
    record.header.dbState = state;
    nodes_.slots().describe(record.header);
    end = nodes_.slots().end();
    if (closing) {
        // The list goes behind the last slot and counts towards the file's length: slots ending at
        // 10000 and a list of 600 bytes make 10600.
        const std::vector<std::uint8_t> list = nodes_.slots().list(record.header);
        if (!list.empty())
            if (const Rc rc = write(end, list); rc.failed()) return rc;
        end += list.size();
    }
    inFile_ = record.header;
    return write(0, record.bytes());
}

Rc DatabaseFile::checkpoint(bool closing) {
    std::uint64_t end = 0;
    const NodeCache::Write toLog = [&](std::uint64_t at, ByteView bytes) { return log_->image(at, bytes); };
    const ControlHeader before = inFile_;
    Rc rc = writeAll(toLog, DbState::opened, closing, end);
    // Space is taken before the log counts as whole, so a full disk voids the checkpoint and
    // doesn't stop it halfway.
    if (rc.ok()) rc = file_->reserve(end);
    if (rc.ok()) rc = log_->whole(end);
    if (rc.failed()) {
        log_->abandon();
        // writeAll has already noted the new header, but the file still has the old one, which
        // writeOwnerArea would otherwise overwrite.
        inFile_ = before;
        return rc;
    }

    // From here on the log finishes what this can't.
    const NodeCache::Write toFile = [&](std::uint64_t at, ByteView bytes) { return file_->write(at, bytes); };
    rc = writeAll(toFile, DbState::opened, closing, end);
    if (rc.ok()) rc = file_->resize(end);
    // Clearing the log gives up the only other copy, so the file must have reached the disk first.
    if (rc.ok()) rc = file_->sync();
    if (rc.ok()) {
        nodes_.written();
        rc = log_->clear();
    }
    // Once set, prepare, setOwnerArea and closeRepository refuse with ioFailure until the file is
    // opened again.
    halfWritten_ = rc.failed();
    return rc;
}

Rc DatabaseFile::close() {
    const Rc rc = log_ ? closeRepository() : closeCache();
    if (rc.failed()) traceErrorMsg(TR_BTREEDB, "closeBtDb(): '%s' could not be written, rc=%d.\n", name_, rc);
    discard();
    return rc;
}

Rc DatabaseFile::closeCache() {
    FirstFailure failure;
    if (touched_) {
        std::uint64_t end = 0;
        const NodeCache::Write write = [&](std::uint64_t at, ByteView bytes) {
            return file_->write(at, bytes);
        };
        // Not yet closed: the file's length comes before.
        failure.note(writeAll(write, DbState::opened, true, end));
        if (failure.result().ok()) failure.note(file_->resize(end));
    }
    if (corrupt_) failure.note(rc::dbCorrupt);
    // The state is the last write. A process that ends before it leaves the state opened, and the
    // next opening refuses the file.
    failure.note(writeDbState(*file_, failure.result().ok() ? DbState::closed : DbState::corrupt));
    return failure.result();
}

Rc DatabaseFile::closeRepository() {
    // The state stays opened and the log stays, so the next opening recovers the file.
    if (halfWritten_) return rc::ioFailure;
    if (corrupt_) {  // the next one that opens it looks for a copy
        const Rc rc = writeDbState(*file_, DbState::corrupt);
        return rc.failed() ? rc : Rc(rc::dbCorrupt);
    }
    if (touched_)
        if (const Rc rc = checkpoint(true); rc.failed()) return rc;
    if (const Rc rc = writeDbState(*file_, DbState::closed); rc.failed()) return rc;
    // Ending between these two steps leaves a closed file with a log, which readExisting removes.
    return log_->remove();
}

// Releases the lock with the file and writes nothing. wasReset_ and corrupt_ keep their values
// until the next opening.
void DatabaseFile::discard() {
    file_.reset();
    log_.reset();
    nodes_.forget();
    readOnly_ = false;
}

}  // namespace zar
