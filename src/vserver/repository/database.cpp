/*
 * Opens, checks and closes one database file, whose control record holds its kind, its counters
 * and the process that has it open. A damaged file gives way to its copy or a new one; then
 * readControl claims the file and calls begin or recount of the derived class. After beginChanges,
 * put and erase call remember before they write, so that undoChanges can restore each record.
 * close stores the counters and renews the copy when it is due.
 */
#include "vserver/repository/database.h"

#include <algorithm>

#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "localdb/codes.h"
#include "platform/files/files.h"
#include "platform/processes/process.h"

namespace zar {

static constexpr std::size_t controlSize = 544;

// The places come in pairs, length before offset, with offsets counted from the start of the whole
// key; there is room for six names. Separators are added between names only: "::OBJECT::" with
// "ab" and "c" gives "::OBJECT::ab::c" and the places 2, 10, 1, 14.
LqKey lqKey(std::u16string_view prefix, std::initializer_list<std::u16string_view> names) {
    LqKey key{std::u16string(prefix)};
    std::size_t place = 0;
    for (const std::u16string_view name : names) {
        if (place > 0) key.text += u"::";
        key.places[place++] = static_cast<std::uint16_t>(name.size());
        key.places[place++] = static_cast<std::uint16_t>(key.text.size());
        key.text += name;
    }
    return key;
}

// An offset of 0 ends the list, not a length of 0: an empty name is kept, and none starts at 0
// because the prefix stands there. One pair that reaches past the key makes the whole answer
// empty, so callers look at the number of names first.
std::vector<std::u16string> lqNames(std::u16string_view key, const std::array<std::uint16_t, 12>& places) {
    std::vector<std::u16string> names;
    for (std::size_t i = 0; i < places.size() && places[i + 1] != 0; i += 2) {
        if (std::size_t{places[i]} + places[i + 1] > key.size()) return {};
        names.emplace_back(key.substr(places[i + 1], places[i]));
    }
    return names;
}

LqDatabase::LqDatabase(const Kind& kind, std::u16string path, std::u16string node)
    : cacheObject(recordSize, longestKey + 1, kind.dbid),
      kind_(kind),
      path_(std::move(path)),
      node_(std::move(node)) {}

// Tries quietly for a second and reports the wait only when more time was granted: the default of
// 60 seconds gives 20 retries 50 ms apart, the message, then 1180 more.
Rc LqDatabase::open(std::chrono::milliseconds wait) {
    if (dbIsOpen()) return {};
    constexpr std::chrono::milliseconds delay(50), unnoticed(1000);
    DbOpenMode mode{.lockRetries = static_cast<int>(std::min(wait, unnoticed) / delay),
                    .lockRetryDelay = delay};
    Rc rc = dbOpen(path_, mode);
    if (rc == rc::dbLocked && wait > unnoticed) {
        nlPrintf(26452, node_);
        mode.lockRetries = static_cast<int>((wait - unnoticed) / delay);
        rc = dbOpen(path_, mode);
    }
    if (rc == rc::dbLocked) return rc::timedOut;
    ControlRecord found;  // what begins with anything is no newer program's
    if (rc == rc::dbDownlevel && dbReadCtrlRec(path_, found) == rc::dbBadMagic) rc = rc::dbBadMagic;
    // By the copy, and when that is damaged, too, by a new one.
    for (int tries = 0; tries < 2 && (rc == rc::dbCorrupt || rc == rc::dbBadMagic); ++tries)
        rc = replaceDamaged();
    if (rc.ok()) rc = readControl();
    if (rc.failed()) {
        (void)errorLogWrite(formatText(u"The database '%s' can't be opened, rc = %d.\n", path_, rc));
        (void)dbClose();
    }
    return rc;
}

// Judges the copy before it moves anything. One that is missing, damaged or of another level is
// passed over for a new file; one that can't be read for another reason ends the attempt, with
// everything still in its place.
Rc LqDatabase::replaceDamaged() {
    const std::u16string copy = path_ + u".SaveDb", damaged = path_ + u".CorruptDb";
    const auto move = [](const std::u16string& from, const std::u16string& to) {
        return MoveFileExW(from.c_str(), to.c_str(), MOVEFILE_REPLACE_EXISTING) != 0;
    };
    ControlRecord saved;
    lqDbControlRecord control;
    const Rc read = dbReadCtrlRec(copy, saved);
    const bool isUseless = read == rc::notFound || read == rc::dbCorrupt || read == rc::dbBadMagic ||
                           read == rc::dbDownlevel || read == rc::dbRecordDownlevel;
    if (read.failed() && !isUseless) return read;  // a new one would take the copy's place, too
    if (!move(path_, damaged)) return rc::dbCorrupt;
    // Left under its old name, it would lie beside a file that it doesn't belong to.
    if (psFileExists(path_ + u".redo")) (void)move(path_ + u".redo", damaged + u".redo");
    const bool hasCopy = read.ok() && readRecord(saved.userData, control);
    // It serves once: damage that shows later would come back with it each time.
    if (hasCopy && !move(copy, path_)) {
        (void)move(damaged, path_);
        return rc::dbCorrupt;
    }
    wasReplaced_ = true;
    // All that was backed up since is forgotten.
    const std::string said =
        hasCopy ? nlMsgText(1700, path_, dateToString(control.lastSave)) : nlMsgText(26453, path_, damaged);
    (void)errorLogWrite(said);
    if (hasCopy)
        nlPrintf(1700, path_, dateToString(control.lastSave));
    else
        nlPrintf(26453, path_, damaged);
    return dbOpen(path_);
}

// File spaces are counted in numbers half as long: both stand where the first one does elsewhere.
constexpr std::uint32_t ofFileSpaces = 2;

// The count goes into the upper 32 bits of the first number: last 5 and count 3 become
// 0x0000000300000005. readControl takes them apart again.
LqCounters LqDatabase::storedCounters() const {
    if (kind_.type != ofFileSpaces) return counters_;
    return {(counters_.last & 0xFFFFFFFF) | counters_.count << 32, 0};
}

Rc LqDatabase::readControl() {
    if (!readRecord(dbGetUserCtrlData(), control_)) return rc::dbCorrupt;
    const bool isNew = control_.type == 0;
    if (isNew) {
        control_ = {};
        control_.type = kind_.type;
        control_.name.text = kind_.name;
        control_.node.text = node_;
        control_.lastReclaim = dateGetCurrent();
    }
    if (control_.type != kind_.type || control_.magic != lqDbMagic || control_.version != lqDbVersion) {
        ZAR_TRACE(TR_CACHEDB, "Integrity check failed, db type %d, expected %d.\n", control_.type,
                  kind_.type);
        return rc::dbBadMagic;
    }
    counters_ = control_.counters;
    if (kind_.type == ofFileSpaces && counters_.count == 0)  // else an older file
        counters_ = {counters_.last & 0xFFFFFFFF, counters_.last >> 32};
    const bool wasLeft = control_.openedBy != 0;
    if (wasLeft)
        ZAR_TRACE(TR_CACHEDB, "Previous process %u ended without closing the database '%s'\n",
                  control_.openedBy, path_);
    control_.lastAccess = dateGetCurrent();
    // Written before recount, so that a stop or a failure during the recount leads to another one
    // at the next opening.
    control_.openedBy = GetCurrentProcessId();
    if (const Rc rc = writeControl(); rc.failed()) return rc;
    return isNew ? begin() : wasLeft ? recount() : rc::success;
}

Rc LqDatabase::writeControl() {
    std::vector<std::uint8_t> bytes(controlSize);
    control_.counters = storedCounters();
    return writeRecord(control_, bytes) ? dbSetUserCtrlData(bytes) : rc::invalidParameter;
}

Rc LqDatabase::close() {
    if (!dbIsOpen()) return {};
    const dsDate now = dateGetCurrent();
    FirstFailure failure;
    failure.note(put(lqKey(u"::0::GLOBALINFO", {}), LqEntry::global, storedCounters()));
    // The date moves on only when room was really given back; otherwise the next close tries
    // again.
    if (dateDiffDays(now, control_.lastReclaim) >= control_.reclaimInterval && dbReclaimSpace().ok())
        control_.lastReclaim = now;
    const bool isDue = !dbIsCorrupt() && (wasReplaced_ || control_.lastSave.isZero() ||
                                          dateDiffDays(now, control_.lastSave) >= control_.saveInterval);
    // Both fields are written before the copy is made. The copy then carries its own date and
    // counts as closed, so it needs no recount when it takes a damaged file's place.
    if (isDue) control_.lastSave = now;
    control_.openedBy = 0;
    failure.note(writeControl());
    if (isDue) saveCopy();
    failure.note(dbClose());
    wasReplaced_ = false;
    return failure.result();
}

// --- Changes that may be undone ---

Rc LqDatabase::remember(std::u16string_view key) {
    if (!before_) return {};
    // The first entry of a key stays, however often the key changes afterwards: undoing must lead
    // back to the state at beginChanges.
    const auto [record, isNew] = before_->records.try_emplace(std::u16string(key));
    if (!isNew) return {};
    record->second.resize(recordSize);
    const Rc rc = dbQueryEntry(key, record->second);
    if (rc.failed() && rc != rc::notFound) {  // nothing is changed there, and nothing undone
        before_->records.erase(record);
        return rc;
    }
    // An empty entry stands for a missing record. Zeros at the end are dropped to save memory, and
    // undoChanges fills them up again to recordSize.
    if (rc == rc::notFound) record->second.clear();
    while (!record->second.empty() && record->second.back() == 0) record->second.pop_back();
    record->second.shrink_to_fit();
    return {};
}

// Needs a beginChanges before it. It writes past put and erase, which would remember again, and
// goes on after a failure to restore as much as it can.
Rc LqDatabase::undoChanges() {
    FirstFailure failure;
    for (auto& [key, record] : before_->records) {
        if (record.empty()) {
            failure.note(dbDelEntry(key));
            continue;
        }
        record.resize(recordSize);
        failure.note(dbUpdEntry(key, record));
    }
    counters_ = before_->counters;
    before_.reset();
    return failure.result();
}

// The old copy stays until the new one is whole.
void LqDatabase::saveCopy() {
    const std::u16string copy = path_ + u".SaveDb", beside = copy + u".new";
    Rc rc = dbCopy(beside);
    if (rc.ok() && MoveFileExW(beside.c_str(), copy.c_str(), MOVEFILE_REPLACE_EXISTING) == 0)
        rc = rc::writeFailed;
    if (rc.failed())
        (void)errorLogWrite(formatText(u"Copy of '%s' to '%s' failed, rc = %d.\n", path_, copy, rc));
}

// Keys come in order, so the first one without the prefix ends the walk. The header is checked
// before `take` sees the record. A corrupt record, found here or by `take`, is noted in the
// database, and close asks for that before it makes a copy.
Rc LqDatabase::walk(
    std::u16string_view prefix,
    const std::function<Rc(std::u16string_view, const lqDbRecordHeader&, const Names&, ByteView)>& take,
    std::u16string_view from) {
    const Rc rc = dbQuery(
        [&](std::u16string_view key, ByteView record) -> Rc {
            if (!key.starts_with(prefix)) return rc::finished;
            lqDbRecordHeader header;
            if (!readRecord(record, header) || header.magic != lqDbMagic) return rc::dbCorrupt;
            return take(key, header, lqNames(key, header.places), record);
        },
        std::max(prefix, from));
    if (rc == rc::dbCorrupt) dbNoteCorrupt();
    return rc;
}

}  // namespace zar
