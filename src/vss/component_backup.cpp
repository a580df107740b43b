/*
 * Turns components that VSS writers offer into backup requests, with a group at the server for
 * each destination, and closes or removes those groups at the end. find() asks the writers for
 * candidates, vssInitBackupSpec() makes a request of one, and finish() ends the VSS backup. In
 * between the request runs by itself and comes back through two hooks: `lead` sends each file to
 * its snapshot, `sent` reports that a component went through. A whole component has to be set up
 * before its parts, because a part looks for its whole and for that one's groups. What the hooks
 * need lies in Shared, which they keep alive together with VssBackup. A group that was not closed
 * by the time of finish() is removed.
 */
#include "vss/component_backup.h"

#include <algorithm>
#include <functional>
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
#include "filespace/codes.h"
#include "filespace/registration.h"
#include "object/file_names.h"
#include "options/policy/policy_object.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/files/links.h"
#include "platform/machine.h"
#include "platform/machine_state.h"
#include "platform/names/path_map.h"
#include "platform/volumes/mounts.h"
#include "session/session.h"
#include "session/session_check.h"
#include "settings/client_options.h"
#include "snapshot/codes.h"
#include "snapshot/local_backup.h"
#include "snapshot/offloaded_backup.h"
#include "snapshot/request_snapshot.h"
#include "system/machine/cluster.h"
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
#include "vss/writer_selection.h"

namespace zar {

// One component from its setup to its close. Shared owns it through a unique_ptr, so that `whole`,
// `parts` and the pointer in the `sent` hook stay good while the vector of components grows.
struct VssBackup::Component {
    vssCompInfo info;
    std::vector<ComponentGroup> groups;  // one for each destination
    // Shared with the running request, which fills them. Empty means that nothing was read;
    // otherwise close() and outcomes() look at the first entry alone.
    std::shared_ptr<std::vector<ObjEnumRequest::Figures>> figures;
    std::shared_ptr<const std::atomic<std::uint32_t>> result;
    std::uint32_t request = 0;   // its handle
    Component* whole = nullptr;  // that it is a part of
    std::vector<Component*> parts;
    // Set when the setup of a part fails. sent() then never closes the whole, and finish() takes
    // its groups away.
    bool isHalf = false;  // a part is missing
    // `sent` is of this component by itself. `closed` is given to a whole and its parts together,
    // and decides whether removeGroups() may touch the groups.
    bool sent = false, closed = false;
    std::vector<std::u16string> lost;
    std::shared_ptr<const ComponentVersion> version;  // that stays here
};

// A group that exists, by the component that it is for.
struct VssBackup::vssGroupNode {
    std::u16string key;  // its path and name
    std::uint64_t groupId;
    BackupDest dest;
    // Lets vssInitBackupSpec() find and drop the nodes of a component whose setup failed, before
    // that component is destroyed.
    Component* component;
};

// Held by VssBackup, by the hooks in the requests and by each Link, so it lasts as long as the
// last of them.
struct VssBackup::Shared {
    std::mutex mutex;  // guards the requestor while requests run
    VssRequestor requestor;
    std::vector<std::unique_ptr<Component>> components;
    // Empty until noteSnapshot() has seen a snapshot that stays; finish() rolls back local
    // versions only when there is a name here.
    std::u16string keptSet;  // of snapshots that stay here

    Rc sent(SessionObject& session, Component& component);
    Rc close(SessionObject& session, Component& component);
    Rc noteSnapshot(const baSpec& request, std::u16string_view componentName);
};

namespace {

// The requestor as the snapshot's step knows it.
class Link : public SnapshotRequestor {
public:
    // The owner is never read. It keeps the object alive in which the mutex and the requestor lie,
    // since both are held here as mere references.
    Link(std::shared_ptr<void> owner, std::mutex& mutex, VssRequestor& requestor, std::u16string component)
        : owner_(std::move(owner)), mutex_(mutex), requestor_(requestor), component_(std::move(component)) {}

    // The pointer is lent: the requestor goes on owning what it points to.
    void* backupComponents() override { return requestor_.backupComponents().get(); }
    Rc checkWriterStatus() override {
        const std::lock_guard lock(mutex_);
        return requestor_.checkWriterStatus();
    }
    Rc saveBackupDocument() override {
        const std::lock_guard lock(mutex_);
        // The state changes before the documents are written and under the same lock, so no one
        // else who takes the mutex comes between the two.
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

// A drive goes to the server as an image. What stays here of one is a snapshot, like that of any files.
bool isImage(const vssCompInfo& component, BackupDest destination) {
    return component.writerName == writerName::fileSystem && !isLocal(destination);
}

// A database that was neither still nor copied is worth nothing.
Rc leadIntoSnapshot(const baSpec& request, std::u16string_view writer, fileSpec_t& file) {
    // Without a snapshot request, or before its snapshot was run, the file is left as it is and is
    // read from where it lies.
    const auto* const own = request.extras.find<SnapshotRequest>();
    if (!own || !own->run) return {};
    // Asked before the file is pointed at the snapshot, because the question is about its real
    // name. Busy writers give fileInUse, any other failure writersFailed, each with its own
    // message.
    if (const Rc rc = vssWasKeptStill(fmGetRealFullName(file)); rc.failed()) {
        constexpr std::uint32_t failedAtFreeze = 9;
        if (rc != rc::writersBusy) {
            nlPrintf(5269, writer, vssWhenItFailed(failedAtFreeze));
            return rc::writersFailed;
        }
        nlPrintf(5268, writer);
        return rc::fileInUse;
    }
    // Volumes and handles belong together by index, so the shorter list sets the limit. A file
    // whose volume is not among them keeps its place.
    for (std::size_t i = 0; i < std::min(own->volumes.size(), own->handles.size()); ++i) {
        if (own->volumes[i].volumeName == file.fs.view())
            fmUseVolAlias(file, own->volumes[i].snapshotPath, own->handles[i]);
    }
    return {};
}

// The drives that the files lie on, each with the folders that will be read.
Rc addVolumes(const std::vector<VssFiledesc>& files, std::vector<snapVolEntry>& volumes) {
    // Files in D:\a and D:\b on one volume give one entry, with both places in auxName and a line
    // break between them. The first file that has no place to read from ends it.
    for (const VssFiledesc& file : files) {
        fileSpec_t spec;
        if (const Rc rc = placeToReadOf(file, spec); rc.failed()) return rc;
        auto volume = std::ranges::find(volumes, spec.fs.view(), &snapVolEntry::volumeName);
        if (volume == volumes.end()) {
            volumes.emplace_back().volumeName = spec.fs.view();
            // emplace_back() may have moved the entries, so the iterator is taken anew.
            volume = volumes.end() - 1;
        }
        volume->auxName += (volume->auxName.empty() ? u"" : u"\n") + file.placeToRead();
    }
    return {};
}

// Each node of a cluster has its own backups of what does not move with the cluster's disks.
Rc checkClusterDisks(const std::vector<VssFiledesc>& files) {
    // The rule holds only when the cluster's node name is used and cluster disks alone are wanted.
    // Then a single file elsewhere refuses the whole component.
    if (!psUseClusterNodeName() || !psGetClusterDisksOnly()) return {};
    const auto isOfCluster = [](const VssFiledesc& file) { return psIsClusterVolume(file.placeToRead()); };
    return std::ranges::all_of(files, isOfCluster) ? Rc() : rc::notClusterVolume;
}

// What can leave the machine with the disk that it lies on, as a cluster's can.
void noteWhetherItMoves(VssRequestor& requestor, std::u16string_view volume, bool& some, bool& others) {
    // Both flags only ever gain, so one pair can be passed for many volumes. A volume that can be
    // moved but is not the cluster's sets neither.
    if (testFlag(TEST_VSSPRIORCLUSTERBEHAVIOR) || !psIsClusterNodeActive()) return;
    const bool moves = requestor.isVolumeTransportable(volume).ok();
    some |= moves && psIsClusterVolume(volume);
    others |= !moves;
}

// Who counts what is protected here asks the server.
Rc noteVolumes(SessionObject& session, const std::vector<VssFiledesc>& files, const ComponentGroup& group) {
    // Keyed by mount point: ten files on one volume are noted once. A file whose volume can't be
    // told is passed over and does not fail the backup, while a refusal by noteProtectedVolume()
    // does.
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
    // A writer that is not in this table gets its own name as the type.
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
    // A failure is only traced. close() calls this when the groups are closed, and a missing
    // description does not undo them.
    ZAR_TRACE(TR_VSS, "describeFileSpace(): '%s': rc=%d\n", fileSpace, rc);
}

// Names at the server are made of these, and are taken apart again for a restore.
Rc checkNames(const vssCompInfo& component, std::u16string& fsName) {
    // Refuses control characters, meaning units below the space, as well as the three listed ones.
    const auto isSound = [](std::u16string_view name) {
        constexpr std::u16string_view notThere = u"^*?";  // of restores, and of patterns
        return std::ranges::none_of(
            name, [&](char16_t unit) { return unit < u' ' || notThere.find(unit) != npos; });
    };
    if (vssBuildFSName(component, fsName).failed()) return rc::nameTooLong;
    const bool isName = component.componentName.find(u'\\') == npos && !component.componentName.empty();
    // The name is built, parsed again and compared. If a caption or name holds something that the
    // parser would split at, the parts come back different and the component is refused now, not
    // when someone wants to restore it.
    vssCompInfo read;  // as a restore will
    const bool isSame = vssParseFSName(fsName, read).ok() && component.writerName.find(u'\\') == npos &&
                        read.componentCaption == component.componentCaption &&
                        read.componentName == component.componentName && read.usage == VSS_UT_USERDATA;
    return isName && isSame && isSound(fsName) && isSound(component.componentLogicalPath) ? Rc()
                                                                                          : rc::nameInvalid;
}

}  // namespace

// Its documents say what the snapshot is called that stays, and of which disk each is a copy: a restore looks
// for that by the component's name.
Rc VssBackup::Shared::noteSnapshot(const baSpec& request, std::u16string_view componentName) {
    const SnapshotRequest& own = *request.extras.find<SnapshotRequest>();
    // Held to the end, since requests of several components can come here and share keptSet and
    // the staging directory.
    const std::lock_guard guard(mutex);
    if (!isLocal(own.destination) || own.volumes.empty()) return {};
    const std::u16string& set = own.volumes.front().snapshotName;
    const std::u16string disks = volumeMapFile(set);
    const std::u16string there = requestor.datedStagingDir() + u"\\volMap_" + vssPathElement(componentName);
    // The hook runs for one file after another, so a map that was copied already is left alone.
    // The component's name is in the file's name, which gives each component a map of its own.
    if (psFileExists(disks) && !psFileExists(there) &&
        !CopyFileW(disks.c_str(), there.c_str(), /*failIfExists=*/FALSE))
        return TransWin32Err(GetLastError());
    // The set is noted once for the whole backup. It is stored before the map file is written, so
    // finish() knows it even if that write fails.
    if (!keptSet.empty()) return {};
    keptSet = keptSetOf(own.volumes.front());
    return requestor.WriteToVolMapFile(own.volumes.front().volumeName, set);
}

// With its parts a component is one: it counts when all of them are there.
Rc VssBackup::Shared::sent(SessionObject& session, Component& component) {
    // Parts and their whole may finish in any order, and whichever finds all the others sent does
    // the closing. With two parts that is the third call; the first two return without an error.
    // Parts have to be set up before the whole is sent: with none known, the whole closes at once.
    Component& whole = component.whole ? *component.whole : component;
    {
        // The lock ends with this block, because close() takes the same mutex, and a std::mutex
        // can't be locked twice by one thread.
        const std::lock_guard guard(mutex);
        component.sent = true;
        const auto isSent = [](const Component* one) { return one->sent; };
        if (whole.isHalf || !whole.sent || !std::ranges::all_of(whole.parts, isSent)) return {};
    }
    return close(session, whole);
}

// Works on a whole with its parts, all or none. Talks to the server without the mutex, and takes
// that only to tell the requestor the result.
Rc VssBackup::Shared::close(SessionObject& session, Component& whole) {
    std::vector<Component*> all = whole.parts;
    all.push_back(&whole);
    // Of a component with all below it.
    const auto bytesOf = [&](const Component& component) {
        // Say the whole has 10 bytes of its own and two parts side by side have 30 and 60: the
        // whole's group is given 100, the parts' 30 and 60. A component from which nothing was
        // read adds none.
        std::uint64_t bytes = 0;
        for (const Component* const one : all)
            if (!one->figures->empty() &&
                vssHolds(component.info.componentFullPath, one->info.componentFullPath))
                bytes += one->figures->front().bytes;
        return bytes;
    };
    // groups[i] is the same destination in the whole and in each part, since openGroups() goes
    // through the destinations in one fixed order. With both, i is 1 for the local groups first,
    // then 0 for the server's.
    Rc rc;
    // The server's comes last, and the whole after its parts: with it the backup counts.
    for (std::size_t i = whole.groups.size(); rc.ok() && i-- > 0;)
        for (Component* const one : all) {
            // Leaves the inner loop at the first failure, so a whole is not closed over a part
            // that could not be updated.
            if (rc.failed()) break;
            rc = one == &whole ? closeComponentGroup(session, one->groups[i], bytesOf(*one), *one->result)
                               : updatePartGroup(session, one->groups[i], bytesOf(*one), *one->result);
        }
    // Settled before older backups are expired: if that fails, the caller gets the error, but this
    // backup stays closed and keeps its groups.
    for (Component* const one : all) one->closed = rc.ok();
    for (const ComponentGroup& group : whole.groups)
        if (rc.ok() && group.destination == BackupDest::server &&
            whole.info.backupType == VssBackupType::full)
            rc = vssExpireBackup(session, group.names, whole.info);
    if (whole.closed) {
        describeFileSpace(session, whole.info, bytesOf(whole));
        vssTellServer(session, whole.info);
    }
    const std::lock_guard guard(mutex);
    for (const Component* const one : all) requestor.findRequest(one->request)->succeeded = one->closed;
    return rc;
}

VssBackup::VssBackup(std::shared_ptr<SessionObject> session, VssBackupType type, BackupDest destination,
                     std::u16string localClass)
    : session_(std::move(session)),
      type_(type),
      destination_(destination),
      localClass_(std::move(localClass)),
      shared_(std::make_shared<Shared>()) {}

// The result is lost here, so whoever wants it calls finish() first.
VssBackup::~VssBackup() {
    static_cast<void>(finish());
}

// Tells the requestor whether another machine does the reading, so isOffloaded_ has to be right
// before this; offloadTo() sets it first for that reason.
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

// Asks for everything that the writer has and narrows it here, first by usage and name, then by
// vssKeepTyped(). Appends to `found` and expects it empty, or the check for no result would not
// work.
Rc VssBackup::find(std::u16string_view writer, std::u16string_view component,
                   std::vector<vssCompInfo>& found) {
    if (const Rc rc = begin(); rc.failed()) return rc;
    std::vector<vssCompInfo> all;
    if (const Rc rc =
            shared_->requestor.getRequestInfo({VSS_UT_UNDEFINED, std::u16string(writer), {}, {}, {}}, all);
        rc.failed())
        return rc;
    for (vssCompInfo& one : all) {
        // Components of other usages, such as the system's state, are left out here.
        const bool isData = one.usage == VSS_UT_USERDATA || one.usage == VSS_UT_OTHER;
        if (isData && vssIsCalled(one, component)) found.push_back(std::move(one));
    }
    vssKeepTyped(found, component, std::identity());
    vssSetAncestry(found);  // one that is named alone is no part of what stays out
    if (!found.empty()) return {};
    std::vector<VssWriterStatus> troubled;
    (void)shared_->requestor.writersInTrouble(troubled);
    // Nothing found may mean that the writer has failed and offers nothing. Then people are told
    // its state and the code is writersFailedForGood; if it is not among the troubled ones, the
    // component is simply not there.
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
    // `component` is the caller's own, so a type that is changed here holds for all the later
    // steps: which files are skipped, and what the group is created as.
    if (isImage(component, destination_)) component.backupType = VssBackupType::full;
    if (isSentWhole(component.backupType)) return {};
    // With a full backup on Sunday and an incremental one on Monday, a differential one on Tuesday
    // builds on Sunday's and an incremental one on Monday's.
    Rc rc = type_ == VssBackupType::differential
                ? vssFindBackup(*session_, fileSpace, component, {VssBackupType::full}, files.serverGroupId,
                                files.serverGroupDate, &result)
                : vssFindBackup(*session_, fileSpace, component,
                                {VssBackupType::full, VssBackupType::incremental}, files.serverGroupId,
                                files.serverGroupDate, &result);
    // An id of 0 means that no former backup was found. Then there is nothing to compare with, and
    // the type falls back to full.
    if (rc.ok() && files.serverGroupId != 0)
        rc = vssFindFiles(*session_, fileSpace.fsID, files.serverGroupId);
    else
        component.backupType = VssBackupType::full;
    return rc;
}

// Whoever lost a file of a database hears of it before the backups that have it are gone.
Rc VssBackup::checkGone(const fileSpec_t& fileSpace, const objEnum& files, Component& one) {
    // May be null; then no disk counts as missing, and each path that the writer lacks is taken
    // for gone.
    Machine* const machine = current<Machine>();
    std::vector<VssFiledesc> gone;
    for (const std::u16string& path : goneFilesOfWriter(one.info.writerName, one.info.componentFullPath)) {
        // What is on a disk that is away is not lost, and without it the rest is worth nothing.
        std::string disk = machine ? machine->mounts().missingOne(typedPathOf(path)) : std::string();
        // The path itself may be on a disk that is there and lead through a link to one that is
        // not, so it is tried again with links followed.
        if (disk.empty() && machine) disk = machine->mounts().missingOne(typedPathOf(followLinks(path)));
        if (!disk.empty() && psIsClusterVolume(windowsPathOf(disk))) {  // another node has it
            nlPrintf(14199, typedPathOf(path), disk);
            continue;
        }
        // A missing disk that is not the cluster's stops the component here, before any group
        // exists for it.
        if (!disk.empty()) {
            nlPrintf(26401, vssTitleOf(one.info), typedPathOf(path), disk);
            return rc::notMounted;
        }
        gone.push_back(VssFiledesc::oneFile(path));
    }
    for (const VssFiledesc& file : one.info.fileList)
        if (machine) machine->mounts().rememberMountOf(typedPathOf(file.placeToRead()));
    if (gone.empty()) return {};
    // Stays 0 if there is no earlier backup. Unlike in findFormer(), a differential one will do
    // too: the question is what the server has, not what to build on.
    std::uint64_t last = 0;
    dsDate taken;
    Rc rc = vssFindBackup(*session_, fileSpace, one.info,
                          {VssBackupType::full, VssBackupType::incremental, VssBackupType::differential},
                          last, taken);
    if (rc.ok() && last != 0) rc = vssFindFiles(*session_, fileSpace.fsID, last);
    if (rc.ok()) rc = checkLost(*session_, files, fileSpace.fsID, last, gone, one.lost);
    if (rc.failed()) return rc;
    // Others are named by mistake, or not there yet.
    for (const VssFiledesc& file : gone)
        if (std::ranges::find(one.lost, file.fullName()) == one.lost.end()) {
            nlPrintf(5279, typedPathOf(file.fullName()));
            one.lost.push_back(file.fullName());
        }
    // With the option the backup goes on without these files, and outcomes() reports the loss
    // through lostFiles. Otherwise it ends here.
    return session_->options()->skipMissingSysWFiles ? Rc() : rc::notFound;
}

// A group for each destination. The files go to the server's; the one of a snapshot that stays has documents.
Rc VssBackup::openGroups(Component& one, const fileSpec_t& fileSpace, ObjEnumRequest& own) {
    vssCompInfo& component = one.info;
    // A drive's image has no list of files, since it is read as one. When only a local snapshot is
    // wanted, the files are counted but not sent.
    objEnum files{
        .writerName = component.writerName,
        .componentName = component.componentName,
        .fileList = isImage(component, destination_) ? std::vector<VssFiledesc>() : component.fileList,
        .excludeList = component.excludeFileList,
        .sizeOnly = destination_ == BackupDest::local};
    component.backupDest = BackupDest::server;
    if (const Rc rc = checkGone(fileSpace, files, one); rc.failed()) return rc;
    if (!files.sizeOnly) {
        std::uint32_t result = 0;  // of files that stay as they are
        if (const Rc rc = findFormer(fileSpace, component, files, result); rc.failed()) return rc;
        *own.result = result;
    }
    // Has to come after findFormer(), which may have made the backup a full one. Files that this
    // type leaves out are not dropped but handed on in asBefore.
    std::erase_if(files.fileList, [&](const VssFiledesc& file) {
        const bool stays = bSkipWritersFile(component.backupType, file.backupTypes);
        if (stays) files.asBefore.push_back(file);
        return stays;
    });
    const std::u16string staging = shared_->requestor.datedStagingDir(),
                         stagingUnc = shared_->requestor.getStagingDirUnc();
    ComponentPolicy first;
    for (const BackupDest destination : {BackupDest::server, BackupDest::local}) {
        if (destination_ != destination && destination_ != BackupDest::both) continue;
        // The class given for local backups applies to the local destination only; the server's
        // takes the one from the options, as does the local one if none was given.
        std::u16string wanted = destination == BackupDest::local && !localClass_.empty()
                                    ? localClass_
                                    : session_->options()->backMc;
        StrUpr(wanted);
        ComponentPolicy policy;
        if (const Rc rc = GetPolicyInfo(*session_->policy->psqGetPolicySet(), wanted,
                                        vssDestinationName(destination), policy);
            rc.failed())
            return rc;
        // True in the first round only. With both destinations that is the server's, whose policy
        // the files then get.
        if (one.groups.empty()) first = policy;
        // Added before it exists at the server, so that removeGroups() sees it if the creation
        // fails halfway; an id of 0 is passed over there. The reference is good until the next
        // round adds another group.
        ComponentGroup& group = one.groups.emplace_back(destination, fileSpace);
        group.attrib.mcNum = policy.mgmtClass;
        group.attrib.cgNum = policy.copyGroup;
        // A copy for this destination alone, so that the local group can be full while the
        // component itself keeps the type with which its files go to the server.
        vssCompInfo there = component;
        there.backupDest = destination;
        if (destination == BackupDest::local) there.backupType = VssBackupType::full;  // as a snapshot is
        std::uint64_t parent = 0;
        if (component.ancestryLevel > 1) {
            // The first node that fits is taken, in the order of setup. With A, then A\B, then
            // A\B\C, the group of C hangs below that of A. Nodes of the other destination don't
            // count.
            const auto node = std::ranges::find_if(groups_, [&](const vssGroupNode& above) {
                return above.dest == destination && vssHolds(above.key, component.componentFullPath);
            });
            if (node == groups_.end())
                return vssFailed("vssInitBackupSpec", u"No group node for this component.", rc::notUsable);
            parent = node->groupId;
        }
        if (const Rc rc = createComponentGroup(*session_, there, stagingUnc, group, parent); rc.failed())
            return rc;
        // Entered only once the group exists, so that no part can be hung below one that failed.
        groups_.push_back({component.componentFullPath, group.id, destination, &one});
        if (isLocal(destination_))
            if (const Rc rc = noteVolumes(*session_, component.fileList, group); rc.failed()) return rc;
        if (destination == BackupDest::local)
            one.version = std::make_shared<ComponentVersion>(ComponentVersion{.fsName = own.fsName,
                                                                              .group = group.id,
                                                                              .versions = policy.versions,
                                                                              .days = policy.days,
                                                                              .className = policy.name,
                                                                              .taken = component.backupTime});
        if (parent != 0) continue;  // the documents are those of the whole
        // Read from the live directory and not from the snapshot, because Link saves the documents
        // again once the snapshot has been taken.
        own.components.push_back({.writerName = component.writerName,
                                  .componentName = u"VSS_METADATA",
                                  .groupId = group.documents,
                                  .mgmtClass = policy.mgmtClass,
                                  .copyGroup = policy.copyGroup,
                                  .fileList = {{staging, u"*", false}},
                                  .fromSnapshot = false});
    }
    // The server's group if there are two, since it was made first.
    files.groupId = one.groups.front().id;
    files.mgmtClass = first.mgmtClass;
    files.copyGroup = first.copyGroup;
    own.components.insert(own.components.begin(), std::move(files));  // the snapshot comes with them
    return {};
}

// Checks that need no server come first, then the file space, the groups and the requestor. It
// returns at any failure without tidying up: vssInitBackupSpec() removes the groups that were made
// by then.
Rc VssBackup::setUp(Component& one, baSpec& request) {
    const auto failed = [](const std::u16string& text, Rc rc) {
        return vssFailed("vssInitBackupSpec", text, rc);
    };
    VssRequestor& requestor = shared_->requestor;
    vssCompInfo& component = one.info;
    if (const Rc rc = vssCheckPlugin(); rc.failed()) return rc;
    if (component.fileList.empty()) return failed(u"The component has no files.", rc::notFound);
    // An image and files: each needs a backup of its own.
    if (component.writerName == writerName::fileSystem && destination_ == BackupDest::both)
        return rc::invalidParameter;
    ObjEnumRequest own;
    if (const Rc rc = checkNames(component, own.fsName); rc.failed()) return rc;
    if (const Rc rc = checkClusterDisks(component.fileList); rc.failed()) return rc;
    // A part goes into the file space of its whole, though its own names were checked above. This
    // needs the whole's groups, and so its earlier setup.
    if (one.whole && !one.whole->groups.empty()) own.fsName = one.whole->groups.front().names.fs.view();
    fileSpec_t fileSpace;
    fileSpace.fs = own.fsName;
    fileSpace.objType = systemObject::group;
    fileSpace.space.edit().origFsName = own.fsName;
    // The connection may be lost since the writers were asked.
    if (const Rc rc = SessionKeeper(session_).ping(); rc.failed()) return rc;
    // Fetched for the first component and used again for those after it.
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
    // Both pointers are taken before `own` is moved into the request below. Through them sent()
    // and close() see what the run has counted.
    one.result = own.result;
    const std::u16string& first = component.fileList.front().path;
    // A drive ends here: it needs neither the list of volumes nor the link to the writers that
    // files get below.
    if (isImage(component, destination_)) {
        fileSpec_t volume;
        if (const Rc rc = findVolume(first, volume); rc.failed()) return rc;
        request = requestOfDrive(volume, std::move(own));
        if (isOffloaded_) request.extras.get<OffloadedRequest>().lend = lendDrive;
        return {};
    }
    if (const Rc rc = requestOfComponents(first + u'\\', std::move(own), request); rc.failed()) return rc;
    SnapshotRequest& snapshot = request.extras.get<SnapshotRequest>();
    snapshot.destination = destination_;
    snapshot.component = one.version;
    if (const Rc rc = addVolumes(component.fileList, snapshot.volumes); rc.failed()) return rc;
    std::vector<VolumeToCheck> volumes;
    // someMove_ and someStay_ belong to the VssBackup and carry over from one component to the
    // next. If the first lies on a cluster's disk that can move, the kind is `transportable`; a
    // second on a disk that can't makes it `mixed`.
    for (const snapVolEntry& volume : snapshot.volumes) {
        volumes.push_back({volume.volumeName, {}});
        noteWhetherItMoves(requestor, volume.volumeName, someMove_, someStay_);
    }
    const VssRequestor::Volumes kind = someMove_ && someStay_ ? VssRequestor::Volumes::mixed
                                       : someMove_            ? VssRequestor::Volumes::transportable
                                                              : VssRequestor::Volumes::stay;
    if (const Rc rc = requestor.setContextAfterInitForBackup(kind, session_->options()->vssUseSystemProvider);
        rc.failed())
        return failed(formatText(u"setContextAfterInitForBackup() returned '%d'", rc), rc);
    if (const Rc rc = vssCheckVolumeSupport(requestor, volumes); rc.failed()) return rc;
    // Only a database gets the link through which the snapshot's step checks the writers and saves
    // their documents.
    if (component.componentType == VSS_CT_DATABASE)
        snapshot.requestor =
            std::make_shared<Link>(shared_, shared_->mutex, requestor, component.shownName());
    // Called for its effect alone: get() puts an OffloadedRequest into the request.
    if (isOffloaded_) (void)request.extras.get<OffloadedRequest>();
    return {};
}

Rc VssBackup::vssInitBackupSpec(vssCompInfo component, baSpec& request) {
    auto one = std::make_unique<Component>();
    one->info = std::move(component);
    // Only one that is no part itself can be the whole, so parts at any depth hang directly on the
    // topmost component.
    for (const auto& above : shared_->components)
        if (one->info.ancestryLevel > 1 && !above->whole &&
            vssHolds(above->info.componentFullPath, one->info.componentFullPath))
            one->whole = above.get();
    // Held for the setup and for the removal of groups after a failure, as both talk to the server
    // over this session.
    const SessionLock lock(*session_);
    if (const Rc rc = setUp(*one, request); rc.failed()) {
        if (one->whole) one->whole->isHalf = true;
        // `one` is destroyed on return, so the nodes that point to it have to go first.
        std::erase_if(groups_, [&](const vssGroupNode& node) { return node.component == one.get(); });
        removeGroups(*one);
        return rc;
    }
    // From here on the whole waits for this part. A part that failed never gets here and marks the
    // whole as half instead.
    if (one->whole) one->whole->parts.push_back(one.get());
    if (one->info.ancestryLevel == 1)
        vssLogComponentEvent(ComponentEvent::backup,
                             {one->info.writerName, one->info.componentName, one->info.componentCaption,
                              destination_ == BackupDest::both    ? u"local + KRV"
                              : destination_ == BackupDest::local ? u"local"
                                                                  : u"KRV",
                              std::u16string(vssBackupTypeForReport(one->info.backupType)),
                              isOffloaded_ ? u"transport" : u"none"});
    ObjEnumRequest& own = request.extras.get<ObjEnumRequest>();
    // The snapshot is noted only after the file was led into it, so a file whose writer failed
    // leaves no trace in the documents.
    own.lead = [shared = shared_, writer = one->info.writerName, name = one->info.componentName](
                   const baSpec& spec, fileSpec_t& file) {
        const Rc rc = leadIntoSnapshot(spec, writer, file);
        return rc.ok() ? shared->noteSnapshot(spec, name) : rc;
    };
    // `at` stays good after the unique_ptr is moved below, because the component itself does not
    // move, and `shared` keeps it alive. When another machine reads, empty figures here prove
    // nothing and are not asked for.
    own.sent = [shared = shared_, at = one.get(), reads = !isOffloaded_](txnConCtx& ctx,
                                                                         funcSpecInfo& funcSpec) {
        // Without its snapshot nothing was read. What else has failed was told, too.
        const bool isRead = !reads || !at->figures->empty();
        // A request with failures returns no new error. It just does not count as sent, so its
        // component is never closed and finish() removes the groups.
        return funcSpec.failCount == 0 && isRead ? shared->sent(*ctx.session, *at) : Rc();
    };
    shared_->components.push_back(std::move(one));
    return {};
}

// Nothing half is left. Those of a backup that is whole stay.
void VssBackup::removeGroups(Component& component) {
    // Both callers hold the session's lock.
    if (component.closed) return;
    for (const ComponentGroup& group : component.groups)
        if (group.id != 0) static_cast<void>(GroupRecoveryProcess(*session_, group.id));
    // Emptied, so that a later call finds nothing to remove.
    component.groups.clear();
}

Rc VssBackup::finish() {
    // Nothing was begun, so there is nothing to end.
    if (shared_->requestor.state() == RequestorState::made) return {};
    // This result is what the caller gets; the tidying below goes on even if it is a failure.
    const Rc rc = shared_->requestor.VssBackupComplete();
    shared_->requestor.forgetOldDocuments();
    // A version that is no backup of anything would count when older ones go.
    CLocalPolicyManager versions;
    bool isAnyGone = false;
    // Only versions that belong to a snapshot which stayed and whose component was not closed are
    // taken back. The reconciling after it runs once for all of them, and only if one has gone.
    for (const auto& component : shared_->components)
        if (!component->closed && component->version && !shared_->keptSet.empty())
            isAnyGone |= versions.lpmBackupRollback(shared_->keptSet, component->version->group).ok();
    if (isAnyGone) static_cast<void>(versions.lpmPerformReconcile(*session_));
    const SessionLock lock(*session_);
    for (const auto& component : shared_->components) removeGroups(*component);
    return rc;
}

// Meant for after the requests have run: until its whole is closed, a component is reported as not
// succeeded, whatever was sent of it.
std::vector<VssBackup::Outcome> VssBackup::outcomes() const {
    std::vector<Outcome> outcomes;
    for (const auto& one : shared_->components) {
        std::u16string path = one->info.componentFullPath;
        std::ranges::replace(path, u'\\', u'/');
        Outcome& outcome = outcomes.emplace_back(
            Outcome{one->info.writerName, std::move(path), one->info.componentCaption, one->info.backupType});
        // Without figures the counts keep their initial values.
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
