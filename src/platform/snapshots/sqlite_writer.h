// The writer for SQLite: databases that programs have open now, and those that are named. One moment is not
// enough for them: those that are written without waiting for the disk (synchronous=OFF) are torn in one
// snapshot of ten. A reader's locks keep them still; writers go on in WAL mode and wait otherwise.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "platform/snapshots/writer.h"

namespace zar {

class SqliteWriter : public Writer {
public:
    std::string_view name() const override { return "SQLite"; }
    std::vector<Component> components(const Wanted& wanted) override;
    bool listsRunning() const override { return true; }
    std::unique_ptr<Hold> hold(const Component& component, Deadline until) override;
    DWORD copy(const Component& component, const std::string& directory, Deadline until,
               std::vector<Copied>& copies, const std::stop_token& stop = {}) override;
    std::vector<std::string> endsOfCompanions(const std::string& file) const override;
};

// The database that a journal beside it belongs to; any other file is its own.
std::string databaseOf(std::string_view file);

// What a file is, by its first 16 bytes: a database, or one of the files beside it that SQLite works with.
// Those that have served are often emptied.
enum class SqliteFile { none, empty, database, log };
SqliteFile sqliteFileOf(std::span<const std::uint8_t> start);
SqliteFile sqliteFileAt(const char* file);  // links are not followed
// Whether a file is of this kind; also when that can't be told for want of file numbers.
bool mayBeSqlite(SqliteFile kind, const char* file);

// Whether a file is a database, or a journal of one, that somebody may write to now, or has written to within
// the last hour. The journal itself may be gone.
bool isDatabaseInUse(const char* file);
// Whether a file is a database that somebody certainly has open to write.
bool isDatabaseOpen(const char* file);

// Databases of any kind that programs work with now and that have something in these places: folders, or
// files of SQLite. Nobody may exchange anything there, for what they write from then on would be lost.
std::vector<std::string> databasesAtWork(const std::vector<std::string>& places);

}  // namespace zar
