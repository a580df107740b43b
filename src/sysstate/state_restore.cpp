#include "sysstate/state_restore.h"

#include <algorithm>

#include "backup/groups/group_files.h"
#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/private_files.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/name_tests.h"
#include "base/text/strings.h"
#include "base/win32_rc.h"
#include "options/codes.h"
#include "platform/files/disk_sync.h"
#include "platform/names/path_map.h"
#include "platform/processes/console.h"
#include "restore/choosing/group_lists.h"
#include "session/session.h"
#include "sysstate/databases/database_objects.h"
#include "system/paths/file_removal.h"
#include "system/paths/operands.h"

namespace zar {
namespace {

// Where a hive lies in a backup, and in those that are older. Those of the machine and of its users are in
// folders with their names.
std::vector<std::u16string> namesOfHive(const std::u16string& hive) {
    std::vector<std::u16string> names;
    for (const std::u16string_view folder : {u"W2KReg", u"REGISTRY"})
        for (const std::u16string_view root : {u"MACHINE", u"USER"})
            names.push_back(formatText(u"\\velk.sys\\%s\\REGISTRY\\%s\\%s", folder, root, hive));
    return names;
}

// Only what has a place comes.
std::vector<RestoredPlace> placesOfHives(const std::vector<std::u16string>& hives, const fileSpec_t& folder) {
    std::vector<RestoredPlace> places;
    for (const std::u16string& hive : hives)
        for (const std::u16string& below : namesOfHive(hive)) {
            RestoredPlace& place = places.emplace_back(u"C:" + below, folder);
            place.to.hl = folder.hl.str().append(folder.ll.view()) + below.substr(0, below.rfind(u'\\'));
            place.to.ll = below.substr(below.rfind(u'\\'));
        }
    return places;
}

BOOL changeEndsFirst(DWORD) {
    nlPrintf(17551);
    return TRUE;
}

// A machine between two states may not start again: whoever wants an end gets it when all is done.
class ChangesMachine {
public:
    ChangesMachine() { SetConsoleCtrlHandler(changeEndsFirst, TRUE); }
    ~ChangesMachine() { SetConsoleCtrlHandler(changeEndsFirst, FALSE); }
    ChangesMachine(const ChangesMachine&) = delete;
    ChangesMachine& operator=(const ChangesMachine&) = delete;
};

}  // namespace

SystemStateRestore::~SystemStateRestore() {
    if (!staging_.empty()) static_cast<void>(psFileRemoveDirEx(systemStateStaging()));
}

Rc SystemStateRestore::find(const std::vector<std::u16string>& keywords, const std::optional<dsDate>& pitDate,
                            std::u16string& unknown) {
    const SessionLock lock(*session_);
    std::vector<SystemStateVersion> versions;
    if (const Rc rc = findSystemState(*session_, versions, &leader_); rc.failed()) return rc;
    if (pitDate) std::erase_if(versions, [&](const auto& version) { return version.begun > *pitDate; });
    if (versions.empty()) return rc::notFound;
    version_ = versions.front();
    if (const Rc rc = findSystemStateObjects(*session_, leader_, version_, objects_); rc.failed()) return rc;
    if (keywords.empty()) return {};

    std::vector<SystemStateObject> wanted;
    for (const std::u16string& typed : keywords) {
        const std::size_t slash = std::min(typed.find(u'/'), typed.size());
        const std::u16string keyword = typed.substr(0, slash);
        if (slash < typed.size()) {
            if (StriCmp(keyword, u"REGISTRY") != 0) return unknown = typed, rc::notFound;
            StrUpr(hives_.emplace_back(typed.substr(slash + 1)));
            if (std::ranges::find(wanted, u"REGISTRY", &SystemStateObject::keyword) != wanted.end()) continue;
        }
        const auto found = std::ranges::find_if(
            objects_, [&](const SystemStateObject& object) { return StriCmp(object.keyword, keyword) == 0; });
        if (found == objects_.end()) return unknown = keyword, rc::notFound;
        wanted.push_back(*found);
    }
    if (const Rc rc = checkHives(wanted, unknown); rc.failed()) return rc;
    objects_ = std::move(wanted);
    return {};
}

// A hive that the registry did not have would take nothing back, and be called restored.
Rc SystemStateRestore::checkHives(const std::vector<SystemStateObject>& wanted,
                                  std::u16string& unknown) const {
    if (hives_.empty()) return {};
    const auto registry = std::ranges::find(wanted, u"REGISTRY", &SystemStateObject::keyword);
    std::vector<std::u16string> missing = hives_;
    const Rc rc = listGroupFiles(
        *session_, leader_.fsID, registry->id, [&](const std::u16string& key, const BackupObject&) {
            const std::u16string_view path = std::u16string_view(key).substr(key.find(u'|') + 1);
            std::erase_if(missing, [&](const std::u16string& hive) {
                return std::ranges::any_of(namesOfHive(hive),
                                           [&](const std::u16string& name) { return isWithin(path, name); });
            });
        });
    if (rc.failed() || missing.empty()) return rc;
    unknown = u"REGISTRY/" + missing.front();
    return rc::notFound;
}

Rc SystemStateRestore::makeStaging() {
    staging_ = systemStateStaging() + u"\\back";
    if (const Rc rc = psFileRemoveDirEx(staging_); rc.failed()) return rc;
    for (const std::u16string& one : {systemStateStaging(), staging_})
        if (const Rc rc = psCreatePrivateDir(one); rc.failed()) return rc;
    return {};
}

// The service has a place for each kind of its files. Those that any program can read have no kind, as all
// files of other objects.
Rc SystemStateRestore::listDatabase(const SystemStateObject& object) {
    std::vector<ServiceDatabaseFile> files;
    bool isDatabase = false;
    const SessionLock lock(*session_);
    const Rc rc = listGroupFiles(
        *session_, leader_.fsID, object.id, [&](const std::u16string&, const BackupObject& file) {
            const std::size_t bar = file.hl.find(u'|');
            if (bar == npos || bar < 2) return;
            const std::u16string drive{file.hl[bar - 2], u':'};  // of "\\\\PC1\\C$"
            files.push_back({drive + file.hl.substr(bar + 1) + file.ll, file.attrib.dep.objFileType});
            isDatabase = isDatabase || file.attrib.dep.objFileType != 0;
        });
    if (isDatabase) databases_[object.keyword] = std::move(files);
    return rc;
}

Rc SystemStateRestore::request(const std::optional<std::u16string>& folder, restoreSpec& spec) {
    if (!folder) {
        // A machine that runs has its disks.
        if (objects_.size() > 1)
            std::erase_if(objects_, [](const auto& one) { return one.keyword == u"ASR"; });
        if (const Rc rc = makeStaging(); rc.failed()) return rc;
        if (std::ranges::find(objects_, u"ACCOUNTS", &SystemStateObject::keyword) != objects_.end())
            byNumber_.emplace();
    }
    std::u16string place = folder.value_or(staging_);
    while (place.size() > 3 && place.ends_with(u'\\')) place.pop_back();
    fileSpec_t to;
    if (const Rc rc = parseBackOperand(place, to); rc.failed()) return rc;
    spec.initSpec(*session_, leader_, std::nullopt, RestoreFunc::vssComponent);
    spec.subdir = spec.inactive = true;
    GroupRestore& groups = spec.extras.get<GroupRestore>();
    groups.places = {{u"C:", to}};
    const bool onlyHives = std::ranges::all_of(
        objects_, [](const SystemStateObject& object) { return object.keyword == u"REGISTRY"; });
    if (folder && onlyHives && !hives_.empty()) groups.places = placesOfHives(hives_, to);
    for (const SystemStateObject& object : objects_) {
        groups.components.push_back({.name = object.keyword, .groups = {object.id}});
        if (const Rc rc = listDatabase(object); rc.failed()) return rc;
    }
    return {};
}

Rc SystemStateRestore::rebuild(StateObject::Rebuild what, StateObject::RebuildStep step,
                               std::string& said) const {
    const std::vector<SystemObject> all = systemObjects();
    const auto disks = std::ranges::find(all, u"ASR", &SystemObject::keyword);
    if (disks == all.end()) return rc::notFound;
    SystemObjectJob job(*disks);
    job.from = staging_;
    what.exported = job.exportedThen();
    return TransWin32Err(disks->text.rebuild(what, step, said));
}

Rc SystemStateRestore::activate(const Told& told) {
    const ChangesMachine endsFirst;
    // What takes the place of the machine's files is on the disk before they go.
    if (const DWORD error = syncFileSystem(std::string(LinuxPath(staging_).view())))
        return TransWin32Err(error);
    const dsDate now = dateGetCurrent();
    before_ = formatText(u"C:\\var\\backups\\zar-%4.4d-%2.2d-%2.2d-%2.2d%2.2d%2.2d", now.year(), now.month,
                         now.day, now.hour, now.minute, now.second);
    const std::u16string moment = before_;
    for (int i = 2; psFileExists(before_); ++i) before_ = formatText(u"%s-%d", moment, i);  // in that second
    if (const Rc rc = psCreatePrivateDir(before_); rc.failed()) return rc;
    const std::vector<SystemObject> all = systemObjects();
    std::vector<SystemObjectJob> jobs;
    for (const SystemObject& object : all) {
        const auto stored = std::ranges::find(objects_, object.keyword, &SystemStateObject::keyword);
        if (stored == objects_.end()) continue;
        SystemObjectJob& job = jobs.emplace_back(object);
        job.token = stored->token;
        job.database = databases_[object.keyword];
        job.from = staging_;
        job.before = before_;
        if (object.keyword == u"REGISTRY") job.only = hives_;
    }
    FirstFailure failure, unknown;
    for (const SystemStateObject& object : objects_) {  // as on a machine that was set up anew
        if (std::ranges::find(all, object.keyword, &SystemObject::keyword) != all.end()) continue;
        const SystemObject missing{0,       object.keyword, object.keyword, StateObject({}), nullptr,
                                   nullptr, nullptr,        nullptr,        nullptr};
        SystemObjectJob job(missing);
        if (object.keyword == u"CLUSTERDB") job.said = clusterDatabase::whyNotHere();
        if (!job.said.empty()) {
            told(job, {});
            continue;
        }
        job.said = "This computer has no such service, and no text in its folder 'outside' tells of it.\n";
        told(job, rc::kindNotSupported);
        unknown.note(rc::kindNotSupported);
    }
    auto end = jobs.begin();
    while (end != jobs.end() && failure.result().ok()) {
        const Rc rc = end->object.prepareRestore(*end);
        if (rc.failed()) told(*end, rc);
        failure.note(rc);
        ++end;
    }
    const bool isReady = failure.result().ok();
    for (auto job = jobs.begin(); job != end; ++job) {
        Rc rc = isReady ? job->object.activate(*job) : rc::success;
        const Rc goesOn = job->object.cleanUp(*job);
        if (rc.ok()) rc = goesOn;
        if (isReady) told(*job, rc);
        failure.note(rc);
    }
    failure.note(unknown.result());
    return failure.result();
}

}  // namespace zar
