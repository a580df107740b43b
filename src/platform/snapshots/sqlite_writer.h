// The writer for SQLite: databases that programs have open now. One moment is not enough for them:
// those that are written without waiting for the disk (synchronous=OFF) are torn in one snapshot of
// ten. A reader's transaction keeps them still; writers go on in WAL mode and wait otherwise.
#pragma once

#include "platform/snapshots/writer.h"

namespace zar {

class SqliteWriter : public Writer {
public:
    std::string_view name() const override { return "SQLite"; }
    std::vector<Component> components(const Wanted& wanted) override;
    bool listsRunning() const override { return true; }
    std::unique_ptr<Hold> hold(const Component& component, Deadline until) override;
    DWORD copy(const Component& component, const std::string& directory, Deadline until,
               std::vector<Copied>& copies) override;
    std::vector<std::string> endsOfCompanions() const override { return {"-wal", "-shm", "-journal"}; }
};

// The database that a journal beside it belongs to; any other file is its own.
std::string databaseOf(std::string_view file);

// Whether a file is a database, or a journal of one, that somebody may write to now. The journal itself
// may be gone.
bool isDatabaseInUse(const char* file);

}  // namespace zar
