// SQLite behind a few calls. A statement is written where it is used; each
// database keeps the prepared form by the address of its text, so texts must be
// literals.
//
//     Rc rc = db.run("UPDATE nodes SET contact = ? WHERE id = ?", contact, id);
//
//     SqlRows rows = db.query("SELECT id, name FROM nodes WHERE id > ?", id);
//     while (rows.next()) use(rows.number(0), rows.bytes(1));
//     if (rows.result().failed()) return rows.result();
//
// Values are whole numbers, bytes, texts, variants of these and std::nullopt. One thread at a time
// uses a database.
#pragma once

#include <sqlite3.h>

#include <atomic>
#include <concepts>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string_view>
#include <type_traits>
#include <unordered_map>
#include <variant>

#include "base/codes.h"
#include "base/rc.h"
#include "base/text/bytes.h"
#include "platform/files/folder.h"
#include "storage/catalogue/write_turns.h"

namespace zar {

class SqlDatabase;

// The answer to a query, row by row. Bytes of a row are good until the next one.
class SqlRows {
public:
    SqlRows(SqlRows&& other) noexcept;
    SqlRows& operator=(SqlRows&&) = delete;
    ~SqlRows();

    // False at the end, and after a failure.
    bool next();
    Rc result() const { return rc_; }

    std::int64_t number(int column) const { return sqlite3_column_int64(statement_, column); }
    template <class T>
    T number(int column) const {
        return static_cast<T>(number(column));
    }
    int columns() const { return sqlite3_column_count(statement_); }
    int type(int column) const { return sqlite3_column_type(statement_, column); }
    bool isNull(int column) const { return sqlite3_column_type(statement_, column) == SQLITE_NULL; }
    ByteView bytes(int column) const;
    std::string_view text(int column) const;
    // The first columns, in their order. Bytes that are not copied are good until the next row.
    template <class... Values>
    void read(Values&... values) const {
        int column = 0;
        (get(column++, values), ...);
    }

private:
    friend class SqlDatabase;
    SqlRows(SqlDatabase* database, sqlite3_stmt* statement, Rc rc)
        : database_(database), statement_(statement), rc_(rc) {}

    template <class T>
    void get(int column, T& value) const {
        if constexpr (std::is_arithmetic_v<T> || std::is_enum_v<T>) {
            value = number<T>(column);
        } else {
            const ByteView all = bytes(column);
            if constexpr (std::same_as<T, ByteView>)
                value = all;
            else
                value.assign(all.begin(), all.end());
        }
    }

    SqlDatabase* database_;
    sqlite3_stmt* statement_;
    Rc rc_;
};

class SqlDatabase {
public:
    SqlDatabase() = default;
    ~SqlDatabase() { close(); }
    SqlDatabase(const SqlDatabase&) = delete;
    SqlDatabase& operator=(const SqlDatabase&) = delete;

    // An empty file is a new database. Where nothing can be written, it is opened to be read;
    // changes then fail with the reason. Its logs lie in the same folder, whatever has its name by then.
    Rc open(const FolderPtr& folder, std::u16string_view name);
    Rc open(std::u16string_view path);
    Rc openInMemory();  // a new one
    void close();
    bool isOpen() const { return handle_ != nullptr; }
    bool canWrite() const { return whyReadOnly_.ok(); }
    // Whether the file or its folder was moved or deleted since: nobody would find what is written from now
    // on.
    bool isGone() const;
    // A copy of this moment in an empty file, while others go on writing here. Damage is met.
    Rc copyTo(std::u16string_view path);
    // Goes on with a copy that may be changed, and is forgotten with this object.
    Rc copyToMemory();

    // Several statements without values.
    Rc execute(const char* statements);

    template <class... Values>
    Rc run(const char* statement, const Values&... values) {
        return runGroups(statement, [&](const auto& next) { next(values...); });
    }
    // The same for values that come in groups: give(next) calls next(values...) for each.
    Rc runGroups(const char* statement, auto&& give) {
        Rc rc;
        sqlite3_stmt* const prepared = prepare(statement, rc);
        if (!prepared) return rc;
        int column = 0;
        give([&](const auto&... values) { (bind(prepared, ++column, values, Lifetime::call), ...); });
        return finish(prepared);
    }
    template <class... Values>
    SqlRows query(const char* statement, const Values&... values) {
        Rc rc;
        sqlite3_stmt* const prepared = prepare(statement, rc);
        int column = 0;
        if (prepared) (bind(prepared, ++column, values, Lifetime::copied), ...);
        if (prepared && bindCode_ != SQLITE_OK) rc = failure(bindCode_);
        return SqlRows(this, prepared, rc);
    }
    // The numbers in the first column, behind those that are there.
    template <class T, class... Values>
    Rc list(std::vector<T>& numbers, const char* statement, const Values&... values) {
        SqlRows rows = query(statement, values...);
        while (rows.next()) numbers.push_back(rows.number<T>(0));
        return rows.result();
    }
    // The number in the first row, or nothing.
    template <class... Values>
    std::optional<std::int64_t> value(Rc& rc, const char* statement, const Values&... values) {
        SqlRows rows = query(statement, values...);
        const bool found = rows.next() && !rows.isNull(0);
        rc = rows.result();
        return found ? std::optional(rows.number(0)) : std::nullopt;
    }

    // Changes of one process queue here: at the database they would wait by looking again now and
    // then. Once `stop` is set, whatever takes long fails with rc::abortedByUser.
    void queueAt(WriteTurns& turns, const std::atomic<bool>& stop);

    std::int64_t lastRow() const { return sqlite3_last_insert_rowid(handle_); }
    int changes() const { return sqlite3_changes(handle_); }

private:
    friend class SqlRows;
    friend class SqlTransaction;
    enum class Lifetime { call, copied };

    sqlite3_stmt* prepare(const char* statement, Rc& rc);
    Rc finish(sqlite3_stmt* statement);
    Rc failure(int code);
    void writeOver();
    // What follows would be a change by itself.
    bool isTakenBack() const { return isChanging_ && sqlite3_get_autocommit(handle_); }
    int connect(const char* file, const char* fileSystem);
    void disconnect();
    std::string shownFile() const;
    int copyInto(sqlite3* copy);
    static Rc meaningOf(int code);

    // A value that did not get there would be none: finish says why.
    template <class T>
    void bind(sqlite3_stmt* statement, int column, const T& value, Lifetime lifetime) {
        if constexpr (std::is_integral_v<T> || std::is_enum_v<T>)
            bound(sqlite3_bind_int64(statement, column, static_cast<std::int64_t>(value)));
        else if constexpr (std::same_as<T, std::nullopt_t>)
            bound(sqlite3_bind_null(statement, column));
        else if constexpr (requires { value.index(); })
            std::visit([&](const auto& one) { bind(statement, column, one, lifetime); }, value);
        else if constexpr (std::convertible_to<const T&, std::string_view>)
            bindText(statement, column, value, lifetime);
        else if constexpr (std::convertible_to<const T&, ByteView>)
            bindBytes(statement, column, value, lifetime);
        else if (value)
            bind(statement, column, *value, lifetime);
        else
            bound(sqlite3_bind_null(statement, column));
    }
    void bindBytes(sqlite3_stmt* statement, int column, ByteView bytes, Lifetime lifetime);
    void bindText(sqlite3_stmt* statement, int column, std::string_view text, Lifetime lifetime);
    void bound(int code) {
        if (bindCode_ == SQLITE_OK) bindCode_ = code;
    }

    FolderPtr folder_;
    sqlite3* handle_ = nullptr;
    Rc whyReadOnly_;
    int bindCode_ = SQLITE_OK;  // the first failure since the statement was prepared
    // A transaction is underway; after some failures SQLite takes it back by itself.
    bool isChanging_ = false;
    Rc takenBack_;  // why
    WriteTurns* turns_ = nullptr;
    std::unordered_map<const char*, sqlite3_stmt*> prepared_;
};

// Questions about one moment: many small ones cost less together. Not for long, because the
// write-ahead log can't shrink meanwhile.
class SqlMoment {
public:
    explicit SqlMoment(SqlDatabase& database) : database_(database), open_(database.run("BEGIN").ok()) {}
    ~SqlMoment() {
        if (open_) (void)database_.run("COMMIT");
    }
    SqlMoment(const SqlMoment&) = delete;
    SqlMoment& operator=(const SqlMoment&) = delete;

private:
    SqlDatabase& database_;
    const bool open_;
};

// Changes that are made together or not at all. Waits up to a minute for other
// writers; without a commit everything is taken back. Once SQLite has done that by itself, all that follows
// fails for the same reason.
class SqlTransaction {
public:
    explicit SqlTransaction(SqlDatabase& database)
        : database_(database),
          turn_(database.turns_ ? std::unique_lock(*database.turns_) : std::unique_lock<WriteTurns>()),
          rc_(database.execute("BEGIN IMMEDIATE")),
          open_(rc_.ok()) {
        if (!open_) return;
        database_.isChanging_ = true;
        database_.takenBack_ = rc::systemError;
    }
    ~SqlTransaction() {
        if (!open_) return;
        if (!database_.isTakenBack()) (void)database_.run("ROLLBACK");
        database_.isChanging_ = false;
        if (hasFailed_) database_.writeOver();
    }
    SqlTransaction(const SqlTransaction&) = delete;
    SqlTransaction& operator=(const SqlTransaction&) = delete;

    Rc begun() const { return rc_; }
    Rc commit() {
        if (database_.isGone()) return rc::dbCannotOpen;
        const Rc rc = database_.run("COMMIT");
        if (rc.ok()) open_ = database_.isChanging_ = false;
        hasFailed_ = rc.failed();
        return rc;
    }

private:
    SqlDatabase& database_;
    std::unique_lock<WriteTurns> turn_;
    Rc rc_;
    bool open_, hasFailed_ = false;  // the commit
};

}  // namespace zar
