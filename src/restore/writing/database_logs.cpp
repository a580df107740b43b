/*
 * Closes restored files that may be SQLite databases or logs, so that a log is not played into a
 * state it was not made for. close() sorts a file by its name's end and its first bytes:
 * closeDatabase() puts foreign logs aside, and closeLog() may park a log in waiting_ until
 * closeDatabase() or isThere() takes it out. The sets of name hashes tell the threads what has
 * become of a place. They, waiting_ and news_ are guarded by mutex_, which is not recursive, so
 * tell() must be called without holding it.
 */
#include "restore/writing/database_logs.h"

#include <array>
#include <cerrno>
#include <functional>
#include <span>
#include <utility>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/files/long_path.h"
#include "base/messages/global_rc.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/win32_rc.h"
#include "object/file_names.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/sqlite_writer.h"
#include "platform/text/text.h"
#include "restore/codes.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

// The index has to stay last: closeDatabase() goes through these in order and, by the time it gets
// to "-shm", must know whether another log was moved.
constexpr std::array<std::u16string_view, 3> ends = {u"-wal", u"-journal", u"-shm"};

std::u16string nameOf(const fileSpec_t& place) {
    return fmGetFullName(fmResolved(place));
}

SqliteFile kindAt(const std::u16string& name) {
    const LinuxPath path(name);
    return path.error() ? SqliteFile::none : sqliteFileAt(path.c_str());
}

// The same where a log that is overlooked would destroy a database.
Rc lookAt(const std::u16string& name, SqliteFile& kind) {
    // A file that can't be opened also gives none. Only errno tells that descriptors have run out,
    // so an old value must not be left in it.
    errno = 0;
    kind = kindAt(name);
    return kind == SqliteFile::none && lacksFiles(errno) ? rc::tooManyOpen : rc::success;
}

std::size_t keyOf(std::u16string_view name) {
    return std::hash<std::u16string_view>()(name);
}

// The old database is there still, and lacks its last changes.
std::u16string logOfStaying(std::u16string_view log, std::u16string_view aside) {
    // Called when a log could not be moved back to its database. The text goes to the error log at
    // once and is returned for tell().
    std::u16string text = formatText(u"%s has to be called %s again before its database is opened.",
                                     typedPathOf(aside), typedPathOf(log));
    (void)errorLogWrite(text);
    raiseGlobalRC(somethingLeftOut);
    return text;
}

}  // namespace

std::u16string_view endOfLog(std::u16string_view name) {
    // The view points into a literal, so it outlives the name. Callers cut its length off to get
    // the database: "shop.db-wal" without 4 characters is "shop.db".
    for (const std::u16string_view end : ends)
        if (name.ends_with(end)) return end;
    return {};
}

bool mayBeDatabase(const attrib_t& attrib) {
    // A size of 8192 passes, being 16 times 512; 1000 does not, and neither does an empty file.
    constexpr std::uint64_t smallestPage = 512;
    return objectType::isFile(attrib.type) && attrib.fileSize != 0 && attrib.fileSize % smallestPage == 0;
}

void DatabaseLogs::stays(const fileSpec_t& place, const attrib_t& local) {
    if (!mayBeDatabase(local)) return;
    const std::lock_guard lock(mutex_);
    staying_.insert(keyOf(nameOf(place)));
}

void DatabaseLogs::hasCome(const fileSpec_t& place) {
    const std::lock_guard lock(mutex_);
    come_.insert(keyOf(nameOf(place)));
}

void DatabaseLogs::isThere(const fileSpec_t& place) {
    const std::u16string name = nameOf(place);
    const bool isLog = !endOfLog(place.ll).empty();
    if (!isLog && kindAt(name) != SqliteFile::database) return;
    std::vector<Waiting> logs;
    {
        // A log is just noted as come, which keeps putAside() from moving it. A database also gets
        // into same_, which makes closeLog() prefer the log that lies here.
        const std::lock_guard lock(mutex_);
        come_.insert(keyOf(name));
        if (isLog) return;
        same_.insert(keyOf(name));
        // Extracting takes the logs out of waiting_, so that the last Work does not report them as
        // left out.
        if (const auto waiting = waiting_.extract(name)) logs = std::move(waiting.mapped());
    }
    // This runs without the lock, because keepLogOfHere() gets to tell(), which takes it. A log
    // that is missing here is closed into its place from the backup.
    for (Waiting& log : logs) {
        if (psFileExists(log.name))
            keepLogOfHere(log.name, *log.file);
        else
            static_cast<void>(fioClose(log.file));
    }
}

// It has what was written to the database since the backup. The index of a log can be made anew.
void DatabaseLogs::keepLogOfHere(const std::u16string& name, fioHandle& ofBackup) {
    if (name.ends_with(u"-shm") || fioIsWhatStandsThere(ofBackup)) return;
    tell(nlMsgTextLogW(24570, name));
    raiseGlobalRC(somethingLeftOut);
}

// True means that the log stays, false that it gives way without a question, and nothing that it
// is treated like other files.
std::optional<bool> DatabaseLogs::logStays(const fileSpec_t& place, bool allStay) {
    const std::u16string_view end = endOfLog(place.ll);
    if (end.empty()) return std::nullopt;
    const std::u16string name = nameOf(place), database = name.substr(0, name.size() - end.size());
    {
        const std::lock_guard lock(mutex_);
        if (same_.contains(keyOf(database))) return std::nullopt;  // it is a file like others
        const bool isKept = staying_.contains(keyOf(database));
        // The disk is asked first: what this restore brings is in the list before it is there.
        if ((isKept || allStay) && kindAt(database) == SqliteFile::database &&
            (isKept || !coming_.contains(keyOf(database))))
            return true;
    }
    // No database stays here, so the content decides: a real or empty log gives way, while a file
    // that just has such a name is left to the usual rules.
    const SqliteFile there = kindAt(name);
    return there == SqliteFile::log || there == SqliteFile::empty ? std::optional(false) : std::nullopt;
}

Rc DatabaseLogs::close(const RestoredFile& restored, fioHandlePtr& file, bool& stands) {
    stands = false;
    const std::u16string_view end = endOfLog(restored.place.ll);
    const FileHandle* data = nullptr;
    std::array<std::uint8_t, 16> start{};
    DWORD count = 0;
    OVERLAPPED begin;
    if (fioEndStream(*file, data).failed() ||
        (data->isOpen() && !ReadFile(data->get(), start.data(), start.size(), &count, &begin)))
        return fioClose(file, &stands);  // says why
    // A file shorter than 16 bytes is judged by the count that was read, not by the zeros behind
    // it.
    const SqliteFile kind = sqliteFileOf(std::span(start).first(count));
    const std::u16string name = nameOf(restored.place);
    // Files that are no databases go this way too, since closeDatabase() also looks for logs
    // beside files it can't recognise.
    if (end.empty()) return closeDatabase(name, *data, kind == SqliteFile::database, file, stands);
    if (kind == SqliteFile::log || kind == SqliteFile::empty)
        return closeLog(restored, name, name.substr(0, name.size() - end.size()), file, stands);
    // An ordinary file with such a name is closed like others if it was asked for itself. If it
    // came just as a supposed log, it is dropped and reported as standing, so that it does not
    // count as a failure.
    if (!restored.comesAlong) return fioClose(file, &stands);
    file.reset();  // it only has such a name
    stands = true;
    return {};
}

// The caller holds mutex_, as come_ is read here. Logs that this restore has brought stay where
// they are.
Rc DatabaseLogs::putAside(const std::u16string& log, std::vector<Moved>& moved) {
    SqliteFile kind{};
    if (come_.contains(keyOf(log))) return {};
    if (const Rc rc = lookAt(log, kind); rc.failed() || kind != SqliteFile::log) return rc;
    // Tries "shop.db-wal.before-restore", then the same with "-2", "-3" and so on. The move has no
    // flag to replace, so a log put aside earlier is not overwritten; an error other than a taken
    // name ends the search.
    for (int number = 1;; ++number) {
        std::u16string aside = log + u".before-restore";
        if (number > 1) aside += toUtf16('-' + std::to_string(number));
        DWORD error = 0;
        if (uc_MoveFileEx(log, aside, 0, error)) {
            moved.push_back({log, std::move(aside)});
            return {};
        }
        if (error != ERROR_ALREADY_EXISTS && error != ERROR_FILE_EXISTS)
            return TransWin32RC(error, u"putAside(): MoveFileEx");
    }
}

Rc DatabaseLogs::closeDatabase(const std::u16string& name, const FileHandle& data, bool isOne,
                               fioHandlePtr& file, bool& stands) {
    std::vector<Moved> moved;
    Rc rc;
    const LinuxPath path(name);
    // Has to be asked before fioClose(), while the name still belongs to the old file.
    const bool isOpen = isOne && !path.error() && isDatabaseOpen(path.c_str());
    // Also any other file may be a database: an enciphered one.
    const bool mayHaveLogs = isOne || !data.isOpen() || fioMayStandBeside(*file, {u"-wal", u"-journal"});
    for (const std::u16string_view end : mayHaveLogs ? std::span(ends) : std::span(ends).first(0)) {
        if (end == u"-shm" && !isOne && moved.empty()) break;  // changes nothing by itself
        const std::u16string log = std::u16string(name).append(end);
        SqliteFile kind{};
        // After a failure the remaining ends are skipped and the file is not closed, so stands
        // keeps the false that close() has set.
        if (rc.ok()) rc = lookAt(log, kind);
        if (rc.failed() || kind != SqliteFile::log) continue;  // nearly always: nobody waits then
        // The look above was without the lock; putAside() looks again under it, since another
        // thread may have brought the log meanwhile.
        const std::lock_guard lock(mutex_);
        rc = putAside(log, moved);
    }
    if (isOne) {
        const std::lock_guard lock(mutex_);
        // Must come before fioClose(): otherwise logStays() could take the new database for an old
        // one that stays.
        coming_.insert(keyOf(name));
    }
    if (rc.ok()) rc = fioClose(file, &stands);
    // The old database has kept its place and needs its logs back under their names.
    if (!stands) {
        DWORD error = 0;
        for (const Moved& one : moved)
            if (!uc_MoveFileEx(one.to, one.from, 0, error)) tell(logOfStaying(one.from, one.to));
        return rc;
    }
    for (const Moved& one : moved) tell(nlMsgTextLogW(15660, one.from, name, one.to));
    if (isOpen) tell(nlMsgTextLogW(15664, name));
    if (!isOne) return rc;
    std::vector<Waiting> logs;
    {
        // Both steps share one lock. A log that closeLog() handles at the same time either is in
        // waiting_ already or finds the database in come_, so none is parked after the last look.
        const std::lock_guard lock(mutex_);
        come_.insert(keyOf(name));
        if (const auto waiting = waiting_.extract(name)) logs = std::move(waiting.mapped());
    }
    // One log that fails does not keep the others from being closed; the first failure is
    // returned.
    FirstFailure failure;
    failure.note(rc);
    for (Waiting& log : logs) {
        failure.note(fioClose(log.file));
        if (log.comesAlong) tell(nlMsgTextLogW(15661, log.name, name));
    }
    return failure.result();
}

Rc DatabaseLogs::closeLog(const RestoredFile& restored, const std::u16string& name,
                          const std::u16string& database, fioHandlePtr& file, bool& stands) {
    std::vector<Moved> moved;
    bool hasOwnLog = false;
    {
        const std::lock_guard lock(mutex_);
        hasOwnLog = same_.contains(keyOf(database)) && psFileExists(name);
    }
    // The database was left as it is, so its own log belongs to it. The one from the backup is
    // dropped and counts as standing.
    if (hasOwnLog) {
        keepLogOfHere(name, *file);
        file.reset();
        stands = true;
        return {};
    }
    {
        const std::lock_guard lock(mutex_);
        SqliteFile kind{};
        if (const Rc rc = lookAt(database, kind); rc.failed()) return rc;
        // A database on the disk that has not come is the old one, and the log must not lie beside
        // it. With no database there the log is closed at once, and come_ protects it when the
        // database follows.
        const bool waits = !come_.contains(keyOf(database)) && kind == SqliteFile::database;
        // A stale log is not written at all, yet it counts as standing, as nothing remains to be
        // done for it.
        stands = restored.isStaleLog || waits;
        if (waits && !restored.isStaleLog)
            waiting_[database].push_back({name, restored.comesAlong, restored.run, std::move(file)});
        if (stands) return {};
        if (const Rc rc = putAside(name, moved); rc.failed()) return rc;
        // Noted before the lock is released, so that closeDatabase() in another thread does not
        // put the new log aside.
        come_.insert(keyOf(name));
    }
    for (const Moved& one : moved) tell(nlMsgTextLogW(15660, one.from, database, one.to));
    if (restored.comesAlong) tell(nlMsgTextLogW(15661, name, database));
    return fioClose(file, &stands);
}

void DatabaseLogs::tell(std::u16string text) {
    const std::lock_guard lock(mutex_);
    news_.push_back(std::move(text));
}

std::vector<std::u16string> DatabaseLogs::takeNews() {
    const std::lock_guard lock(mutex_);
    return std::exchange(news_, {});
}

DatabaseLogs::Work::Work(DatabaseLogs& logs) : logs_(logs) {
    const std::lock_guard lock(logs_.mutex_);
    ++logs_.workers_;
}

DatabaseLogs::Work::~Work() {
    std::map<std::u16string, std::vector<Waiting>> left;
    {
        const std::lock_guard lock(logs_.mutex_);
        // The last worker takes what still waits, since no database can come for it now. The files
        // are let go with the local map, after the messages and outside the lock.
        if (--logs_.workers_ == 0) left.swap(logs_.waiting_);
    }
    for (const auto& [database, logs] : left)
        for (const Waiting& log : logs) nlPrintf(15662, log.name, database);
}

}  // namespace zar
