#include "sysstate/databases/database_objects.h"

#include <algorithm>
#include <array>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/private_files.h"
#include "base/messages/messages.h"
#include "base/win32_rc.h"
#include "object/attributes.h"
#include "options/codes.h"
#include "platform/databases/exported_lists.h"
#include "platform/files/files.h"
#include "platform/files/files_back.h"
#include "platform/network/network.h"
#include "platform/processes/services.h"
#include "platform/system_info.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "sysstate/codes.h"
#include "sysstate/databases/replica_backup.h"
#include "sysstate/databases/service_database.h"
#include "system/machine/file_subsystem.h"
#include "system/machine/system_objects.h"
#include "system/paths/directory_listing.h"
#include "system/paths/file_removal.h"

namespace zar {
namespace {

constexpr std::u16string_view drive = u"C:";

// One file goes to its place. What is there lies below `before` then.
Rc bringBack(SystemObjectJob& job, std::u16string_view from, std::u16string_view to) {
    const std::u16string_view folder = folderOf(to), name = to.substr(std::min(folder.size() + 1, to.size()));
    if (const Rc rc = psFileCreateDir(folder); rc.failed()) return rc;
    FilesBack back{std::u16string(folderOf(from)), std::u16string(folder),
                   job.before + std::u16string(folder.substr(std::min(drive.size(), folder.size())))};
    const DWORD error = back.bring(name);
    job.replaced += back.replaced;
    job.said += back.problems;
    return TransWin32Err(error);
}

template <class Function>
Function* functionOf(SystemLibrary library, const char* name) {
    return getFileSubsystemInfoHandle().libraries.function<Function>(library, name);
}

Rc fail(const SystemObjectJob& job, const char* function, Rc rc) {
    const DWORD error = GetLastError();
    nlPrintf(1183, clmGetSysObjName(job.object.code), function, error, error);
    return rc;
}

}  // namespace

// --- Databases with logs ---

namespace database {
namespace {

// By their kinds, below what the object exports: "log\C\ntds\edb00017.log".
struct Place {
    WCHAR kind;
    std::u16string_view folder;
};
constexpr Place places[] = {{databaseFile::database, u"\\database"},
                            {databaseFile::log, u"\\log"},
                            {databaseFile::patch, u"\\patch"},
                            {0, u"\\dynamic"}};
constexpr std::u16string_view tokenFile = u"\\token";

const DatabaseKind& kindOf(const SystemObjectJob& job) {
    return job.object.code == systemObject::certServerDb ? certificateDatabase : directoryDatabase;
}

std::u16string savedAs(const SystemObjectJob& job, const ServiceFile& file) {
    const auto* const place = std::ranges::find(places, file.kind, &Place::kind);
    std::u16string path = file.path;
    path.erase(std::min<std::size_t>(1, path.size()), 1);  // the colon of the drive
    return job.exported() + std::u16string(place == std::end(places) ? places[0].folder : place->folder) +
           u'\\' + path;
}

}  // namespace

bool isHere(std::uint32_t object) {
    return std::ranges::any_of(
        std::array{&directoryDatabase, &certificateDatabase}, [&](const DatabaseKind* kind) {
            return kind->object == object && getFileSubsystemInfoHandle().libraries.isLoaded(kind->library);
        });
}

Rc save(SystemObjectJob& job) {
    if (const Rc rc = beginExport(job); rc.failed()) return rc;
    const auto own = std::make_shared<ServiceDatabase>(kindOf(job));
    Rc rc = own->prepareForBackup();
    if (rc == kindOf(job).stopped) job.said += "Its service does not run.\n";
    if (rc.failed()) return rc;
    job.service = own;
    job.token = own->token();
    if (job.token.size() > depAttrib_t::specialLimit) return rc::noMemory;
    for (const DatabaseFiles which :
         {DatabaseFiles::databases, DatabaseFiles::logs, DatabaseFiles::dynamic}) {
        if (rc.failed() || (which == DatabaseFiles::dynamic && kindOf(job).hasToken)) break;
        for (const ServiceFile& file : own->files(which, rc)) {
            const std::u16string to = savedAs(job, file);
            if (rc.ok()) rc = psFileCreateDir(folderOf(to));
            if (rc.ok()) rc = own->save(file, to);
            // The backup knows it by its own place.
            VssFiledesc& one = job.files.emplace_back(VssFiledesc::oneFile(file.path));
            one.alternate = to;
            job.database.push_back({file.path, static_cast<std::uint8_t>(file.kind)});
        }
    }
    return rc;
}

Rc cleanUp(SystemObjectJob& job) {
    const auto own = std::static_pointer_cast<ServiceDatabase>(std::exchange(job.service, nullptr));
    const bool isBackup = job.from.empty();
    const Rc rc = own && isBackup
                      ? own->cleanUp(job.isStored ? LogsAfterBackup::truncate : LogsAfterBackup::keep)
                      : Rc();
    const Rc removed = isBackup ? psFileRemoveDirEx(job.exported()) : Rc();
    return rc.ok() ? removed : rc;
}

Rc prepareRestore(SystemObjectJob& job) {
    const auto own = std::make_shared<ServiceDatabase>(kindOf(job));
    const std::u16string file = job.exportedThen() + std::u16string(tokenFile);  // of an older backup
    std::vector<BYTE> token = job.token;
    if (token.empty() && psFileExists(file)) {
        FileView view;
        if (const Rc rc = psFileMap(view, file); rc.failed()) return rc;
        token.assign(view.bytes().begin(), view.bytes().end());
    }
    job.service = own;
    const Rc rc = own->prepareForRestore(std::move(token));
    if (rc == kindOf(job).running) job.said += "Stop its service first.\n";
    return rc;
}

Rc activate(SystemObjectJob& job) {
    const auto own = std::static_pointer_cast<ServiceDatabase>(job.service);
    for (const ServiceDatabaseFile& file : job.database)
        if (const Rc rc = bringBack(job, job.from + file.path.substr(drive.size()),
                                    own->placeFor({file.kind, file.path}));
            rc.failed())
            return rc;
    for (const Place& place : places) {  // older backups
        const std::u16string folder = job.exportedThen() + std::u16string(place.folder);
        if (GetFileAttributesW(folder.c_str()) == INVALID_FILE_ATTRIBUTES) continue;
        std::vector<FoundEntry> files;
        if (const Rc rc = psFileEnumEntries(files, folder, u"*", Subdirectories::yes, EntryKinds::files);
            rc.failed())
            return rc;
        for (const FoundEntry& file : files) {
            std::u16string path = file.path.substr(folder.size() + 1);
            path.insert(1, 1, u':');
            if (const Rc rc = bringBack(job, file.path, own->placeFor({place.kind, path})); rc.failed())
                return rc;
        }
    }
    return own->registerRestore();
}

}  // namespace database

// --- Folders that several machines keep alike ---

namespace replicas {
namespace {

constexpr std::u16string_view folderNames = u"\\folders";

bool isPolicies(const SystemObjectJob& job) {
    return job.object.code == systemObject::sysvol;
}

Rc foldersOf(const SystemObjectJob& job, std::vector<std::u16string>& folders) {
    std::vector<ReplicaFolder> found;
    ReplicaBackup asked;  // nothing was prepared for who only wants to know
    DWORD error = job.service ? 0 : asked.begin(replicaFlags::backup);
    if (error == 0)
        error = (job.service ? *std::static_pointer_cast<ReplicaBackup>(job.service) : asked).folders(found);
    for (const ReplicaFolder& one : found)
        if (one.isSysvol == isPolicies(job)) folders.push_back(one.path);
    return TransWin32Err(error);
}

}  // namespace

Rc prepare(SystemObjectJob& job) {
    const auto own = std::make_shared<ReplicaBackup>();
    if (own->begin(replicaFlags::backup) != 0)
        return isPolicies(job) ? rc::policiesNotPrepared : rc::domainNotPrepared;
    job.service = own;
    return {};
}

// Their names go along: the service may have them elsewhere when they come back.
Rc scan(SystemObjectJob& job) {
    std::vector<std::u16string> folders;
    Rc rc = foldersOf(job, folders);
    std::string names;
    for (const std::u16string& folder : folders) {
        job.files.push_back({folder});
        names += toUtf8(folder) + '\n';
    }
    if (!job.service) return rc;
    if (rc.ok()) rc = beginExport(job);
    if (rc.ok())
        rc = replaceFile(job.exported() + std::u16string(folderNames),
                         {reinterpret_cast<const std::uint8_t*>(names.data()), names.size()},
                         FileReplacement::Readers::owner);
    if (rc.ok()) job.files.push_back({job.exported()});
    return rc;
}

Rc cleanUp(SystemObjectJob& job) {
    const auto own = std::static_pointer_cast<ReplicaBackup>(std::exchange(job.service, nullptr));
    const bool startsAgain = !job.from.empty() && isPolicies(job);
    if (job.from.empty()) (void)psFileRemoveDirEx(job.exported());
    return own ? TransWin32Err(own->end(startsAgain ? replicaFlags::startService : 0)) : Rc();
}

Rc prepareRestore(SystemObjectJob& job) {
    const bool isPrimary = isPolicies(job) && optGetCurrentOptions()->frsPrimaryRestore;
    const auto own = std::make_shared<ReplicaBackup>();
    const DWORD flags = !isPolicies(job) ? replicaFlags::backup
                        : isPrimary      ? replicaFlags::primaryRestore
                                         : replicaFlags::restoreFromOthers;
    const DWORD error = own->begin(flags);
    if (error == ERROR_FILE_NOT_FOUND) return {};  // it can't tell where they belong: where they were
    if (error != 0) return rc::policiesNotBack;
    job.service = own;
    return {};
}

Rc activate(SystemObjectJob& job) {
    std::vector<std::u16string> folders;
    Rc rc;
    const std::u16string names = job.exportedThen() + std::u16string(folderNames);
    if (psFileExists(names)) {
        FileView view;
        if (rc = psFileMap(view, names); rc.failed()) return rc;
        std::string_view rest(reinterpret_cast<const char*>(view.bytes().data()), view.bytes().size());
        for (std::size_t end; (end = rest.find('\n')) != rest.npos; rest.remove_prefix(end + 1))
            folders.push_back(toUtf16(rest.substr(0, end)));
    } else if (job.service) {  // an older backup
        rc = foldersOf(job, folders);
    }
    for (const std::u16string& folder : folders)
        if (rc.ok()) rc = bringBack(job, job.from + folder.substr(drive.size()), folder);
    return rc;
}

}  // namespace replicas

// --- What services write into files by themselves ---

namespace mediaLists {
namespace {

std::u16string exportFolder() {
    std::array<WCHAR, MAX_PATH> system{};
    GetSystemDirectoryW(system.data(), system.size());
    return std::u16string(system.data()) + u"\\NtmsData\\Export";
}

Rc withSession(const SystemObjectJob& job, const char* name, Rc failure) {
    auto* const open = functionOf<OpenNtmsSession>(SystemLibrary::removableStorage, "OpenNtmsSessionA");
    auto* const act = functionOf<UseNtmsSession>(SystemLibrary::removableStorage, name);
    auto* const close = functionOf<UseNtmsSession>(SystemLibrary::removableStorage, "CloseNtmsSession");
    if (!open || !act || !close) return rc::notOffered;
    HANDLE const session = open(nullptr, "VELK", 0);
    if (!session || session == INVALID_HANDLE_VALUE) return fail(job, "OpenNtmsSession", failure);
    const Rc rc = act(session) == 0 ? Rc() : fail(job, name, failure);
    if (close(session) != 0) (void)fail(job, "CloseNtmsSession", failure);
    return rc;
}

}  // namespace

Rc save(SystemObjectJob& job) {
    const std::u16string folder = exportFolder();
    if (const Rc rc = psCreatePrivateDir(folder); rc.failed()) return rc;
    job.files.push_back({folder});
    return withSession(job, "ExportNtmsDatabase", rc::databaseNotExported);
}

Rc activate(SystemObjectJob& job) {
    const std::u16string folder = exportFolder();
    const Rc rc = bringBack(job, job.from + folder.substr(drive.size()), folder);
    return rc.ok() ? withSession(job, "ImportNtmsDatabase", rc::databaseNotImported) : rc;
}

}  // namespace mediaLists

namespace registeredPrograms {
namespace {

constexpr std::u16string_view savedFile = u"\\COMPDBFILE";

Rc call(const SystemObjectJob& job, const char* name, const std::u16string& file, Rc failure) {
    auto* const function = functionOf<UseRegisteredPrograms>(SystemLibrary::comCatalogue, name);
    if (!function) return rc::notOffered;
    return function(file.c_str()) == 0 ? Rc() : fail(job, name, failure);
}

}  // namespace

Rc save(SystemObjectJob& job) {
    if (const Rc rc = beginExport(job); rc.failed()) return rc;
    return call(job, "RegDBBackup", job.exported() + std::u16string(savedFile), rc::databaseNotSaved);
}

Rc activate(SystemObjectJob& job) {
    return call(job, "RegDBRestore", job.exportedThen() + std::u16string(savedFile), rc::databaseNotBack);
}

}  // namespace registeredPrograms

// --- Which of them run ---

namespace {

DWORD domainFlags() {
    DomainRole role;
    return DsRoleGetPrimaryDomainInformation(nullptr, role) == 0 ? role.flags : 0;
}

bool hasReplicas(bool areSysvol) {
    ReplicaBackup backup;
    std::vector<ReplicaFolder> found;
    return backup.begin(replicaFlags::backup) == 0 && backup.folders(found) == 0 &&
           std::ranges::find(found, areSysvol, &ReplicaFolder::isSysvol) != found.end();
}

}  // namespace

bool StateServices::directoryServiceOnline() {
    return (domainFlags() & 1) != 0;
}
bool StateServices::domainControllerReadOnly() {
    return (domainFlags() & 8) != 0;
}
bool StateServices::removableStorageStarted() {
    return IsServiceStarted(nullptr, u"ntmssvc") != 0;
}
bool StateServices::fileReplicationAvailable() {
    return hasReplicas(false);
}
bool StateServices::sysvolAvailable() {
    return hasReplicas(true);
}
bool StateServices::certificateServerOnline() {
    return ServiceDatabase(certificateDatabase).isOnline();
}

}  // namespace zar
