/*
 * Keeps a lasting log of what changed on a volume, in one database file per volume, with a control
 * record that names the volume and its snapshots and tells whether the log was closed.
 * snapdiffDBInit opens the file and marks the record open, changes are then added, queried and
 * deleted once committed, and SnapdiffDBClose marks it closed. A process that ends in between
 * leaves the open mark behind. SnapdiffCheckDB finds it by reading the record alone and reports
 * the log as corrupt, which SnapdiffMapResetRc turns into a reset.
 */
#include "filespace/snapshot_log.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/dates.h"
#include "base/trace/trace_diagnostics.h"
#include "filespace/codes.h"
#include "localdb/codes.h"
#include "object/attributes.h"
#include "platform/processes/process.h"
#include "platform/text/text.h"

namespace zar {

namespace {

constexpr char16_t lastPlainCharacter = 0x7F;

// Volume names of a filer may hold what file names can't; none may lead elsewhere.
std::u16string asFileName(std::u16string_view volume) {
    std::u16string name;
    for (const char16_t unit : volume) {
        // The percent sign is replaced as well, so that different names give different texts:
        // `a/b` becomes `a%2Fb`, while a volume really called `a%2Fb` becomes `a%252Fb`.
        if (unit < u' ' || std::u16string_view(u"\\/:*?\"<>|%").find(unit) != std::u16string_view::npos)
            name += formatText(u"%%%02X", static_cast<unsigned>(unit));
        else
            name += unit;
    }
    return name;
}

Rc readControl(const std::u16string& file, SnapdiffControl& control, DbState& state) {
    cacheObject::ControlRecord record;
    const Rc rc = cacheObject::dbReadCtrlRec(file, record);
    // This is the database's own mark, apart from the state in the log's control record;
    // SnapdiffCheckDB looks at both.
    state = record.state;
    if (rc == rc::notFound) return rc::snapLogMissing;
    if (rc == rc::dbDownlevel || rc == rc::dbRecordDownlevel) return rc::snapLogDownlevel;
    if (rc == rc::dbBadMagic || rc == rc::dbCorrupt) return rc::snapLogCorrupt;
    if (rc.failed()) return rc == rc::readFailed ? rc::snapLogUnreadable : rc::snapLogNotOpened;
    // The database can be intact and still hold no control record of this log, so its user data is
    // checked separately.
    if (!readRecord(record.userData, control) || control.magic != SnapdiffControl::magicNumber)
        return rc::snapLogCorrupt;
    // Exactly version 2.1 is accepted; a later one such as 2.2 is reported as downlevel too.
    return control.versionMajor == 2 && control.versionMinor == 1 ? Rc{} : rc::snapLogDownlevel;
}

}  // namespace

SnapdiffAction SnapdiffMapChangeType(std::u16string_view changeType) {
    return changeType == u"file_creation"        ? SnapdiffAction::create
           : changeType == u"inode_modification" ? SnapdiffAction::modify
           : changeType == u"file_deletion"      ? SnapdiffAction::remove
                                                 : SnapdiffAction::other;
}

void SnapdiffCounts::count(SnapdiffAction action, SnapdiffType type) {
    // Whatever is not a directory counts as a file. The action `other` is counted without this
    // distinction.
    const bool directory = type == SnapdiffType::directory;
    switch (action) {
        case SnapdiffAction::create:
            ++(directory ? dirCreates : fileCreates);
            return;
        case SnapdiffAction::modify:
            ++(directory ? dirModifies : fileModifies);
            return;
        case SnapdiffAction::remove:
            ++(directory ? dirDeletes : fileDeletes);
            return;
        case SnapdiffAction::other:
            break;
    }
    ++others;
}

std::u16string SnapdiffDBGetDBFileName(std::u16string_view directory, std::u16string_view volume) {
    // An empty result means failure to the callers, which answer it with -1.
    if (volume.empty()) return {};
    std::u16string path(directory.empty() ? u"." : directory);
    // Asking for the name also creates the directory, so even a mere check of a log can leave a
    // new directory behind.
    if (const Rc rc = psFileCreateDir(path); rc.failed()) {
        traceErrorMsg(TR_SNAPDIFFDB, "SnapdiffDBGetDBFileName(): utBuildPath('%s') returned %d .\n", path,
                      rc);
        return {};
    }
    // `C:\logs` and `C:\logs\` lead to the same file. The path is never empty here, since an empty
    // directory has become `.` above.
    if (path.back() != u'\\') path += u'\\';
    return path + u"SnapdiffChangeLog__" + asFileName(volume) + u"__.krvDB";
}

SnapdiffDB::~SnapdiffDB() {
    // A log still open is marked closed and its entries are kept. A destructor can't return a
    // failure, so the result is dropped; call SnapdiffDBClose directly where it matters.
    static_cast<void>(SnapdiffDBClose(Closing::keep).ok());
}

Rc SnapdiffDB::writeControl() {
    std::vector<std::uint8_t> bytes(SnapdiffControl::size);
    if (!writeRecord(control_, bytes)) return rc::invalidParameter;
    return dbSetUserCtrlData(bytes);
}

Rc SnapdiffDB::snapdiffDBInit(std::u16string_view volume, std::u16string_view newBase,
                              std::u16string_view newDiff, std::u16string_view mountPoint,
                              std::uint16_t batchSize, std::u16string_view directory, bool create) {
    // An open log stays as it is and the arguments are not looked at. To change the volume or the
    // snapshots, close it first.
    if (dbIsOpen()) return {};
    const std::u16string file = SnapdiffDBGetDBFileName(directory, volume);
    if (file.empty()) return -1;
    Rc rc = dbOpen(file, {.createNew = create, .lock = true});
    if (rc.failed()) {
        traceErrorMsg(TR_SNAPDIFFDB, "snapdiffDB::snapdiffDBInit(): dbOpen('%s') returned %d.\n", file, rc);
        if (rc == rc::dbLocked) return rc::snapLogInUse;
        return rc == rc::dbNotClosed || rc == rc::dbCorrupt ? rc::snapLogCorrupt : mapDBResult(rc);
    }

    control_ = {};
    previousBase_.clear();
    batchSize_ = batchSize;
    SnapdiffControl known;
    // A state of `none` means that no control record was written yet, so there is nothing to
    // compare and the log starts from the empty record set above.
    if (readRecord(dbGetUserCtrlData(), known) && known.state != SnapdiffControl::State::none) {
        // Any state but `closed` is refused, which includes a log whose last process ended without
        // closing it.
        if (known.magic != SnapdiffControl::magicNumber || known.initialized != 1 ||
            known.state != SnapdiffControl::State::closed) {
            traceErrorMsg(TR_SNAPDIFFDB,
                          "snapdiffDB::snapdiffDBInit(): change log database '%s' is corrupt.\n", file);
            rc = rc::snapLogCorrupt;
        } else if (known.volume.text != toUtf8(volume)) {
            traceErrorMsg(TR_SNAPDIFFDB,
                          "snapdiffDB::snapdiffDBInit(): Attempt to open change log database with a "
                          "different volume than it was created with.\n");
            rc = -1;
        }
        control_ = known;
        // Saved before the new base snapshot overwrites the old one below.
        previousBase_ = known.baseSnapshot.text;
    }
    if (rc.ok()) {
        control_.volume.text = toUtf8(volume);
        control_.baseSnapshot.text = toUtf8(newBase);
        control_.diffSnapshot.text = toUtf8(newDiff);
        control_.mountPoint.text = toUtf8(mountPoint);
        control_.lastOpened = dateGetCurrent();
        // Written to the file before any entry is added, so that a process that dies later leaves
        // the mark `open` for SnapdiffCheckDB to find.
        control_.state = SnapdiffControl::State::open;
        control_.processId = GetCurrentProcessId();
        rc = writeControl();
    }
    // Refused: the log stays as it was.
    if (rc.failed()) static_cast<void>(dbClose().ok());
    return rc;
}

Rc SnapdiffDB::snapdiffDBAddEntry(std::u16string_view path, SnapdiffChange change, char16_t delimiter,
                                  bool checkExtended) {
    std::u16string key(path);
    // Keys always use the backslash: `/dir/a` with the delimiter `/` is stored as `\dir\a`.
    // Lookups and deletions must use this form.
    std::replace(key.begin(), key.end(), delimiter, u'\\');
    // Replaces whatever the caller had set. A name with U+00E9 sets the mark and a plain ASCII
    // name does not, nor does any name without `checkExtended`.
    change.extendedCharacters = checkExtended && std::any_of(key.begin(), key.end(), [](char16_t c) {
                                    return c > lastPlainCharacter;
                                });

    // A directory that has come, gone or been replaced stays so, whatever has its name now: all that was
    // below it is to be looked at.
    SnapdiffChange known;
    // A directory that was created and is then modified stays `create`. One that was removed and
    // whose name a file then takes is stored as a directory with the action `create`. `known` is
    // read only after the query succeeded.
    const bool isTree = snapdiffDBQueryEntry(key, known).ok() && known.type == SnapdiffType::directory &&
                        known.action != SnapdiffAction::modify;
    const bool merged = isTree && change.action == SnapdiffAction::modify;
    if (isTree) change.type = known.type;
    if (merged) change.action = known.action;
    const Rc rc = mapDBResult(dbPut(key, change));
    // A merged change is not counted, because the entry it went into was counted when it was
    // stored.
    if (rc.ok() && !merged) control_.counts.count(change.action, change.type);
    return rc;
}

Rc SnapdiffDB::snapdiffDBQueryEntry(std::u16string_view key, SnapdiffChange& change) {
    const Rc rc = dbGet(key, change);
    // Passed on unmapped, so that a caller can tell a missing key from a database that failed.
    return rc == rc::notFound ? rc : mapDBResult(rc);
}

Rc SnapdiffDB::SnapdiffDBQuery(const ChangeCallback& callback, std::u16string_view startKey) {
    // Holds the callback's own code, so that its failure reaches the caller as it is and not
    // mapped like a database result.
    Rc answer;
    const Rc rc = dbQuery(
        [&](std::u16string_view key, ByteView record) -> Rc {
            SnapdiffChange change;
            if (!readRecord(record, change)) return rc::dbCorrupt;
            return answer = callback(key, change);
        },
        startKey);
    // A callback that returns `finished` ends the query early without this counting as its
    // failure; the database's result decides then.
    return answer.failed() && answer != rc::finished ? answer : mapDBResult(rc);
}

Rc SnapdiffDB::SnapdiffDBClose(Closing mode) {
    if (!dbIsOpen()) return {};
    if (mode == Closing::reset) return mapDBResult(dbDelete());
    FirstFailure failure;
    control_.state = SnapdiffControl::State::closed;
    failure.note(writeControl());
    // Runs even if the control record could not be written, so the file does not stay open. The
    // first of the two failures is returned.
    failure.note(dbClose());
    return mapDBResult(failure.result());
}

Rc SnapdiffDB::SnapdiffSetResetBit() {
    if (!dbIsOpen()) return {};
    control_.resetBit = 1;
    // Written at once and not only on closing, so the next SnapdiffCheckDB asks for a reset even
    // if this process ends early.
    return mapDBResult(writeControl());
}

void SnapdiffDB::SnapdiffAddCommittedObject(const fileSpec_t& object) {
    // Only noted here; the entry stays in the log until SnapdiffProcessComittedList deletes it.
    // The two parts `\dir` and `\a.txt` join to the key `\dir\a.txt`.
    committed_.push_back(std::u16string(object.hl.view()).append(object.ll.view()));
}

Rc SnapdiffDB::SnapdiffProcessComittedList() {
    FirstFailure failure;
    for (const std::u16string& name : committed_) {
        const Rc rc = dbDelEntry(name);
        if (rc.failed())
            traceErrorMsg(TR_SNAPDIFFDB, "SnapdiffProcessComittedList(): dbDelEntry(%s): rc=%d.\n", name, rc);
        // One failed deletion does not stop the others. The list is emptied afterwards all the
        // same, so a name is tried once.
        failure.note(rc);
    }
    committed_.clear();
    return mapDBResult(failure.result());
}

Rc SnapdiffDB::processSnapdiffFailuresList(const std::vector<SnapdiffFailure>& failures) {
    FirstFailure failure;
    for (const SnapdiffFailure& object : failures) {
        const bool file = objectType::isFile(object.type);
        const SnapdiffChange change{.type = file ? SnapdiffType::file : SnapdiffType::directory};
        // Stored directly and not through snapdiffDBAddEntry: an entry of the same name is
        // replaced without merging, and the name must already have the form of a key.
        const Rc rc = mapDBResult(dbPut(object.name, change));
        if (rc.ok()) control_.counts.count(change.action, change.type);
        failure.note(rc);
    }
    return failure.result();
}

Rc snapdiffResetDB(std::u16string_view directory, std::u16string_view volume) {
    const std::u16string file = SnapdiffDBGetDBFileName(directory, volume);
    if (file.empty()) return -1;
    cacheObject log(40, 6000, dbid::snapshotLog);
    Rc rc = log.dbOpen(file, {.createNew = true, .lock = true});
    if (rc.ok()) rc = log.dbClose();
    if (rc.failed())
        traceErrorMsg(
            TR_SNAPDIFFDB,
            "snapdiffDB::snapdiffDBResetDB(): error resetting change log db '%s': dbOpen: result=%d.\n", file,
            rc);
    // Every failure of the database becomes `refused`; the actual code is only in the trace.
    return rc.ok() ? Rc{} : rc::refused;
}

Rc SnapdiffCheckDB(std::u16string_view volume, std::u16string_view directory) {
    const std::u16string file = SnapdiffDBGetDBFileName(directory, volume);
    if (file.empty() || directory.empty()) return -1;
    SnapdiffControl control;
    DbState state = DbState::closed;
    Rc rc = readControl(file, control, state);
    if (rc == rc::snapLogUnreadable) rc = rc::snapLogCorrupt;
    if (rc.failed()) return rc;
    // Looked at before the open marks, so a log with this bit needs a reset even if it was closed
    // properly.
    if (control.resetBit != 0) return rc::snapLogReset;
    // Both marks must say that the log is closed. If either says open, the next test tells a log
    // in use from one left behind.
    if (control.state != SnapdiffControl::State::open && state != DbState::opened) return {};
    if (cacheObject::dbIsInUse(file)) {
        traceErrorMsg(TR_SNAPDIFFDB,
                      "SnapdiffCheckDB(): change log '%s' is currently being used by process %d.\n", file,
                      control.processId);
        return rc::snapLogInUse;
    }
    traceErrorMsg(TR_SNAPDIFFDB,
                  "SnapdiffCheckDB(): change log '%s' was not closed by a previous process, the change log "
                  "will be reset and a full incremental will be performed.\n",
                  file);
    return rc::snapLogCorrupt;
}

Rc SnapdiffMapResetRc(Rc rc) {
    // These four codes can be cured by starting the log anew. Everything else becomes `refused`,
    // among it `snapLogInUse` and also success, so call this only with a failure.
    return rc == rc::snapLogCorrupt || rc == rc::snapLogMissing || rc == rc::snapLogDownlevel ||
                   rc == rc::snapLogReset
               ? rc::snapLogReset
               : rc::refused;
}

}  // namespace zar
