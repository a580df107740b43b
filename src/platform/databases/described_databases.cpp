#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "platform/databases/database_services.h"
#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/processes/handles.h"
#include "platform/snapshots/commands.h"
#include "platform/text/text.h"

namespace zar {
namespace {

constexpr std::string_view directory = "directory", certificates = "certificates";

std::vector<TextPart> described(std::string_view kind) {
    std::vector<TextPart> found;
    for (const std::string& text : textsOf("database"))
        for (const TextPart& part : readText(text, {}))
            if (part.get("database") == kind) found.push_back(part);
    return found;
}

// One backup or restore.
class DescribedDatabase : public KernelObject {
public:
    explicit DescribedDatabase(TextPart text) : text(std::move(text)) {}

    DWORD run(std::string_view word, std::vector<NamedText> variables = {}) const {
        std::string said;
        const std::string_view line = text.get(word);
        return line.empty() ? 0 : runCommand({.line = line, .variables = std::move(variables)}, said);
    }
    bool isRunning() const { return text.get("running").empty() || run("running") == 0; }

    const TextPart text;
    std::ifstream open;
};

template <class Result>
DWORD give(const Result& content, typename Result::value_type** result, DWORD* size) {
    const std::size_t bytes = content.size() * sizeof(typename Result::value_type);
    *result = static_cast<typename Result::value_type*>(std::malloc(std::max<std::size_t>(bytes, 1)));
    if (!*result) return ERROR_NOT_ENOUGH_MEMORY;
    std::memcpy(*result, content.data(), bytes);
    *size = static_cast<DWORD>(bytes);
    return 0;
}

// The files of a word, as the engine knows them.
DWORD list(HANDLE context, std::string_view word, std::u16string_view kind, WCHAR** names, DWORD* size) {
    const auto* const database = objectOf<DescribedDatabase>(context);
    if (!database) return ERROR_INVALID_HANDLE;
    std::u16string all;
    for (const std::string& file : database->text.all(word)) {
        all += kind;
        all += windowsPathOf(file);
        all += u'\0';
    }
    return give(all + u'\0', names, size);
}

DWORD isRunning(std::string_view kind, BOOL* online) {
    const std::vector<TextPart> texts = described(kind);
    if (texts.empty()) return ERROR_SERVICE_DOES_NOT_EXIST;
    *online = DescribedDatabase(texts.front()).isRunning();
    return 0;
}

DWORD begin(std::string_view kind, bool whileItRuns, HANDLE* context) {
    const std::vector<TextPart> texts = described(kind);
    if (texts.empty()) return ERROR_SERVICE_DOES_NOT_EXIST;
    auto database = std::make_shared<DescribedDatabase>(texts.front());
    if (database->isRunning() != whileItRuns)
        return whileItRuns ? ERROR_SERVICE_NOT_ACTIVE : ERROR_SERVICE_ALREADY_RUNNING;
    *context = openHandle(std::move(database));
    return *context ? 0 : GetLastError();
}

}  // namespace
}  // namespace zar

using namespace zar;

DWORD DsIsNTDSOnlineW(const WCHAR*, BOOL* online) {
    return isRunning(directory, online);
}
DWORD CertSrvIsServerOnlineW(const WCHAR*, BOOL* online) {
    return isRunning(certificates, online);
}

DWORD DsBackupPrepareW(const WCHAR*, DWORD, DWORD, BYTE** token, DWORD* tokenSize, HANDLE* context) {
    if (const DWORD error = begin(directory, true, context)) return error;
    const std::string_view secret = objectOf<DescribedDatabase>(*context)->text.get("token");
    return give(std::vector<BYTE>(secret.begin(), secret.end()), token, tokenSize);
}
DWORD CertSrvBackupPrepareW(const WCHAR*, DWORD, DWORD, HANDLE* context) {
    return begin(certificates, true, context);
}

DWORD DsBackupGetDatabaseNamesW(HANDLE context, WCHAR** names, DWORD* size) {
    return list(context, "file", {&databaseFile::database, 1}, names, size);
}
DWORD DsBackupGetBackupLogsW(HANDLE context, WCHAR** names, DWORD* size) {
    return list(context, "log", {&databaseFile::log, 1}, names, size);
}
DWORD CertSrvBackupGetDynamicFileListW(HANDLE context, WCHAR** names, DWORD* size) {
    return list(context, "dynamic", {}, names, size);
}

DWORD DsBackupOpenFileW(HANDLE context, const WCHAR* name, DWORD, std::uint64_t* size) {
    auto* const database = objectOf<DescribedDatabase>(context);
    if (!database) return ERROR_INVALID_HANDLE;
    const LinuxPath path(name);
    std::error_code missing;
    *size = std::filesystem::file_size(path.view(), missing);
    database->open.close();
    database->open.clear();
    database->open.open(std::string(path.view()), std::ios::binary);
    return missing || !database->open ? ERROR_FILE_NOT_FOUND : 0;
}
DWORD DsBackupRead(HANDLE context, void* buffer, DWORD size, DWORD* read) {
    auto* const database = objectOf<DescribedDatabase>(context);
    if (!database) return ERROR_INVALID_HANDLE;
    database->open.read(static_cast<char*>(buffer), size);
    *read = static_cast<DWORD>(database->open.gcount());
    return database->open.bad() ? ERROR_READ_FAULT : 0;
}
DWORD DsBackupClose(HANDLE context) {
    auto* const database = objectOf<DescribedDatabase>(context);
    if (!database) return ERROR_INVALID_HANDLE;
    database->open.close();
    return 0;
}

DWORD DsBackupTruncateLogs(HANDLE context) {
    const auto* const database = objectOf<DescribedDatabase>(context);
    return database ? database->run("truncate") : ERROR_INVALID_HANDLE;
}
DWORD DsBackupEnd(HANDLE context) {
    return CloseHandle(context) ? 0 : GetLastError();
}
void DsBackupFree(void* allocated) {
    std::free(allocated);
}

DWORD DsRestorePrepareW(const WCHAR*, DWORD, const BYTE* token, DWORD tokenSize, HANDLE* context) {
    if (const DWORD error = begin(directory, false, context)) return error;
    const std::string_view wanted = objectOf<DescribedDatabase>(*context)->text.get("token");
    if (std::ranges::equal(wanted, std::span(token, tokenSize), {},
                           [](char c) { return static_cast<BYTE>(c); }))
        return 0;
    CloseHandle(*context);
    return ERROR_ACCESS_DENIED;
}
DWORD CertSrvRestorePrepareW(const WCHAR*, DWORD, HANDLE* context) {
    return begin(certificates, false, context);
}

DWORD DsRestoreGetDatabaseLocationsW(HANDLE context, WCHAR** places, DWORD* size) {
    const auto* const database = objectOf<DescribedDatabase>(context);
    if (!database) return ERROR_INVALID_HANDLE;
    std::u16string all;
    const auto add = [&](WCHAR kind, std::string_view path) {
        if (path.empty()) return;
        all += kind;
        all += windowsPathOf(path);
        all += u'\0';
    };
    const std::string_view log = database->text.get("log");
    add(databaseFile::database, database->text.get("file"));
    for (const WCHAR kind : {databaseFile::logDirectory, databaseFile::checkpointDirectory})
        add(kind, log.substr(0, std::min(log.rfind('/'), log.size())));
    return give(all + u'\0', places, size);
}
DWORD DsRestoreRegisterW(HANDLE context, const WCHAR* checkpoints, const WCHAR* logs, const DatabaseMap* map,
                         DWORD maps, const WCHAR*, DWORD lowestLog, DWORD highestLog) {
    const auto* const database = objectOf<DescribedDatabase>(context);
    if (!database) return ERROR_INVALID_HANDLE;
    const auto path = [](const WCHAR* text) {
        return text ? std::string(LinuxPath(text).view()) : std::string();
    };
    return database->run("register", {{"DATABASE", maps ? path(map->newDatabase) : ""},
                                      {"LOGS", path(logs)},
                                      {"CHECKPOINTS", path(checkpoints)},
                                      {"LOW", std::to_string(lowestLog)},
                                      {"HIGH", std::to_string(highestLog)}});
}
DWORD DsRestoreRegisterComplete(HANDLE context, DWORD) {
    return objectOf<DescribedDatabase>(context) ? 0 : ERROR_INVALID_HANDLE;
}
DWORD DsRestoreEnd(HANDLE context) {
    return DsBackupEnd(context);
}

DWORD DsSetCurrentBackupLogW(const WCHAR*, DWORD) {
    return 0;
}
DWORD DsSetAuthIdentityW(const WCHAR*, const WCHAR*, const WCHAR*) {
    return 0;
}
DWORD CertSrvServerControlW(const WCHAR*, DWORD) {
    return ERROR_NOT_SUPPORTED;
}

namespace zar {
namespace {

// clang-format off
#define BOTH(name) exported("Ds" #name, &Ds##name), exported("CertSrv" #name, &Ds##name)
const LibraryFunction functions[] = {
    exported("DsIsNTDSOnlineW", &DsIsNTDSOnlineW), exported("CertSrvIsServerOnlineW", &CertSrvIsServerOnlineW),
    exported("DsBackupPrepareW", &DsBackupPrepareW), exported("CertSrvBackupPrepareW", &CertSrvBackupPrepareW),
    exported("DsRestorePrepareW", &DsRestorePrepareW), exported("CertSrvRestorePrepareW", &CertSrvRestorePrepareW),
    exported("CertSrvBackupGetDynamicFileListW", &CertSrvBackupGetDynamicFileListW),
    exported("DsSetCurrentBackupLogW", &DsSetCurrentBackupLogW), exported("DsSetAuthIdentityW", &DsSetAuthIdentityW),
    exported("CertSrvServerControlW", &CertSrvServerControlW),
    BOTH(BackupGetDatabaseNamesW), BOTH(BackupGetBackupLogsW), BOTH(BackupOpenFileW), BOTH(BackupRead),
    BOTH(BackupClose), BOTH(BackupTruncateLogs), BOTH(BackupEnd), BOTH(BackupFree),
    BOTH(RestoreGetDatabaseLocationsW), BOTH(RestoreRegisterW), BOTH(RestoreRegisterComplete), BOTH(RestoreEnd),
};
#undef BOTH
// clang-format on

}  // namespace

std::span<const LibraryFunction> databaseLibrary(std::u16string_view name) {
    const bool isDescribed = !described(name == u"certadm.dll" ? certificates : directory).empty();
    return isDescribed ? std::span(functions) : std::span<const LibraryFunction>();
}

DWORD describedDirectoryFlags() {
    const std::vector<TextPart> texts = described(directory);
    if (texts.empty()) return 0;
    const DWORD running = DescribedDatabase(texts.front()).isRunning() ? 1 : 0;
    return texts.front().get("readonly") == "yes" ? running | 8 : running;
}

}  // namespace zar
