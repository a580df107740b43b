// A database that only its service can read, and that it must take back: the directory of a domain, or the
// certificates of an authority. The service runs while its database is saved, and stands still while it
// comes back.
//
//     ServiceDatabase database(directoryDatabase);
//     Rc rc = database.prepareForBackup();
//     for (const ServiceFile& file : database.files(DatabaseFiles::logs, rc)) rc = database.save(file,
//     path); rc = database.cleanUp(LogsAfterBackup::truncate);
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "platform/databases/database_services.h"
#include "system/machine/system_libraries.h"

namespace zar {

struct DatabaseKind {
    std::uint32_t object;  // systemObject
    SystemLibrary library;
    std::string_view prefix;         // of its functions
    const char* onlineFunction;      // without the "W"
    Rc stopped, running;             // when it should not be
    Rc notSaved, notEnded, notBack;  // a step of a backup, its end, a step of a restore has failed
    DWORD readSize, restoreFlags;
    bool hasToken;
};
extern const DatabaseKind directoryDatabase, certificateDatabase;

enum class DatabaseFiles { databases, logs, dynamic };
enum class LogsAfterBackup : bool { keep, truncate };

// "C:\ntds" of "C:\ntds\ntds.dit"
std::u16string_view folderOf(std::u16string_view path);

struct ServiceFile {
    WCHAR kind = 0;       // databaseFile, or 0 for a dynamic one
    std::u16string path;  // "C:\ntds\ntds.dit"
};

class ServiceDatabase {
public:
    explicit ServiceDatabase(const DatabaseKind& kind) : kind_(kind) {}
    ~ServiceDatabase();
    ServiceDatabase(const ServiceDatabase&) = delete;
    ServiceDatabase& operator=(const ServiceDatabase&) = delete;

    bool isOnline() const;
    bool isOnline(DWORD& error) const;  // which says that nobody can tell

    Rc prepareForBackup();
    const std::vector<BYTE>& token() const { return token_; }
    std::vector<ServiceFile> files(DatabaseFiles which, Rc& rc) const;
    // Waits up to a minute for a log that is being written.
    Rc save(const ServiceFile& file, std::u16string_view to) const;
    Rc cleanUp(LogsAfterBackup logs);

    Rc prepareForRestore(std::vector<BYTE> token);
    // Where a file goes. Each is asked for once: the service wants to know the first and the last log.
    std::u16string placeFor(const ServiceFile& file);
    // The service takes it all when it starts.
    Rc registerRestore();

private:
    template <class Function>
    Function* function(std::string_view name) const;
    template <class Function, class... Arguments>
    Rc call(Rc failure, std::string_view name, Function*, Arguments... arguments) const;
    Rc list(std::string_view function, Rc failure, std::vector<std::u16string>& names) const;

    const DatabaseKind& kind_;
    HANDLE context_ = nullptr;
    std::vector<BYTE> token_;

    std::u16string database_, logs_, checkpoints_;
    DWORD lowestLog_ = 0, highestLog_ = 0;
    bool hasLogs_ = false, placesAreKnown_ = false;
};

}  // namespace zar
