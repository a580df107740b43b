#include "vss/component_backup.h"

#include <algorithm>
#include <set>

#include "backup/groups/component_files.h"
#include "backup/transactions/consumer_context.h"
#include "backup/transactions/func_spec_info.h"
#include "base/codes.h"
#include "base/files/files.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "filedata/codes.h"
#include "filespace/attribute_updates.h"
#include "filespace/registration.h"
#include "object/file_names.h"
#include "options/policy/policy_object.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/machine_state.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "snapshot/codes.h"
#include "snapshot/local_backup.h"
#include "snapshot/offloaded_backup.h"
#include "snapshot/request_snapshot.h"
#include "system/paths/path_parsing.h"
#include "system/paths/system_state_names.h"
#include "versions/capacity.h"
#include "versions/policy_manager.h"
#include "versions/server_versions.h"
#include "vss/codes.h"
#include "vss/drive_images.h"
#include "vss/setup_checks.h"
#include "vss/shadow_copy_service.h"
#include "vss/vss_texts.h"

namespace zar {

struct VssBackup::Component {
    vssCompInfo info;
    std::vector<ComponentGroup> groups;  // one for each destination
    std::shared_ptr<std::vector<ObjEnumRequest::Figures>> figures;
    std::shared_ptr<const std::atomic<std::uint32_t>> result;
    std::uint32_t request = 0;  // its handle
    bool closed = false;
    std::vector<std::u16string> lost;
};

struct VssBackup::Shared {
    std::mutex mutex;  // guards the requestor while requests run
    VssRequestor requestor;
    std::vector<std::unique_ptr<Component>> components;
    std::u16string keptSet;  // of snapshots that stay here

    Rc close(SessionObject& session, Component& component);
    Rc noteSnapshot(const baSpec& request);
};

namespace {

// The requestor as the snapshot's step knows it.
class Link : public SnapshotRequestor {
public:
    Link(std::shared_ptr<void> owner, std::mutex& mutex, VssRequestor& requestor, std::u16string component)
        : owner_(std::move(owner)), mutex_(mutex), requestor_(requestor), component_(std::move(component)) {}

    void* backupComponents() override { return requestor_.backupComponents().get(); }
    Rc checkWriterStatus() override {
        const std::lock_guard lock(mutex_);
        return requestor_.checkWriterStatus();
    }
    Rc saveBackupDocument() override {
        const std::lock_guard lock(mutex_);
        requestor_.setState(RequestorState::snapshotTaken);
        return requestor_.saveBackupDocument();
    }
    std::u16string componentName() const override { return component_; }

private:
    const std::shared_ptr<void> owner_;
    std::mutex& mutex_;
    VssRequestor& requestor_;
    const std::u16string component_;  // as people know it
};

bool isDrive(const vssCompInfo& component) {
    return component.writerName == writerName::fileSystem;
}

// A database that was neither still nor copied is worth nothing.
Rc leadIntoSnapshot(const baSpec& request, std::u16string_view writer, fileSpec_t& file) {
    const auto* const own = request.extras.find<SnapshotRequest>();
    if (!own || !own->run) return {};
    if (const Rc rc = vssWasKeptStill(fmGetRealFullName(file)); rc.failed()) {
        constexpr std::uint32_t failedAtFreeze = 9;
        if (rc != rc::writersBusy) {
            nlPrintf(5269, writer, vssWhenItFailed(failedAtFreeze));
            return rc::writersFailed;
        }
        nlPrintf(5268, writer);
        return rc::fileInUse;
    }
    for (std::size_t i = 0; i < std::min(own->volumes.size(), own->handles.size()); ++i) {
        if (own->volumes[i].volumeName == file.fs.view())
            fmUseVolAlias(file, own->volumes[i].snapshotPath, own->handles[i]);
    }
    return {};
}

// The drives that the files lie on, each with the folders that will be read.
Rc addVolumes(const std::vector<VssFiledesc>& files, std::vector<snapVolEntry>& volumes) {
    for (const VssFiledesc& file : files) {
        fileSpec_t spec;
        if (const Rc rc = placeOf(file, spec); rc.failed()) return rc;
        auto volume = std::ranges::find(volumes, spec.fs.view(), &snapVolEntry::volumeName);
        if (volume == volumes.end()) {
            volumes.emplace_back().volumeName = spec.fs.view();
            volume = volumes.end() - 1;
        }
        volume->auxName += (volume->auxName.empty() ? u"" : u"\n") + file.place();
    }
    return {};
}

// Who counts what is protected here asks the server.
Rc noteVolumes(SessionObject& session, const std::vector<VssFiledesc>& files, const ComponentGroup& group) {
    std::set<std::u16string> noted;
    for (const VssFiledesc& file : files) {
        SourceVolume volume;
        if (sourceVolumeOf(file.path, volume).failed() || !noted.insert(volume.mountPoint).second) continue;
        if (const Rc rc = noteProtectedVolume(session, group.names, group.attrib, group.id, volume.mountPoint,
                                              volume.capacity);
            rc.failed())
            return rc;
    }
    return {};
}

// People at the server see a name and a size there, not a path of ids.
void describeFileSpace(SessionObject& session, const vssCompInfo& component, std::uint64_t bytes) {
    struct Row {
        std::u16string_view writer, type;
    };
    static constexpr Row types[] = {
        {writerName::exchange, u"Microsoft Exchange Database"},
        {writerName::exchangeReplica, u"Microsoft Exchange Database"},
        {writerName::msde, u"Microsoft SQL Database"},
        {writerName::sqlServer, u"Microsoft SQL Database"},
        {writerName::hyperV, u"Hyper-V Virtual Machine"},
        {writerName::fileSystem, u"JQT Filesystem Volume"},
    };
    const auto row = std::ranges::find(types, component.writerName, &Row::writer);
    std::u16string fileSpace;
    Rc rc = vssBuildFSName(component, fileSpace);
    if (rc.ok())
        rc = zarUpdateFS(session, fileSpace,
                         {.name = component.shownName(),
                          .type = row == std::end(types) ? component.writerName : row->type,
                          .parentName = {},
                          .protectSize = bytes});
    ZAR_TRACE(TR_VSS, "describeFileSpace(): '%s': rc=%d\n", fileSpace, rc);
}

// Names at the server are made of these, and are taken apart again for a restore.
Rc checkNames(const vssCompInfo& component, std::u16string& fsName) {
    const auto isSound = [](std::u16string_view name) {
        return std::ranges::none_of(name, [](char16_t unit) { return unit < u' ' || unit == u'^'; });
    };
    if (vssBuildFSName(component, fsName).failed()) return rc::nameTooLong;
    const bool isName = component.componentName.find(u'\\') == npos && !component.componentName.empty();
    return isName && isSound(fsName) && isSound(component.componentLogicalPath) ? Rc() : rc::nameInvalid;
}

}  // namespace

// Its documents say what the snapshot is called that stays.
Rc VssBackup::Shared::noteSnapshot(const baSpec& request) {
    const SnapshotRequest& own = *request.extras.find<SnapshotRequest>();
    const std::lock_guard guard(mutex);
    if (!isLocal(own.destination) || own.volumes.empty() || !keptSet.empty()) return {};
    keptSet = keptSetOf(own.volumes.front());
    const std::u16string& set = own.volumes.front().snapshotName;
    // Which disk is a copy of which, where a storage system keeps them.
    const std::u16string disks = volumeMapFile(set), name = disks.substr(disks.rfind(u'\\'));
    if (psFileExists(disks) &&
        !CopyFileW(disks.c_str(), (requestor.datedStagingDir() + name).c_str(), /*failIfExists=*/FALSE))
        return TransWin32Err(GetLastError());
    return requestor.WriteToVolMapFile(own.volumes.front().volumeName, set);
}

Rc VssBackup::Shared::close(SessionObject& session, Component& component) {
    const std::uint64_t bytes = component.figures->empty() ? 0 : component.figures->front().bytes;
    Rc rc;
    // The server's comes last: with it the backup counts.
    for (auto group = component.groups.rbegin(); rc.ok() && group != component.groups.rend(); ++group)
        rc = closeComponentGroup(session, *group, bytes, *component.result);
    component.closed = rc.ok();
    for (const ComponentGroup& group : component.groups)
        if (rc.ok() && group.destination == BackupDest::server &&
            component.info.backupType == VssBackupType::full)
            rc = vssExpireBackup(session, group.names, component.info);
    if (component.closed) {
        describeFileSpace(session, component.info, bytes);
        vssTellServer(session, component.info);
    }
    const std::lock_guard guard(mutex);
    requestor.findRequest(component.request)->succeeded = component.closed;
    return rc;
}

VssBackup::VssBackup(std::shared_ptr<SessionObject> session, VssBackupType type, BackupDest destination)
    : session_(std::move(session)),
      type_(type),
      destination_(destination),
      shared_(std::make_shared<Shared>()) {}

VssBackup::~VssBackup() {
    static_cast<void>(finish());
}

Rc VssBackup::begin() {
    return shared_->requestor.initializeForBackup({.backupType = type_,
                                                   .backupDest = destination_,
                                                   .krvNode = std::u16string(session_->attr.names.node()),
                                                   .krvServer = session_->attr.serverName,
                                                   .remoteRequest = isOffloaded_});
}

Rc VssBackup::offloadTo(AgentSession& agent) {
    isOffloaded_ = true;
    if (const Rc rc = begin(); rc.failed()) return rc;
    std::u16string documents;
    return vssCheckRemote(shared_->requestor, agent, documents);
}

Rc VssBackup::find(std::u16string_view writer, std::u16string_view component,
                   std::vector<vssCompInfo>& found) {
    if (const Rc rc = begin(); rc.failed()) return rc;
    std::vector<vssCompInfo> all;
    if (const Rc rc =
            shared_->requestor.getRequestInfo({VSS_UT_UNDEFINED, std::u16string(writer), {}, {}, {}}, all);
        rc.failed())
        return rc;
    for (vssCompInfo& one : all) {
        const bool isData = one.usage == VSS_UT_USERDATA || one.usage == VSS_UT_OTHER;
        if (isData && vssIsCalled(one, component)) found.push_back(std::move(one));
    }
    if (!found.empty()) return {};
    std::vector<VssWriterStatus> troubled;
    (void)shared_->requestor.writersInTrouble(troubled);
    for (const VssWriterStatus& one : troubled) {
        if (StriCmp(one.writerName, writer) != 0) continue;
        nlPrintf(5269, one.writerName, vssWhenItFailed(one.state));
        return rc::writersFailedForGood;
    }
    return rc::notFound;
}

// What an incremental backup builds on. Without it the backup is a full one.
Rc VssBackup::findFormer(const fileSpec_t& fileSpace, vssCompInfo& component, objEnum& files,
                         std::uint32_t& result) {
    if (isDrive(component)) component.backupType = VssBackupType::full;
    if (isSentWhole(component.backupType)) return {};
    Rc rc = type_ == VssBackupType::differential
                ? vssFindBackup(*session_, fileSpace, component, {VssBackupType::full}, files.serverGroupId,
                                files.serverGroupDate, &result)
                : vssFindBackup(*session_, fileSpace, component,
                                {VssBackupType::full, VssBackupType::incremental}, files.serverGroupId,
                                files.serverGroupDate, &result);
    if (rc.ok() && files.serverGroupId != 0)
        rc = vssFindFiles(*session_, fileSpace.fsID, files.serverGroupId);
    else
        component.backupType = VssBackupType::full;
    return rc;
}

// Whoever lost a file of a database hears of it before the backups that have it are gone.
Rc VssBackup::checkGone(const fileSpec_t& fileSpace, const objEnum& files, Component& one) {
    std::vector<VssFiledesc> gone;
    for (const std::u16string& path : goneFilesOfWriter(one.info.writerName, one.info.componentFullPath))
        gone.push_back(VssFiledesc::oneFile(path));
    if (gone.empty()) return {};
    std::uint64_t last = 0;
    dsDate taken;
    Rc rc = vssFindBackup(*session_, fileSpace, one.info,
                          {VssBackupType::full, VssBackupType::incremental, VssBackupType::differential},
                          last, taken);
    if (rc.ok() && last != 0) rc = vssFindFiles(*session_, fileSpace.fsID, last);
    return rc.ok() ? checkLost(*session_, files, fileSpace.fsID, last, gone, one.lost) : rc;
}

// A group for each destination. The files go to the server's; the one of a snapshot that stays has documents.
Rc VssBackup::openGroups(Component& one, const fileSpec_t& fileSpace, ObjEnumRequest& own) {
    vssCompInfo& component = one.info;
    ComponentPolicy policy;
    std::u16string wanted = session_->options()->backMc;
    StrUpr(wanted);
    if (const Rc rc = GetPolicyInfo(*session_->policy->psqGetPolicySet(), wanted, u"KRV", policy);
        rc.failed())
        return rc;
    objEnum files{.writerName = component.writerName,
                  .componentName = component.componentName,
                  .fileList = isDrive(component) ? std::vector<VssFiledesc>() : component.fileList,
                  .excludeList = component.excludeFileList,
                  .sizeOnly = destination_ == BackupDest::local};
    component.backupDest = BackupDest::server;
    if (const Rc rc = checkGone(fileSpace, files, one); rc.failed()) return rc;
    if (!files.sizeOnly) {
        std::uint32_t result = 0;  // of files that stay as they are
        if (const Rc rc = findFormer(fileSpace, component, files, result); rc.failed()) return rc;
        *own.result = result;
    }
    const std::u16string staging = shared_->requestor.datedStagingDir();
    for (const BackupDest destination : {BackupDest::server, BackupDest::local}) {
        if (destination_ != destination && destination_ != BackupDest::both) continue;
        ComponentGroup& group = one.groups.emplace_back(destination, fileSpace);
        group.attrib.mcNum = policy.mgmtClass;
        group.attrib.cgNum = policy.copyGroup;
        vssCompInfo there = component;
        there.backupDest = destination;
        if (destination == BackupDest::local) there.backupType = VssBackupType::full;  // as a snapshot is
        if (const Rc rc = createComponentGroup(*session_, there, staging, group); rc.failed()) return rc;
        if (isLocal(destination_))
            if (const Rc rc = noteVolumes(*session_, component.fileList, group); rc.failed()) return rc;
        own.components.push_back({.writerName = component.writerName,
                                  .componentName = u"VSS_METADATA",
                                  .groupId = group.documents,
                                  .mgmtClass = policy.mgmtClass,
                                  .copyGroup = policy.copyGroup,
                                  .fileList = {{staging, u"*", false}},
                                  .fromSnapshot = false});
    }
    files.groupId = one.groups.front().files;
    files.parentGroupId = one.groups.front().id;
    files.mgmtClass = policy.mgmtClass;
    files.copyGroup = policy.copyGroup;
    own.components.insert(own.components.begin(), std::move(files));  // the snapshot comes with them
    return {};
}

Rc VssBackup::setUp(Component& one, baSpec& request) {
    const auto failed = [](const std::u16string& text, Rc rc) {
        return vssFailed("vssInitBackupSpec", text, rc);
    };
    VssRequestor& requestor = shared_->requestor;
    vssCompInfo& component = one.info;
    if (const Rc rc = vssCheckPlugin(); rc.failed()) return rc;
    if (component.fileList.empty()) return failed(u"The component has no files.", rc::notFound);
    if (isDrive(component) && destination_ != BackupDest::server) return rc::invalidParameter;
    ObjEnumRequest own;
    if (const Rc rc = checkNames(component, own.fsName); rc.failed()) return rc;
    fileSpec_t fileSpace;
    fileSpace.fs = own.fsName;
    fileSpace.objType = systemObject::group;
    fileSpace.space.edit().origFsName = own.fsName;
    if (serverTable_->ctGetCount() == 0)
        if (const Rc rc = serverTable_->ctGetTable(*session_); rc.failed()) return rc;
    if (const Rc rc = fsPrepareFilespace(*session_, *clientTable_, *serverTable_, fileSpace); rc.failed())
        return failed(formatText(u"fsPrepareFilespace() returned '%d'", rc), rc);
    own.fsID = fileSpace.fsID;
    if (const Rc rc = openGroups(one, fileSpace, own); rc.failed()) return rc;
    if (const Rc rc = requestor.addComponent(component); rc.failed()) return rc;
    if (const Rc rc = requestor.addRequest({{}, {component}}, one.request); rc.failed()) return rc;
    // Once more when the snapshot is there; files that need none have it from the beginning.
    if (const Rc rc = requestor.saveBackupDocument(); rc.failed()) return rc;
    static_cast<void>(requestor.saveAuditList(component));  // no restore needs it

    // What is read, and from where.
    one.figures = own.figures;
    one.result = own.result;
    const std::u16string& first = component.fileList.front().path;
    if (isDrive(component)) {
        fileSpec_t volume;
        if (const Rc rc = findVolume(first, volume); rc.failed()) return rc;
        request = requestOfDrive(volume, std::move(own));
        if (isOffloaded_) request.extras.get<OffloadedRequest>().lend = lendDrive;
        return {};
    }
    if (const Rc rc = requestOfComponents(first + u'\\', std::move(own), request); rc.failed()) return rc;
    SnapshotRequest& snapshot = request.extras.get<SnapshotRequest>();
    snapshot.destination = destination_;
    if (const Rc rc = addVolumes(component.fileList, snapshot.volumes); rc.failed()) return rc;
    std::vector<VolumeToCheck> volumes;
    for (const snapVolEntry& volume : snapshot.volumes) volumes.push_back({volume.volumeName, {}});
    if (const Rc rc = vssCheckVolumeSupport(requestor, volumes); rc.failed()) return rc;
    if (component.componentType == VSS_CT_DATABASE)
        snapshot.requestor =
            std::make_shared<Link>(shared_, shared_->mutex, requestor, component.shownName());
    if (isOffloaded_) (void)request.extras.get<OffloadedRequest>();
    return {};
}

Rc VssBackup::vssInitBackupSpec(vssCompInfo component, baSpec& request) {
    auto one = std::make_unique<Component>();
    one->info = std::move(component);
    const SessionLock lock(*session_);
    if (const Rc rc = setUp(*one, request); rc.failed()) {
        removeGroups(*one);
        return rc;
    }
    vssLogComponentEvent(ComponentEvent::backup,
                         {one->info.writerName, one->info.componentName, one->info.componentCaption,
                          destination_ == BackupDest::both    ? u"local + KRV"
                          : destination_ == BackupDest::local ? u"local"
                                                              : u"KRV",
                          vssGetBackupTypeStr(one->info.backupType), isOffloaded_ ? u"transport" : u"none"});
    ObjEnumRequest& own = request.extras.get<ObjEnumRequest>();
    own.lead = [shared = shared_, writer = one->info.writerName](const baSpec& spec, fileSpec_t& file) {
        const Rc rc = leadIntoSnapshot(spec, writer, file);
        return rc.ok() ? shared->noteSnapshot(spec) : rc;
    };
    own.sent = [shared = shared_, at = one.get()](txnConCtx& ctx, funcSpecInfo& funcSpec) {
        return funcSpec.failCount == 0 ? shared->close(*ctx.session, *at) : Rc();  // which was told
    };
    shared_->components.push_back(std::move(one));
    return {};
}

// Nothing half is left. Those of a backup that is whole stay.
void VssBackup::removeGroups(Component& component) {
    if (component.closed) return;
    for (const ComponentGroup& group : component.groups)
        if (group.id != 0) static_cast<void>(GroupRecoveryProcess(*session_, group.id));
    component.groups.clear();
}

Rc VssBackup::finish() {
    if (shared_->requestor.state() == RequestorState::made) return {};
    const Rc rc = shared_->requestor.VssBackupComplete();
    shared_->requestor.forgetOldDocuments();
    // A version that is no backup of anything would count when older ones go.
    const auto isWhole = [](const auto& component) { return component->closed; };
    if (!shared_->keptSet.empty() && std::ranges::none_of(shared_->components, isWhole)) {
        CLocalPolicyManager versions;
        if (versions.lpmBackupRollback(shared_->keptSet).ok())
            static_cast<void>(versions.lpmPerformReconcile(*session_));
    }
    const SessionLock lock(*session_);
    for (const auto& component : shared_->components) removeGroups(*component);
    return rc;
}

std::vector<VssBackup::Outcome> VssBackup::outcomes() const {
    std::vector<Outcome> outcomes;
    for (const auto& one : shared_->components) {
        std::u16string path = one->info.componentFullPath;
        std::ranges::replace(path, u'\\', u'/');
        Outcome& outcome = outcomes.emplace_back(
            Outcome{one->info.writerName, std::move(path), one->info.componentCaption, one->info.backupType});
        if (!one->figures->empty()) {
            outcome.objects = one->figures->front().objects;
            outcome.bytes = one->figures->front().bytes;
            outcome.sent = one->figures->front().sent;
        }
        outcome.succeeded = one->closed;
        outcome.lostFiles = !one->lost.empty();
    }
    return outcomes;
}

}  // namespace zar
