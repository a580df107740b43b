/*
 * Saves and restores a database through the backup functions of the service that owns it. A
 * DatabaseKind supplies the library, the prefix of the function names and the return codes, so one
 * class serves the directory and the certificates. A backup goes through prepareForBackup(),
 * files(), save() and cleanUp(); a restore goes through prepareForRestore(), placeFor() and
 * registerRestore(). The steps share context_, which the prepare step sets and a successful end
 * clears; the destructor ends one that is left. placeFor() also gathers the folders and log
 * numbers that registerRestore() reports.
 */
#include "sysstate/databases/service_database.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/text/letters.h"
#include "platform/text/parts.h"
#include "sysstate/codes.h"
#include "system/machine/file_subsystem.h"
#include "system/machine/machine_names.h"
#include "system/machine/system_objects.h"

namespace zar {

// The extern declaration in the header gives both kinds external linkage, which constexpr alone
// would not. ServiceDatabase keeps a reference to its kind, so a kind must outlive it, as these
// do.
constexpr DatabaseKind directoryDatabase = {
    .object = systemObject::activeDirectory,
    .library = SystemLibrary::directoryBackup,
    .prefix = "Ds",
    .onlineFunction = "DsIsNTDSOnline",
    .stopped = rc::directoryStopped,
    .running = rc::directoryRuns,
    .notSaved = rc::serviceFailedAtStart,
    .notEnded = rc::unmappedError,
    .notBack = rc::unmappedError,
    .readSize = 32768,
    .restoreFlags = 4,
    .hasToken = true,
};
// As hasToken is false, a restore never asks for locations. placeFor() then sends files back to
// their own folders, except patches, which follow the first log.
constexpr DatabaseKind certificateDatabase = {
    .object = systemObject::certServerDb,
    .library = SystemLibrary::certificates,
    .prefix = "CertSrv",
    .onlineFunction = "CertSrvIsServerOnline",
    .stopped = rc::certificatesStopped,
    .running = rc::certificatesRun,
    .notSaved = rc::serviceFailedAtStart,
    .notEnded = rc::serviceFailedAtStart,
    .notBack = rc::serviceFailed,
    .readSize = 0,
    .restoreFlags = 1,
    .hasToken = false,
};

// Without a backslash the whole path is returned. The result is a view into the caller's text and
// must not outlive it.
std::u16string_view folderOf(std::u16string_view path) {
    return path.substr(0, std::min(path.rfind(u'\\'), path.size()));
}

namespace {

constexpr DWORD cannotConnect = 0xC7FF0007;  // the service can't tell where its files belong
constexpr std::size_t longestName = 255;
constexpr auto longestWait = std::chrono::seconds(60);

// "edb0001A.log" has the number 1A.
DWORD logNumber(std::u16string_view path) {
    // In "C:\ntds\edb0001A.log" the folder has 7 characters, so the digits start at 7 + 1 + 3 =
    // 11; "0001A" gives 26. A path that is too short gives 0.
    constexpr std::size_t prefix = 3, digits = 5;
    const std::u16string_view name = path.substr(std::min(folderOf(path).size() + 1 + prefix, path.size()));
    DWORD number = 0;
    for (const char16_t digit : name.substr(0, digits))
        number = number * 16 + static_cast<DWORD>(std::max(hexDigit(digit), 0));
    return number;
}

// Opens the log without sharing, which fails while somebody else has it open, and tries again
// every 20 ms. Any other error, or the end of the minute, just stops the waiting: the caller goes
// on and meets the real error when it opens the file itself.
void waitForLog(const std::u16string& path) {
    const auto end = std::chrono::steady_clock::now() + longestWait;
    while (std::chrono::steady_clock::now() < end) {
        FileHandle file;
        if (psFileOpen(file, path, GENERIC_READ, 0, OPEN_EXISTING).ok()) return;
        const DWORD error = GetLastError();
        if (error != ERROR_SHARING_VIOLATION) {
            nlPrintf(9999, __FILE__, __LINE__,
                     formatText(u"Attempt to open the file failed, Win32 RC = %lu\n", error));
            return;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
}

}  // namespace

template <class Function>
Function* ServiceDatabase::function(std::string_view name) const {
    // The prefix selects the service: "BackupEnd" becomes "DsBackupEnd" or "CertSrvBackupEnd".
    // Most callers pass the Ds type for both, so the two signatures have to agree.
    const std::string whole = std::string(kind_.prefix) + std::string(name);
    return getFileSubsystemInfoHandle().libraries.function<Function>(kind_.library, whole.c_str());
}

// The third argument only gives the function's type.
template <class Function, class... Arguments>
Rc ServiceDatabase::call(Rc failure, std::string_view name, Function*, Arguments... arguments) const {
    auto* const called = function<Function>(name);
    // A function that the library lacks is reported like one that failed. The caller gets the code
    // it chose as failure, while the Win32 error appears in the message alone.
    const DWORD error = called ? called(arguments...) : DWORD{ERROR_PROC_NOT_FOUND};
    if (error == 0) return {};
    std::string title = std::string(kind_.prefix) + std::string(name);
    if (title.ends_with('W')) title.pop_back();
    nlPrintf(1183, clmGetSysObjName(kind_.object), title, error, error);
    return failure;
}

// Reached with a context when a step failed or the job was given up. The result is dropped, as
// nobody is left to receive it.
ServiceDatabase::~ServiceDatabase() {
    if (!context_) return;
    if (auto* const end = function<decltype(DsBackupEnd)>("BackupEnd")) (void)end(context_);
}

bool ServiceDatabase::isOnline() const {
    DWORD error = 0;
    return isOnline(error);
}

bool ServiceDatabase::isOnline(DWORD& error) const {
    const std::string name = std::string(kind_.onlineFunction) + 'W';
    auto* const ask = getFileSubsystemInfoHandle().libraries.function<decltype(DsIsNTDSOnlineW)>(
        kind_.library, name.c_str());
    BOOL online = FALSE;
    // There are three answers: true; false with error 0, when the service stands still; false with
    // an error, when it could not be asked.
    error =
        ask ? ask(lowerComputerName().substr(0, longestName).c_str(), &online) : DWORD{ERROR_PROC_NOT_FOUND};
    return error == 0 && online;
}

Rc ServiceDatabase::prepareForBackup() {
    if (DWORD error = 0; !isOnline(error)) {
        if (error == 0) return kind_.stopped;
        nlPrintf(1183, clmGetSysObjName(kind_.object), kind_.onlineFunction, error, error);
        return rc::serviceFailedAtStart;
    }
    const std::u16string computer = lowerComputerName().substr(0, longestName);
    // The two services differ in their signatures here, so this call can't be shared. Without a
    // token, token() stays empty.
    if (!kind_.hasToken)
        return call(kind_.notSaved, "BackupPrepareW", &CertSrvBackupPrepareW, computer.c_str(), DWORD{0},
                    DWORD{1}, &context_);
    BYTE* token = nullptr;
    DWORD size = 0;
    const Rc rc = call(kind_.notSaved, "BackupPrepareW", &DsBackupPrepareW, computer.c_str(), DWORD{0},
                       DWORD{1}, &token, &size, &context_);
    if (rc.failed()) return rc;
    // The service allocated the token, so it is copied first and then given back through the
    // service's own BackupFree.
    token_.assign(token, token + size);
    function<decltype(DsBackupFree)>("BackupFree")(token);
    return {};
}

Rc ServiceDatabase::list(std::string_view name, Rc failure, std::vector<std::u16string>& names) const {
    WCHAR* all = nullptr;
    DWORD size = 0;
    if (const Rc rc = call(failure, name, &DsBackupGetDatabaseNamesW, context_, &all, &size); rc.failed())
        return rc;
    // size is in bytes. The buffer holds names that each end with a null character, and an empty
    // name or the end of the buffer closes the list.
    std::u16string_view rest(all, size / sizeof *all);
    while (!rest.empty() && rest.front() != 0) names.emplace_back(takePart(rest, u'\0'));
    function<decltype(DsBackupFree)>("BackupFree")(all);
    return {};
}

std::vector<ServiceFile> ServiceDatabase::files(DatabaseFiles which, Rc& rc) const {
    const bool isDynamic = which == DatabaseFiles::dynamic;
    const std::string_view name = isDynamic                      ? "BackupGetDynamicFileListW"
                                  : which == DatabaseFiles::logs ? "BackupGetBackupLogsW"
                                                                 : "BackupGetDatabaseNamesW";
    std::vector<std::u16string> names;
    rc = list(name, kind_.notSaved, names);
    std::vector<ServiceFile> found;
    // Databases and logs come with their kind as the first character, before the path; dynamic
    // files are bare paths and get kind 0. The names are never empty, since list() stops at an
    // empty one. On a failure rc is set and the result is empty.
    for (const std::u16string& one : names)
        found.push_back(isDynamic ? ServiceFile{0, one} : ServiceFile{one.front(), one.substr(1)});
    return found;
}

Rc ServiceDatabase::save(const ServiceFile& file, std::u16string_view to) const {
    // The test flag replaces the wait for logs by a fixed delay, and does so for every kind of
    // file.
    if (testFlag(TEST_ADPREOPENDELAY))
        std::this_thread::sleep_for(std::chrono::milliseconds(testFlagNumber(TEST_ADPREOPENDELAY)));
    else if (file.kind == databaseFile::log || file.kind == databaseFile::patch)
        waitForLog(file.path);
    FileHandle source, target;
    Rc rc = psFileOpen(target, to, GENERIC_WRITE, 0, CREATE_ALWAYS);
    if (rc.failed()) return rc;
    std::uint64_t size = 0;
    // A dynamic file is read like any other, shared with the service that may be writing it. The
    // rest must come through the service, and source stays closed, which is how the code below
    // tells the two apart.
    rc = file.kind == 0
             ? psFileOpen(source, file.path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING)
             : call(kind_.notSaved, "BackupOpenFileW", &DsBackupOpenFileW, context_, file.path.c_str(),
                    kind_.readSize, &size);
    if (rc.failed()) return rc;
    std::vector<std::uint8_t> block(64 * 1024);
    // count starts at 1 just to enter the loop; a read of 0 bytes ends it. With full reads, a file
    // of 100 KiB takes 65536 bytes, then 36864, then 0.
    for (std::size_t count = 1; rc.ok() && count > 0;) {
        DWORD read = 0;
        if (source.isOpen())
            rc = psFileRead(source, block, count);
        else
            rc = call(kind_.notEnded, "BackupRead", &DsBackupRead, context_, static_cast<void*>(block.data()),
                      static_cast<DWORD>(block.size()), &read);
        if (!source.isOpen()) count = read;
        if (rc.ok()) rc = psFileWrite(target, std::span(block).first(count));
    }
    // The service's file is closed even after a failed read, as it was opened; the first error is
    // the one that counts.
    if (!source.isOpen()) {
        const Rc closed = call(kind_.notEnded, "BackupClose", &DsBackupClose, context_);
        if (rc.ok()) rc = closed;
    }
    // Closing can fail too, so its result decides when all else went well. After a failure a
    // partly written target may remain.
    const Rc whole = target.close();
    return rc.ok() ? whole : rc;
}

Rc ServiceDatabase::cleanUp(LogsAfterBackup logs) {
    if (!context_) return {};
    // Truncation comes before the end because it needs the context. If it fails, the context stays
    // open for another try or for the destructor.
    if (logs == LogsAfterBackup::truncate)
        if (const Rc rc = call(kind_.notEnded, "BackupTruncateLogs", &DsBackupTruncateLogs, context_);
            rc.failed())
            return rc;
    const Rc rc = call(kind_.notEnded, "BackupEnd", &DsBackupEnd, context_);
    if (rc.ok()) context_ = nullptr;
    return rc;
}

Rc ServiceDatabase::prepareForRestore(std::vector<BYTE> token) {
    // A service that can't be asked counts as not running here, unlike in prepareForBackup().
    if (isOnline()) return kind_.running;
    const std::u16string computer = lowerComputerName().substr(0, longestName);
    if (!kind_.hasToken)
        return call(kind_.notBack, "RestorePrepareW", &CertSrvRestorePrepareW, computer.c_str(),
                    kind_.restoreFlags, &context_);
    token_ = std::move(token);
    // Called directly and not through call(), because one of the errors is no failure and must not
    // be reported as one.
    auto* const prepare = function<decltype(DsRestorePrepareW)>("RestorePrepareW");
    const DWORD error = prepare ? prepare(computer.c_str(), kind_.restoreFlags, token_.data(),
                                          static_cast<DWORD>(token_.size()), &context_)
                                : DWORD{ERROR_PROC_NOT_FOUND};
    // The restore goes on without the service: with no context registerRestore() does nothing, and
    // with no known places databases and logs return to the paths they had.
    if (error == cannotConnect) {
        ZAR_TRACE(TR_SYSTEMOBJECT,
                  "ntdsPrepareForRestore(): could not connect to ntds.  Restoring files to original backup "
                  "location.\n");
        context_ = nullptr;
        return {};
    }
    if (error != 0) {
        nlPrintf(1183, clmGetSysObjName(kind_.object), "DsRestorePrepare", error, error);
        return kind_.notBack;
    }
    std::vector<std::u16string> places;
    const Rc rc = list("RestoreGetDatabaseLocationsW", kind_.notBack, places);
    // As in files(), the first character is the kind and the rest the path. If a kind occurs
    // twice, the last one wins.
    for (const std::u16string& place : places) {
        const std::u16string path = place.substr(1);
        if (place.front() == databaseFile::database) database_ = path;
        if (place.front() == databaseFile::logDirectory) logs_ = path;
        if (place.front() == databaseFile::checkpointDirectory) checkpoints_ = path;
    }
    // After a failure the context stays set, and the destructor ends it.
    placesAreKnown_ = rc.ok();
    return rc;
}

std::u16string ServiceDatabase::placeFor(const ServiceFile& file) {
    const bool isLog = file.kind == databaseFile::log, isPatch = file.kind == databaseFile::patch;
    if (isLog) {
        const DWORD number = logNumber(file.path);
        // hasLogs_ marks the first log, since a lowest number of 0 could also be a real one. For
        // the logs 1A, 17 and 20 the lowest goes 26, 23, 23 and the highest 26, 26, 32.
        lowestLog_ = hasLogs_ ? std::min(lowestLog_, number) : number;
        highestLog_ = hasLogs_ ? std::max(highestLog_, number) : number;
        hasLogs_ = true;
    }
    // The name keeps its leading backslash, so it can be appended to a folder as it is.
    const std::u16string_view folder = folderOf(file.path),
                              name = std::u16string_view(file.path).substr(folder.size());
    if (isLog || isPatch) {
        // A patch belongs beside the logs. If the service named no folder for them, one must have
        // been learnt from a log, so logs should be asked for before patches.
        if (isPatch && logs_.empty())
            (void)errorLogWrite(formatText(
                u"ntdsMakeLogicalGroupPath: patch file %s may have been restored to the wrong "
                u"location.\nThis "
                u"file must be moved to the location of the Active Directory log files.  The restore process "
                u"was unable to determine this location.\n",
                file.path));
        if (logs_.empty()) logs_ = folder;
        // With unknown places each log returns to its own folder, while logs_ keeps the folder of
        // the first one for registerRestore().
        const std::u16string_view to = placesAreKnown_ || isPatch ? std::u16string_view(logs_) : folder;
        return std::u16string(to) += name;
    }
    if (file.kind != databaseFile::database) return file.path;
    // Only the folder is taken from the service: with "D:\data\ntds.dit" as its place,
    // "C:\ntds\ntds.dit" goes to "D:\data\ntds.dit". Otherwise the first database seen is
    // remembered for the registration.
    if (placesAreKnown_ && !database_.empty()) return std::u16string(folderOf(database_)) += name;
    if (database_.empty()) database_ = file.path;
    return file.path;
}

Rc ServiceDatabase::registerRestore() {
    if (!context_) return {};
    // Old and new name are the same because placeFor() has already named the final place. The map
    // points into database_, which must not change during the call.
    const DatabaseMap map{database_.c_str(), database_.c_str()};
    // Without a checkpoint folder from the service, the folder of the logs serves.
    const std::u16string& checkpoints = checkpoints_.empty() ? logs_ : checkpoints_;
    Rc rc = call(kind_.notBack, "RestoreRegisterW", &DsRestoreRegisterW, context_, checkpoints.c_str(),
                 logs_.c_str(), &map, DWORD{1}, logs_.c_str(), lowestLog_, highestLog_);
    // Each step runs only if the one before succeeded. The context is cleared after the last, so a
    // second call does nothing, while a failure leaves it to the destructor.
    if (rc.ok())
        rc = call(kind_.notBack, "RestoreRegisterComplete", &DsRestoreRegisterComplete, context_, DWORD{0});
    if (rc.ok()) rc = call(kind_.notBack, "RestoreEnd", &DsRestoreEnd, context_);
    if (rc.ok()) context_ = nullptr;
    return rc;
}

}  // namespace zar
