/*
 * Wraps an SQLite connection for the catalogue: it opens the file, keeps prepared statements by
 * their text, runs them and turns SQLite's codes into an Rc. A statement goes from prepare()
 * through the bind calls to finish(), or is stepped row by row by SqlRows, and is reset afterwards
 * so that its next use finds it free. What goes wrong on the way ends in failure(), which reads
 * the connection's last message and so has to come before another call on the handle. A file that
 * can't be written is opened a second time only to read, and whyReadOnly_ keeps the reason until
 * disconnect().
 */
#include "storage/catalogue/sqlite.h"

#include <algorithm>
#include <filesystem>
#include <new>
#include <string>
#include <utility>
#include <vector>

#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/files/long_path.h"
#include "base/text/format.h"
#include "base/threads/threads.h"
#include "base/win32_rc.h"
#include "localdb/codes.h"
#include "platform/errors.h"
#include "platform/names/path_map.h"
#include "restore/codes.h"
#include "status/codes.h"
#include "storage/catalogue/catalogue_file.h"
#include "storage/catalogue/packed_bytes.h"
#include "storage/catalogue/row_sum.h"
#include "storage/disk_failures.h"
#include "storage/store_folder.h"

namespace zar {

// The statement changes hands, so that only one of the two resets it.
SqlRows::SqlRows(SqlRows&& other) noexcept
    : database_(other.database_), statement_(std::exchange(other.statement_, nullptr)), rc_(other.rc_) {}

// The statement belongs to the connection's cache and is not finalized here. Without the reset it
// would stay busy, and prepare() would refuse the same text.
SqlRows::~SqlRows() {
    if (!statement_) return;
    sqlite3_reset(statement_);
    sqlite3_clear_bindings(statement_);
}

// A false means the end or a failure, and only rc_ tells which. A loop must stop there: after the
// last row, another step would start the query again.
bool SqlRows::next() {
    if (!statement_ || rc_.failed()) return false;
    const int code = sqlite3_step(statement_);
    if (code == SQLITE_ROW) return true;
    if (code != SQLITE_DONE) rc_ = database_->failure(code);
    return false;
}

ByteView SqlRows::bytes(int column) const {
    // In this order: the first call may change what the second counts.
    const void* const data = sqlite3_column_blob(statement_, column);
    return {static_cast<const std::uint8_t*>(data),
            static_cast<std::size_t>(sqlite3_column_bytes(statement_, column))};
}

// The view points into SQLite's memory and holds until the next step or the reset. A NULL gives an
// empty text.
std::string_view SqlRows::text(int column) const {
    const ByteView view = bytes(column);
    return {reinterpret_cast<const char*>(view.data()), view.size()};
}

namespace {

// It counts its memory under one lock for all threads, unless it is told before its first use.
[[maybe_unused]] const int uncounted = sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);

ByteView bytesOf(sqlite3_value* value) {
    const void* const data = sqlite3_value_blob(value);  // first: it may change what the other call counts
    return {static_cast<const std::uint8_t*>(data), static_cast<std::size_t>(sqlite3_value_bytes(value))};
}

// packed(bytes) and unpacked(bytes), see packed_bytes.h.
template <auto change>
void changeBytes(sqlite3_context* context, int, sqlite3_value** values) try {
    // The buffer keeps its room from one row to the next. That works because SQLITE_TRANSIENT
    // makes SQLite copy the result before this returns.
    thread_local std::vector<std::uint8_t> changed;
    changed.clear();
    change(bytesOf(values[0]), changed);
    // No bytes are not the same as none.
    sqlite3_result_blob64(context, changed.empty() ? "" : static_cast<const void*>(changed.data()),
                          changed.size(), SQLITE_TRANSIENT);
} catch (const std::bad_alloc&) {
    // SQLite calls this from C, so no exception may leave it.
    sqlite3_result_error_nomem(context);
}

// Bytes that can't be unpacked give an empty value, without what was expanded up to then, and the
// query goes on.
void unpack(ByteView packed, std::vector<std::uint8_t>& bytes) {
    if (!unpackBytes(packed, bytes)) bytes.clear();
}

// summed(sum, 1, values...) is the sum with this row, and with -1 without it: see row_sum.h.
void sumRow(sqlite3_context* context, int count, sqlite3_value** values) try {
    thread_local std::vector<std::uint8_t> row;
    row.clear();
    for (int i = 2; i < count; ++i) {
        // Each value goes in as its type, four bytes of length, lowest first, and its bytes, so
        // that neighbours can't run into each other. The text 'ab' is 3, 2 0 0 0, 'a' 'b'; a
        // length of 300 is 2C 01 00 00. The type is asked before the bytes, because reading a
        // number as bytes converts it.
        row.push_back(static_cast<std::uint8_t>(sqlite3_value_type(values[i])));
        const ByteView value = bytesOf(values[i]);
        for (std::size_t size = value.size(), part = 0; part < 4; ++part, size >>= 8)
            row.push_back(static_cast<std::uint8_t>(size));
        row.insert(row.end(), value.begin(), value.end());
    }
    RowSum sum(bytesOf(values[0]));
    const auto how = sqlite3_value_int(values[1]) > 0 ? RowSum::Row::comes : RowSum::Row::goes;
    // The error fails the statement whose trigger called this, so a row can't change without its
    // sum.
    if (sum.add(row, how).failed()) return sqlite3_result_error(context, "no digest", -1);
    sqlite3_result_blob64(context, sum.bytes().data(), sum.bytes().size(), SQLITE_TRANSIENT);
} catch (const std::bad_alloc&) {
    sqlite3_result_error_nomem(context);
}

// Functions belong to a connection, not to the file. The catalogue's views and triggers call
// `unpacked` and `summed`, so each connection that uses them needs this first. The -1 lets
// `summed` take any number of values.
int addFunctions(sqlite3* handle) {
    constexpr int flags = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS;
    const auto add = [&](const char* name, int values, auto* function) {
        return sqlite3_create_function(handle, name, values, flags, nullptr, function, nullptr, nullptr);
    };
    int code = add("packed", 1, changeBytes<packAttributes>);
    if (code == SQLITE_OK) code = add("unpacked", 1, changeBytes<unpack>);
    return code == SQLITE_OK ? add("summed", -1, sumRow) : code;
}

// That says nothing of the database.
bool lacksFiles(sqlite3* handle, int code) {
    // Extended codes carry the kind of failure in their low byte. Only for a file that could not
    // be opened is the system's own error number of use here.
    const int why = (code & 0xFF) == SQLITE_CANTOPEN && handle ? sqlite3_system_errno(handle) : 0;
    return zar::lacksFiles(why);
}

// Why the disk takes no other file, if that is so. SQLite tries to read the one that it could not make then,
// and tells that failure.
Rc whyNoFile(const Folder& folder) {
    // Tries it out with a file that is deleted at once. Success only means that neither of these
    // two reasons was found; the caller then keeps the one it has.
    FileHandle file;
    std::u16string made;
    const Rc rc = psCreateTempFile(file, made, folder.nameOf());
    DWORD ignored = 0;
    if (rc.ok()) uc_DeleteFile(made, ignored);
    return rc == rc::diskFull || rc == rc::readOnlyFileSystem ? rc : rc::success;
}

}  // namespace

// The file must exist, as SQLITE_OPEN_CREATE is not given. After a failure the handle stays, for
// failure() to read its message. Without a mutex of its own, the connection must not be used by
// two threads at a time. Extended codes are needed by open() and meaningOf(), which tell apart
// several kinds of SQLITE_IOERR.
int SqlDatabase::connect(const char* file, const char* fileSystem) {
    disconnect();
    const int code = sqlite3_open_v2(file, &handle_, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, fileSystem);
    if (code != SQLITE_OK) return code;
    sqlite3_extended_result_codes(handle_, 1);
    sqlite3_busy_timeout(handle_, 60'000);
    return addFunctions(handle_);
}

Rc SqlDatabase::open(std::u16string_view path) {
    // In C:\a\b.db the last backslash is at 4, so the name begins at 5. Without one, npos + 1 is 0
    // and the whole path is the name.
    const std::size_t name = path.rfind(u'\\') + 1;
    DWORD error = 0;
    const FolderPtr folder = Folder::open(path.substr(0, name), Folder::Links::follow, error);
    return folder ? open(folder, path.substr(name)) : TransWin32RC(error, u"database");
}

Rc SqlDatabase::open(const FolderPtr& folder, std::u16string_view file) {
    close();
    const LinuxPath name(folder->nameOf(file));
    if (name.error() != 0) return rc::pathNotFound;
    folder_ = folder;
    // SQLite puts off reading the file until the first query, so an opened handle proves little.
    // This query makes it read the header and the schema.
    constexpr const char* firstLook = "SELECT count(*) FROM sqlite_schema";
    const auto look = [&](const char* before) {
        const int code = sqlite3_exec(handle_, before, nullptr, nullptr, nullptr);
        return code == SQLITE_OK ? sqlite3_exec(handle_, firstLook, nullptr, nullptr, nullptr) : code;
    };
    int code = connect(name.c_str(), catalogueFile::forAll());
    if (code == SQLITE_OK) {
        int reserved = catalogueFile::reservedBytes;
        sqlite3_file_control(handle_, nullptr, SQLITE_FCNTL_RESERVE_BYTES, &reserved);
        code = look("");
    }
    // Where a disk has failed since SQLite opens it to read, without a word.
    const bool isReadOnly = code == SQLITE_OK && sqlite3_db_readonly(handle_, "main") == 1;
    Rc why = isReadOnly ? rc::accessDenied : code == SQLITE_OK ? rc::success : meaningOf(code);
    if (why == rc::dbCannotOpen || why == rc::accessDenied)
        if (const Rc disk = whyNoFile(*folder); disk.failed()) why = disk;
    // With these the data may still be readable. Success is not among them, so a file that opened
    // well is left as it is; nor are damage or a busy file, where reading alone would not help.
    constexpr Rc onlyOfWriting[] = {rc::diskFull, rc::readOnlyFileSystem, rc::ioFailure, rc::dbCannotOpen,
                                    rc::accessDenied};
    const bool readable =
        !lacksFiles(handle_, code) && std::ranges::find(onlyOfWriting, why) != std::end(onlyOfWriting);
    if (readable) {
        // Reasons that people can do something about.
        if (code == SQLITE_IOERR_LOCK || why == rc::ioFailure) (void)failure(code);
        // connect() closes the first handle and clears whyReadOnly_, so the failure is told before
        // it and the reason is set after it. Exclusive locking has to come before the first read:
        // SQLite then keeps the index of a write-ahead log in its own memory and needs no shared
        // file beside the database.
        code = connect(name.c_str(), catalogueFile::onlyToRead());
        if (code == SQLITE_OK) code = look("PRAGMA locking_mode = EXCLUSIVE");
        whyReadOnly_ = why;
    }
    if (code == SQLITE_OK) return {};
    // Before close(), which takes away the handle and the folder that the message is made from.
    const Rc rc = failure(code);
    close();
    return rc;
}

Rc SqlDatabase::openInMemory() {
    const int code = connect(":memory:", nullptr);
    return code == SQLITE_OK ? rc::success : failure(code);
}

// Some pages at a time, so that a stop need not wait for all of them.
int SqlDatabase::copyInto(sqlite3* copy) {
    // With pages of 4 KiB this is 16 MiB between two looks at the stop request.
    constexpr int pagesTogether = 4096;
    sqlite3_backup* const copying = sqlite3_backup_init(copy, "main", handle_, "main");
    if (!copying) return sqlite3_errcode(copy);
    while (sqlite3_backup_step(copying, pagesTogether) == SQLITE_OK)
        if (threadStopRequested()) break;
    // Asked before sqlite3_backup_finish(), which frees the object. A copy that was stopped
    // finishes with SQLITE_OK, so the pages left over are what shows that it is not whole.
    const bool whole = sqlite3_backup_remaining(copying) == 0;
    const int code = sqlite3_backup_finish(copying);
    return code == SQLITE_OK && !whole ? SQLITE_INTERRUPT : code;
}

Rc SqlDatabase::copyTo(std::u16string_view path) {
    const LinuxPath name(path);
    if (name.error() != 0) return rc::pathNotFound;
    bool hasChecks = false;
    sqlite3_file_control(handle_, "main", catalogueFile::hasChecks, &hasChecks);
    sqlite3* copy = nullptr;
    int code = sqlite3_open_v2(name.c_str(), &copy, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX,
                               hasChecks ? catalogueFile::forAll() : nullptr);
    // Without a journal or syncs the copy is quicker, but one that breaks off halfway can't be
    // rolled back and is of no use.
    if (code == SQLITE_OK)
        code = sqlite3_exec(copy, "PRAGMA synchronous = OFF; PRAGMA journal_mode = OFF", nullptr, nullptr,
                            nullptr);
    if (code == SQLITE_OK) {
        const SqlMoment moment(*this);
        code = copyInto(copy);
    }
    sqlite3_close_v2(copy);
    if (code == SQLITE_INTERRUPT) return rc::abortedByUser;
    return code == SQLITE_OK ? rc::success : failure(code);
}

// The connection is exchanged only when the copy is complete; after a failure the old one goes on.
// No SqlRows may be alive here, since disconnect() finalizes their statements. The reason for
// reading only is carried over, because disconnect() clears it.
Rc SqlDatabase::copyToMemory() {
    sqlite3* copy = nullptr;
    int code = sqlite3_open_v2(":memory:", &copy, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
    if (code == SQLITE_OK) code = copyInto(copy);
    if (code == SQLITE_OK) code = addFunctions(copy);
    if (code != SQLITE_OK) {
        sqlite3_close_v2(copy);
        return failure(code);
    }
    const Rc why = whyReadOnly_;
    disconnect();
    handle_ = copy;
    whyReadOnly_ = why;
    return {};
}

void SqlDatabase::close() {
    disconnect();
    folder_ = nullptr;
}

// Statements go first: sqlite3_close_v2() would otherwise keep the connection and its file open
// until the last of them is finalized. Null statements and a null handle do no harm.
void SqlDatabase::disconnect() {
    for (const auto& [text, statement] : prepared_) sqlite3_finalize(statement);
    prepared_.clear();
    sqlite3_close_v2(handle_);
    handle_ = nullptr;
    whyReadOnly_ = {};
}

bool SqlDatabase::isGone() const {
    // SQLite says that the file is no longer under its name. The look at the path only asks
    // whether it can be seen at all: a plain "not there" counts as gone, an error while looking
    // does not.
    int hasMoved = 0;
    sqlite3_file_control(handle_, "main", SQLITE_FCNTL_HAS_MOVED, &hasMoved);
    if (!hasMoved) return folder_ && hasLeft(*folder_);
    // A network disk that does not answer for a moment, or a folder that is closed, may be there again soon.
    std::error_code unseen;
    (void)std::filesystem::exists(sqlite3_db_filename(handle_, "main"), unseen);
    return !unseen;
}

// Needs a folder and a database with a file name; failure() checks both before it calls this.
std::string SqlDatabase::shownFile() const {
    const std::filesystem::path file = sqlite3_db_filename(handle_, "main");
    return typedPathOf(folder_->path()) + '/' + file.filename().native();
}

// Stops at the first statement that fails. Those before it stay done unless a transaction of the
// caller's is rolled back, which climb() relies on.
Rc SqlDatabase::execute(const char* statements) {
    if (isTakenBack()) return takenBack_;
    const int code = sqlite3_exec(handle_, statements, nullptr, nullptr, nullptr);
    return code == SQLITE_OK ? rc::success : failure(code);
}

// What a commit has written that failed at its end would count after a crash, when its data is gone. Another
// one takes its place in the log.
void SqlDatabase::writeOver() {
    // The number is written back as it was read, 31 as 31: what matters is the new commit, not a
    // new value.
    Rc rc;
    const auto version = value(rc, "PRAGMA user_version");
    if (version) (void)execute(("PRAGMA user_version = " + std::to_string(*version)).c_str());
}

sqlite3_stmt* SqlDatabase::prepare(const char* text, Rc& rc) {
    bindCode_ = SQLITE_OK;
    if (isTakenBack()) {
        rc = takenBack_;
        return nullptr;
    }
    // The reference lets SQLite fill the cache's own entry. When compiling fails the entry stays
    // null, and the next call tries again.
    sqlite3_stmt*& statement = prepared_[text];
    if (!statement) {
        const int code =
            sqlite3_prepare_v3(handle_, text, -1, SQLITE_PREPARE_PERSISTENT, &statement, nullptr);
        if (code != SQLITE_OK) rc = failure(code);
    } else if (sqlite3_stmt_busy(statement)) {
        // Whoever reads its rows would lose them.
        rc = rc::systemError;
        return nullptr;
    }
    return statement;
}

// `stop` is kept by address and must outlive its use by the connection. Once it is true, a running
// statement ends with SQLITE_INTERRUPT, which becomes rc::abortedByUser. The handler belongs to
// the handle, so one made later by connect() or copyToMemory() doesn't have it.
void SqlDatabase::queueAt(WriteTurns& turns, const std::atomic<bool>& stop) {
    constexpr int steps = 100'000;  // some milliseconds
    turns_ = &turns;
    const auto stopped = [](void* flag) -> int { return *static_cast<const std::atomic<bool>*>(flag); };
    sqlite3_progress_handler(handle_, steps, stopped, const_cast<std::atomic<bool>*>(&stop));
}

Rc SqlDatabase::finish(sqlite3_stmt* statement) {
    // A change without a transaction is one by itself.
    const bool isAlone = turns_ && sqlite3_get_autocommit(handle_) && !sqlite3_stmt_readonly(statement);
    const auto turn = isAlone ? std::unique_lock(*turns_) : std::unique_lock<WriteTurns>();
    // Starting with SQLITE_ROW makes the loop step at least once. After a failed bind it doesn't
    // step at all, so nothing runs with a value missing.
    int code = bindCode_ == SQLITE_OK ? SQLITE_ROW : bindCode_;
    while (code == SQLITE_ROW) code = sqlite3_step(statement);
    const Rc rc = code == SQLITE_DONE ? rc::success : failure(code);
    sqlite3_reset(statement);
    // Values bound for Lifetime::call are the caller's memory, which may be gone once this
    // returns.
    sqlite3_clear_bindings(statement);
    return rc;
}

// An empty view may have a null pointer, which SQLite would bind as NULL, and columns that are NOT
// NULL would refuse it. With Lifetime::call the bytes are not copied and must stay until the
// statement is through.
void SqlDatabase::bindBytes(sqlite3_stmt* statement, int column, ByteView bytes, Lifetime lifetime) {
    if (bytes.empty())
        bound(sqlite3_bind_zeroblob(statement, column, 0));
    else
        bound(sqlite3_bind_blob(statement, column, bytes.data(), static_cast<int>(bytes.size()),
                                lifetime == Lifetime::call ? SQLITE_STATIC : SQLITE_TRANSIENT));
}

void SqlDatabase::bindText(sqlite3_stmt* statement, int column, std::string_view text, Lifetime lifetime) {
    bound(sqlite3_bind_text(statement, column, text.empty() ? "" : text.data(), static_cast<int>(text.size()),
                            lifetime == Lifetime::call ? SQLITE_STATIC : SQLITE_TRANSIENT));
}

Rc SqlDatabase::failure(int code) {
    const Rc rc = lacksFiles(handle_, code) ? rc::tooManyOpen : meaningOf(code);
    // A general reason gives way to the first one that says more; after that it stays.
    if (isTakenBack() && takenBack_ == rc::systemError) takenBack_ = rc;
    // Writing to a catalogue that was opened only to read fails with the reason found then, such
    // as a full disk, and isn't logged again.
    if (rc == rc::accessDenied && !canWrite()) return whyReadOnly_;
    if (rc == rc::abortedByUser) return rc;
    // Before the check for rc::ioFailure, which this code also means: missing locks are not a
    // broken disk.
    if (code == SQLITE_IOERR_LOCK && handle_ && folder_)
        tellNoLocks(typedPathOf(folder_->path()));
    else if (rc == rc::ioFailure && handle_ && folder_ && sqlite3_db_filename(handle_, "main"))
        tellDiskFailure(shownFile());
    else if (rc == rc::tooManyOpen)
        tellTooManyOpen();
    const char* const text = handle_ ? sqlite3_errmsg(handle_) : sqlite3_errstr(code);
    (void)errorLogWrite(formatNarrow("The storage server's catalogue: %s (%d)\n", text, code));
    return rc;
}

Rc SqlDatabase::meaningOf(int code) {
    // These two come before the switch, where the low byte would hide them: SQLITE_IOERR_DATA is
    // 8202, and 8202 & 0xFF is 10, plain SQLITE_IOERR.
    if (code == SQLITE_IOERR_DATA) return rc::dbCorrupt;  // a checksum
    if (code == SQLITE_IOERR_SHMSIZE) return rc::diskFull;
    switch (code & 0xFF) {
        case SQLITE_FULL:
            return rc::diskFull;
        case SQLITE_INTERRUPT:
            return rc::abortedByUser;
        case SQLITE_NOMEM:
            return rc::noMemory;
        case SQLITE_BUSY:
        case SQLITE_LOCKED:
            return rc::busy;
        case SQLITE_CORRUPT:
        case SQLITE_NOTADB:
            return rc::dbCorrupt;
        case SQLITE_IOERR:
            return rc::ioFailure;
        case SQLITE_CANTOPEN:
            return rc::dbCannotOpen;
        case SQLITE_READONLY:
        case SQLITE_PERM:
            return rc::accessDenied;
        default:
            return rc::systemError;
    }
}

}  // namespace zar
