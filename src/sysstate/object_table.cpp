// The table of system objects, and how most of them are read and return.
#include <algorithm>
#include <iterator>

#include "base/win32_rc.h"
#include "platform/files/files.h"
#include "platform/files/files_back.h"
#include "platform/text/text.h"
#include "sysstate/databases/database_objects.h"
#include "sysstate/directory/object_restore.h"
#include "sysstate/registry_hives.h"
#include "sysstate/system_objects.h"
#include "system/machine/system_objects.h"
#include "system/paths/file_removal.h"
#include "system/paths/system_state_names.h"

namespace zar {
namespace {

constexpr std::u16string_view drive = u"C:";

// "C:\etc\apt" below another folder, as "etc\apt".
std::u16string belowDrive(std::u16string_view path) {
    return std::u16string(path.substr(std::min(path.size(), drive.size() + 1)));
}

// --- Backup ---

// `write` adds what the object's text does not say by itself.
Rc exportWith(SystemObjectJob& job, Rc (*write)(SystemObjectJob&)) {
    if (const Rc rc = beginExport(job); rc.failed()) return rc;
    if (write)
        if (const Rc rc = write(job); rc.failed()) return rc;
    return TransWin32Err(job.object.text.exportTo(job.exported(), job.said));
}

Rc exportByText(SystemObjectJob& job) {
    return exportWith(job, nullptr);
}

// Its objects return one by one from a text, and all together from what its own program has saved.
Rc exportDirectory(SystemObjectJob& job) {
    return exportWith(job, [](SystemObjectJob& own) {
        ADAdaptor domain;
        Rc rc = connectToDomain(domain);
        if (rc.ok()) rc = domain.save(own.exported() + u'\\' + std::u16string(savedDirectoryName));
        if (rc.failed()) own.said += toUtf8(domain.problem());
        return rc;
    });
}

VssFiledesc everythingIn(const std::u16string& path) {
    const DWORD attributes = GetFileAttributesW(path.c_str());
    const bool isFolder =
        (attributes & FILE_ATTRIBUTE_DIRECTORY) && !(attributes & FILE_ATTRIBUTE_REPARSE_POINT);
    return isFolder ? VssFiledesc{path} : VssFiledesc::oneFile(path);
}

// The hives stand for it: its own file changes at any moment.
Rc exportRegistry(SystemObjectJob& job) {
    return exportWith(job, [](SystemObjectJob& own) { return regBackupWin2kReg(own.exported()); });
}

// Its files without those of others, and what it has exported.
Rc scanByText(SystemObjectJob& job) {
    DWORD unknown = 0;
    std::vector<std::u16string> files = job.object.text.files(&unknown);
    if (unknown) return TransWin32Err(unknown);
    for (const StateObject& other : machineState())
        if (other.keyword() != job.object.keyword)
            for (const std::u16string& path : other.ownFiles()) {
                std::erase(files, path);
                job.without.push_back(everythingIn(path));
            }
    for (const std::u16string& path : files) job.files.push_back(everythingIn(path));
    for (const std::u16string& path : job.object.text.goneFiles()) job.gone.push_back(everythingIn(path));
    if (GetFileAttributesW(job.exported().c_str()) != INVALID_FILE_ATTRIBUTES)
        job.files.push_back({job.exported()});
    return {};
}

Rc scanExported(SystemObjectJob& job) {
    job.files.push_back({job.exported()});
    return {};
}

Rc scanRegistry(SystemObjectJob& job) {
    if (GetFileAttributesW(job.exported().c_str()) == INVALID_FILE_ATTRIBUTES) return scanByText(job);
    job.files.push_back({job.exported()});
    return {};
}

// --- Restore ---

Rc run(SystemObjectJob& job, std::string_view command) {
    return TransWin32Err(job.object.text.run(command, job.from, job.exportedThen(), job.said));
}

// Whoever was stopped for a restore goes on.
Rc cleanUpByText(SystemObjectJob& job) {
    return job.from.empty() ? psFileRemoveDirEx(job.exported()) : run(job, "start");
}

Rc stopByText(SystemObjectJob& job) {
    return run(job, "stop");
}

Rc activateByText(SystemObjectJob& job) {
    FirstFailure failure;
    if (job.object.text.returns()) {
        FilesBack back{job.from, std::u16string(drive) + u"\\", job.before};
        for (const StateObject& other : machineState())
            for (const std::u16string& path : other.ownFiles())
                if (other.keyword() != job.object.keyword) back.except.push_back(belowDrive(path));
        for (const std::u16string& path : job.object.text.files())
            failure.note(TransWin32Err(back.bring(belowDrive(path))));
        job.replaced = back.replaced;
        job.said += back.problems;
    }
    failure.note(run(job, "activate"));
    return failure.result();
}

Rc activateRegistry(SystemObjectJob& job) {
    job.said += "The registry is what it was from the next start of the engine on.\n";
    if (!job.only.empty()) return activateHives(job.exportedThen(), job.before + u"\\registry", job.only);
    return regActivateWin2kReg(job.exportedThen(), job.before + u"\\registry");
}

Rc activateAccounts(SystemObjectJob& job) {
    return TransWin32Err(bringAccountsBack(job.from + u"\\etc", std::u16string(drive) + u"\\etc", job.said));
}

// --- The table ---

struct Row {
    std::uint32_t code;
    std::u16string_view keyword;
    SystemObject::Step prepare, scan, cleanUp, prepareRestore, activate;
};
constexpr Row rows[] = {
    {0, u"ACCOUNTS", exportByText, scanByText, cleanUpByText, stopByText, activateAccounts},
    {systemObject::sysFiles, u"SYSFILES", exportByText, scanByText, cleanUpByText, stopByText,
     activateByText},
    {systemObject::activeDirectory, u"ACTIVEDIRECTORY", exportDirectory, scanByText, cleanUpByText,
     stopByText, activateByText},
    {systemObject::registry, u"REGISTRY", exportRegistry, scanRegistry, cleanUpByText, stopByText,
     activateRegistry},
    {systemObject::eventLog, u"EVENTLOG", exportByText, scanByText, cleanUpByText, stopByText,
     activateByText},
    {systemObject::asr, u"ASR", exportByText, scanByText, cleanUpByText, stopByText, activateByText},
};
Rc removeExported(SystemObjectJob& job) {
    return job.from.empty() ? psFileRemoveDirEx(job.exported()) : Rc();
}
Rc nothing(SystemObjectJob&) {
    return {};
}
// Where their service runs.
constexpr Row ofServices[] = {
    {systemObject::activeDirectory, u"ACTIVEDIRECTORY", database::save, nothing, database::cleanUp,
     database::prepareRestore, database::activate},
    {systemObject::certServerDb, u"CERTSERVERDB", database::save, nothing, database::cleanUp,
     database::prepareRestore, database::activate},
    {systemObject::sysvol, u"SYSVOL", replicas::prepare, replicas::scan, replicas::cleanUp,
     replicas::prepareRestore, replicas::activate},
    {systemObject::frs, u"FRS", replicas::prepare, replicas::scan, replicas::cleanUp,
     replicas::prepareRestore, replicas::activate},
    {systemObject::clusterDb, u"CLUSTERDB", clusterDatabase::save, scanExported, removeExported, nothing,
     clusterDatabase::activate},
    {systemObject::rsm, u"RSM", mediaLists::save, nothing, nothing, nothing, mediaLists::activate},
    {systemObject::comPlusDb, u"COMPLUSDB", registeredPrograms::save, scanExported, removeExported, nothing,
     registeredPrograms::activate},
};
constexpr Row described = {0, u"", exportByText, scanByText, cleanUpByText, stopByText, activateByText};

}  // namespace

std::vector<SystemObject> systemObjects() {
    std::vector<SystemObject> objects;
    for (StateObject& text : machineState()) {
        const auto* row = std::ranges::find(rows, text.keyword(), &Row::keyword);
        if (row == std::end(rows)) row = &described;
        objects.push_back({row->code, text.keyword(), text.title(), text, row->prepare, row->scan,
                           row->cleanUp, row->prepareRestore, row->activate});
    }
    for (const Row& row : ofServices) {
        const bool isDescribed =
            std::ranges::find(objects, row.keyword, &SystemObject::keyword) != objects.end();
        const bool isHere = row.code == systemObject::clusterDb
                                ? clusterDatabase::isHere()
                                : database::isHere(row.code) || psFsInfoIsObjectPresent(row.code);
        if (isDescribed || !isHere) continue;
        objects.push_back({row.code, std::u16string(row.keyword), clmGetSysObjName(row.code), StateObject({}),
                           row.prepare, row.scan, row.cleanUp, row.prepareRestore, row.activate});
    }
    return objects;
}

}  // namespace zar
