/*
 * Keeps the repository of local snapshot versions in step with the snapshots on this machine and
 * the objects at the server, and applies the limits on how many versions stay and for how long.
 * Changes are made under a RepositoryLock to records in memory, and last only once commit() has
 * written them. A version goes in stages: expire() marks it, cleanUp() deletes its snapshots and
 * empties its set id, tellServer() deletes its object, and noteObjects() drops the record. The
 * server is asked before the repository is locked and told after it is released. `reconciled_`
 * remembers the session whose last full pass succeeded, so that the pass isn't repeated.
 */
#include "versions/policy_manager.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "filespace/client_corr_table.h"
#include "object/file_names.h"
#include "options/policy/policy_binding.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/exposure.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/codes.h"
#include "system/machine/cluster.h"
#include "system/machine/sys_info.h"
#include "system/volumes/vss_staging.h"
#include "versions/codes.h"
#include "versions/server_versions.h"
#include "versions/version_files.h"

namespace zar {
namespace {

using enum LmProperty;

// In a count of versions or days this value means that there is no limit. The code below then
// leaves the field of LocalPolicy at its default and doesn't store 65535.
constexpr std::uint16_t noLimit = 0xFFFF;
constexpr int fullBackup = 38;  // 0 stands in records that have no figures

// What tells the versions of one folder, or of one component there, from all others.
void identify(CDataContainer& container, const SessionObject& session, const fileSpec_t& fileSpec,
              const ComponentVersion* component) {
    container.setProperty(LM_BACKUP_OBJNAME, std::u16string(fmGetRealFsName(fileSpec)));
    // An hl of one character or none is stored as an empty folder, so that case has only one
    // spelling when folders are compared.
    container.setProperty(LM_FOLDER, fileSpec.hl.size() > 1 ? std::u16string(fileSpec.hl) : std::u16string());
    container.setProperty(LM_TCPSERVERADDRES, session.attr.serverAddress);
    container.setProperty(LM_NODENAME, session.attr.names.authorizingNode());
    container.setProperty(LM_COMPUTER_NAME, psGetSysInfo().szComputerName);
    // versionFolder works from what the container already holds, so the name and the folder have
    // to be set before this.
    container.setProperty(LM_IS_CLUSTER,
                          psIsClusterVolume(versionFolder(container)) ? u"CLUSTER" : u"NON-CLUSTER");
    if (const auto& entry = fileSpec.space->corrEntry) {
        container.setProperty(LM_FILER, entry->remoteServer);
        container.setProperty(LM_NAS_DETAIL, entry->remoteVolume);
        container.setProperty(LM_NAS_EXPORT, entry->exportedPath);
    }
    if (component) {
        // The order matters: the folder is worked out from the file space name set above, and only
        // then does the component's own name replace that one.
        container.setProperty(LM_FOLDER, versionFolder(container));
        container.setProperty(LM_BACKUP_OBJNAME, component->fsName);
    }
}

// A component keeps as many as its class says, whatever class its files would have.
LocalPolicy policyFor(SessionObject& session, const fileSpec_t& fileSpec, const ComponentVersion* component) {
    if (!component) return localPolicyFor(session, fileSpec);
    LocalPolicy policy;
    // For versions both 0 and noLimit leave the default. For days 0 is a real limit and is taken
    // over.
    if (component->versions != 0 && component->versions != noLimit) policy.versions = component->versions;
    if (component->days != noLimit) policy.days = component->days;
    return policy;
}

// "{1}|{2}": those of a set, by the drives of its volumes.
std::u16string idsOf(const std::vector<KeptVolume>& kept, SnapVolumeList& pairs, const std::u16string& set) {
    std::u16string ids;
    // Also writes the id into each pair, which the caller then stores. A volume without a match
    // gets the id of the set, so no pair stays empty. Ids {1}, {2}, {1} give "{1}|{2}", each named
    // once.
    for (krvSnapVolumeList_t& pair : pairs) {
        const auto isIt = [&](const KeptVolume& one) { return isOfVolume(pair.sourceName, one); };
        const auto its = std::ranges::find_if(kept, isIt);
        pair.snapshotId = its == kept.end() ? set : its->id;
        if (ids.find(pair.snapshotId) == ids.npos) ids += (ids.empty() ? u"" : u"|") + pair.snapshotId;
    }
    return ids;
}

// A storage system brings back only what is all its own.
std::uint8_t providerOf(const SnapVolumeList& volumes) {
    constexpr std::uint8_t system = 3;
    std::uint8_t type = 0;
    // A volume with provider type 0 turns the result into 3, and 3 stays whatever follows: types
    // 2, 0, 2 give 3. Otherwise the type of the last volume counts, and an empty list gives 0.
    for (const krvSnapVolumeList_t& volume : volumes)
        if (type != system) type = volume.providerType == 0 ? system : volume.providerType;
    return type;
}

// For who reports how much is protected: without it a version is as good.
void noteCapacity(CDataContainer& container) {
    SourceVolume volume;
    // On failure the three properties just stay unset. The mount point is more than a figure for
    // reports, though: isDiskHere compares it later to tell whether a cluster's disk is at this
    // node.
    if (sourceVolumeOf(versionFolder(container), volume).failed()) return;
    container.setProperty(LM_SOURCE_VOLUME, volume.mountPoint);
    container.setProperty(LM_FRONTEND_CAPACITY, formatText(u"%llu", volume.used));
    container.setProperty(LM_SOURCE_CAPACITY, formatText(u"%llu", volume.capacity));
}

// A filer removes its snapshots itself. While it is away nobody knows whether they are there.
void addFilersSnapshots(const std::vector<CDataContainer>& containers, std::vector<KeptSnapshots>& found) {
    for (const CDataContainer& container : containers) {
        const std::u16string snapshot = filersSnapshot(container);
        if (snapshot.empty()) continue;
        std::uint64_t size = 0;
        // Gone means that the snapshot is not found while the directory above it can be reached.
        // Any other error, or a missing directory, may only mean that the filer is away, and then
        // the set is listed as found.
        const bool isGone = psFileGetFileSize(snapshot, size) == rc::notFound &&
                            psFileExists(snapshot.substr(0, snapshot.rfind(u'\\')));
        if (!isGone) found.push_back({container.getProperty(LM_SNAPSHOTSET_ID)});
    }
}

// The node that has a cluster's disk sees its file system where another one saw it.
bool isDiskHere(const CDataContainer& container) {
    SourceVolume volume;
    return sourceVolumeOf(versionFolder(container), volume).ok() &&
           container.has(LM_SOURCE_VOLUME, volume.mountPoint);
}

// Of what another node has taken this one can't say that it is gone.
bool isOwn(const CDataContainer& container) {
    return container.has(LM_COMPUTER_NAME, psGetSysInfo().szComputerName);
}

// What storage systems have copied to the end since somebody looked.
bool noteCopies(std::vector<CDataContainer>& containers, const std::vector<KeptSnapshots>& snapshots) {
    // LM_COPY_STATE goes from copyStillMade to copyMade here, and noteObjects empties it once the
    // server has been told. A set that is not listed, is still being made or is away proves
    // nothing, so its state stays. The result tells the caller whether there is something to
    // write.
    bool changed = false;
    for (CDataContainer& container : containers) {
        if (!container.has(LM_COPY_STATE, copyStillMade)) continue;
        const auto its =
            std::ranges::find(snapshots, container.getProperty(LM_SNAPSHOTSET_ID), &KeptSnapshots::setId);
        if (its == snapshots.end() || its->stillMade || its->away) continue;
        container.setProperty(LM_COPY_STATE, std::u16string(copyMade));
        changed = true;
    }
    return changed;
}

// What was exposed here is not any more when the machine has been started again, or somebody has unmounted
// it. `end`: nothing else needs the place that was made for it.
enum class OldPlaces { stay, end };
void forgetOldExposures(std::vector<CDataContainer>& containers, OldPlaces places) {
    const std::u16string now = runOfMachine();
    for (CDataContainer& container : containers) {
        // A copy and not a reference, because the property is emptied below before the name is
        // used for the last time.
        const std::u16string name = container.getProperty(LM_EXPOSED_NAME);
        if (name.empty() || name.starts_with(forRemoteServer)) continue;
        // Both are needed: after a restart something else may be found under the same name, and
        // within one run somebody may have unmounted it.
        if (container.has(LM_EXPOSED_SINCE, now) && isExposed(name)) continue;
        container.setProperty(LM_EXPOSED_NAME, {});
        if (places == OldPlaces::end) (void)forgetExposurePlace(name);
    }
}

// Who looks for a backup that is not there any more finds out here.
void noteConversation(const CDataContainer& version, bool goes, Rc rc) {
    const std::uint64_t object = numberIn(version.getProperty(LM_SERVER_OBJECT));
    // The message takes the object number as two halves of 32 bits: 4294967298 becomes high 1 and
    // low 2.
    const auto high = static_cast<std::uint32_t>(object >> 32), low = static_cast<std::uint32_t>(object);
    // The & belongs to the first name only; folder and name are strings of their own, built here.
    const std::u16string &fileSpace = version.getProperty(LM_BACKUP_OBJNAME),
                         folder = u"\\LOCAL_VERSIONS\\" + version.getProperty(LM_COMPUTER_NAME),
                         name = u'\\' + version.versionName();
    const std::string date = dateToString(version.date());
    // Without a blank the position is the length, so the whole text counts as the date and the
    // time is empty. The second min below keeps substr from starting past the end, where it would
    // throw.
    const std::size_t blank = std::min(date.find(' '), date.size());
    // A deletion is logged when it worked, anything else when it failed. Without an object number
    // there is nothing to name, so a version that was never registered leaves no entry.
    if (goes && rc.ok() && object != 0)
        (void)errorLogWrite(nlMsgTextW(9166, "LOCAL", date.substr(0, blank),
                                       date.substr(std::min(blank + 1, date.size())), fileSpace, folder, name,
                                       high, low));
    if (!goes && rc.failed() && object != 0)
        (void)errorLogWrite(nlMsgTextW(1024, "LOCAL", fileSpace, folder, name, high, low, rc));
}

// The server does not know it, or still knows one that has gone.
bool isToBeTold(const ServerVersions& server, const CDataContainer& version) {
    // An expired version matters only while the server may still have its object, so one that was
    // never told isn't registered just to be deleted. One that stays is told if it is new to the
    // server, or if its copy has been finished since.
    return version.isInUse() &&
           (version.isExpired() ? server.mayHaveObject(version)
                                : server.isUntold(version) || (version.has(LM_COPY_STATE, copyMade) &&
                                                               server.mayHaveObject(version)));
}

}  // namespace

LocalPolicy localPolicyFor(SessionObject& session, const fileSpec_t& fileSpec) {
    LocalPolicy policy;
    attrib_t attrib;
    pbFileBind(*session.policy->rules(), fmGetRealFullName(fileSpec), attrib, OperationKind::incremental);
    // Files without a management class, or whose class has no backup group, get the default
    // policy.
    if (!attrib.mgmtClass || !attrib.mgmtClass->backup) return policy;
    const CopyGroup& group = *attrib.mgmtClass->backup;
    // At least one version is kept, even where the group says 0. Days of 0 are taken as they are.
    if (group.versionsExists != noLimit) policy.versions = std::max<std::size_t>(group.versionsExists, 1);
    if (group.retainExtra != noLimit) policy.days = group.retainExtra;
    return policy;
}

Rc CLocalPolicyManager::directory(std::u16string& path) const {
    path = repositoryLoc_.empty() ? optGetCurrentOptions()->vssAltStagingDir : repositoryLoc_;
    // The configured place is created on demand. If it is away, it is neither created nor
    // replaced, so that lock() can refuse; if creating it fails, the cleared path leads to the
    // default place below. "D:\stage" ends up as "D:\stage\fssnapshots\LSM_REP_LOG_VOL_SNAP".
    if (!path.empty() && !isVssStagingAway(path) && psFileCreateDir(path).failed()) {
        (void)errorLogWrite(nlMsgTextW(5253, path));
        path.clear();
    }
    if (path.empty())
        if (const Rc rc = psGetDefaultVssStagingPath(path); rc.failed()) return rc;
    path += u"\\fssnapshots\\LSM_REP_LOG_VOL_SNAP";
    return {};
}

Rc CLocalPolicyManager::lock(RepositoryLock& repository) const {
    std::u16string path;
    if (const Rc rc = directory(path); rc.failed()) return rc;
    // An error and not an empty repository, which callers would take to mean that there are no
    // versions.
    if (isVssStagingAway(path)) return rc::readFailed;
    const LsmResult result = repository.lsmLockLocalRepository(path);
    // This changes only the records in memory. The emptied names are written with the caller's
    // next commit, and a caller that doesn't commit leaves them for the next one that locks.
    forgetOldExposures(repository.containers, OldPlaces::end);
    return toRc(result);
}

Rc CLocalPolicyManager::commit(RepositoryLock& repository) {
    // Which version is active and how many there are depends on the whole list, so it is worked
    // out anew before each write.
    chooseActive(repository.containers);
    return toRc(repository.lsmCommit());
}

// Marked first: whatever happens from here on, the next reconcile goes on with it.
Rc CLocalPolicyManager::expire(const std::vector<std::u16string>& ids, RepositoryLock& repository) {
    if (ids.empty()) return {};
    // An id that is no longer in the repository is passed over and is no failure.
    for (const std::u16string& id : ids)
        if (CDataContainer* const container = repository.find(id))
            container->setProperty(LM_EXPIRE_MARK, u"EXPIRE");
    return commit(repository);
}

// The snapshots of all versions, also of those that have come with a cluster's disk.
Rc CLocalPolicyManager::querySnapshots(RepositoryLock& repository, std::vector<KeptSnapshots>& found,
                                       bool& changed) {
    if (const Rc rc = snapshots_.querySnapshots(found); rc.failed()) return rc;
    std::vector<KeptSnapshots> away;
    bool imported = false;
    for (CDataContainer& container : repository.containers) {
        const std::u16string& set = container.getProperty(LM_SNAPSHOTSET_ID);
        if (!container.isInUse() || set.empty() || isOnFiler(container)) continue;
        if (std::ranges::find(found, set, &KeptSnapshots::setId) != found.end()) continue;
        const bool isOfCluster = container.has(LM_IS_CLUSTER, u"CLUSTER");
        // A set that the system doesn't list may have arrived with a disk, so an import is tried.
        // If it fails, only a cluster's version whose disk is elsewhere, or which another node
        // took, is noted as away. The others stay out of the list, and planReconcile then takes
        // their snapshots as lost.
        if (snapshots_.importSnapshots(set).ok()) {
            imported = true;
            if (isOfCluster) container.setProperty(LM_IS_IMPORTED, u"true");
        } else if (isOfCluster && (!isOwn(container) || !isDiskHere(container))) {
            away.push_back({.setId = set, .away = true});
        }
    }
    changed |= imported;
    if (imported) {
        // The list was read before the import and lacks what has just come in, so it is read once
        // more.
        found.clear();
        if (const Rc rc = snapshots_.querySnapshots(found); rc.failed()) return rc;
    }
    // Added only now, because the second reading has emptied `found`. The same holds for the
    // filers' snapshots.
    std::ranges::move(away, std::back_inserter(found));
    addFilersSnapshots(repository.containers, found);
    return {};
}

// What can't be deleted now stays marked, and the first failure is the result. So does what the server still
// has an object of: see tellServer.
Rc CLocalPolicyManager::cleanUp(RepositoryLock& repository, const ServerVersions& server) {
    std::vector<KeptSnapshots> snapshots;
    bool isNews = false;
    if (const Rc rc = querySnapshots(repository, snapshots, isNews); rc.failed()) return rc;
    // With |= the call is made whatever isNews holds; || would skip it after an import.
    isNews |= noteCopies(repository.containers, snapshots);
    // The state has its own copy of the containers, so the plan rests on what was there before the
    // changes below.
    const LocalState state{repository.containers, std::move(snapshots), server.answers()};
    const LocalPlan plan = planReconcile(state);
    if (!plan.unknown.empty() || !plan.containers.empty())
        ZAR_TRACE(TR_GENERAL, "%s(): %s\n", "lpmPerformReconcile",
                  nlMsgTextW(1622, plan.unknown.size(), plan.containers.size()));
    // Nobody would find the way to what is still seen of them.
    for (const std::u16string& id : plan.containers)
        if (const CDataContainer* const container = repository.find(id)) {
            const std::u16string& seen = container->getProperty(LM_EXPOSED_NAME);
            // This comes before the snapshots are deleted, while there is still something to take
            // down.
            if (!seen.empty() && !seen.starts_with(forRemoteServer)) (void)unexposeSnapshots(seen);
        }
    FirstFailure failure;
    // Sets that could not be deleted. Their containers keep the set id, without which the next run
    // could not find the snapshots to try again.
    std::vector<std::u16string> stay;
    for (const std::u16string& set : plan.snapshotSets) {
        const Rc rc = snapshots_.deleteSnapshots(set);
        if (rc.ok()) continue;
        (void)errorLogWrite(nlMsgTextW(1449, set, "vssDeleteSnapshot()",
                                       "Deletion of SnapshotSet failed, Continuing...", rc));
        failure.note(rc);
        stay.push_back(set);
    }
    // Anything above 0 means that the repository has to be written. A bool counts as 1 here.
    std::size_t changed = plan.unknown.size() + isNews;
    for (CDataContainer& container : repository.containers) {
        const auto its = std::ranges::find(*state.snapshots, container.getProperty(LM_SNAPSHOTSET_ID),
                                           &KeptSnapshots::setId);
        if (its != state.snapshots->end()) changed += verifySourceTargetVols(container, its->volumes);
    }
    // The number belongs to an object that the server doesn't show. The version itself stays.
    for (const std::u16string& id : plan.unknown) repository.find(id)->setProperty(LM_SERVER_OBJECT, {});
    for (const std::u16string& id : plan.containers) {
        // Looked up anew for each id, because lsmDestroyDataContainer changes the list.
        CDataContainer* const container = repository.find(id);
        if (!container) continue;  // a damaged repository has the id twice
        if (std::ranges::find(stay, container->getProperty(LM_SNAPSHOTSET_ID)) != stay.end()) continue;
        ++changed;
        // If the server may still have an object, the record stays as a marked shell without a set
        // id: it is what tellServer needs to delete the object. Otherwise the record goes at once.
        container->setProperty(LM_EXPIRE_MARK, u"EXPIRE");
        container->setProperty(LM_SNAPSHOTSET_ID, {});
        if (server.mayHaveObject(*container)) continue;
        // Traced before the record is destroyed, as `container` must not be used after that.
        ZAR_TRACE(TR_GENERAL, "local version %s of %s is gone\n", id, container->getProperty(LM_BACKUP_DATE));
        repository.lsmDestroyDataContainer(id);
    }
    if (changed > 0) failure.note(commit(repository));
    return failure.result();
}

Rc CLocalPolicyManager::askServer(ServerVersions& server) {
    std::vector<CDataContainer> versions;
    // Read without the repository's lock, so the list may be out of date once the caller holds it.
    // That does no harm: a version added meanwhile was not asked about, and planReconcile
    // concludes nothing about it.
    const Rc rc = readAll(versions);
    return rc.ok() ? server.sbrmReconcileGetObjs(versions) : rc;
}

// The server hears of versions that it does not know, and forgets those that are gone. Nobody has to wait for
// the repository meanwhile; a lock of its own sees to it that each is told of only once.
Rc CLocalPolicyManager::tellServer(ServerVersions& server) {
    std::u16string path;
    psLockFile conversation;
    std::vector<CDataContainer> versions;
    Rc rc = directory(path);
    // Each step runs only if the one before it succeeded. The versions are read after the lock is
    // held, or one that another process has just registered would look untold and be registered
    // twice. The lock lasts until the function returns, and so covers noteObjects too.
    if (rc.ok()) rc = conversation.open(path + u"\\ServerLock");
    if (rc.ok()) rc = conversation.lock(psLockFile::Wait::tenSeconds);
    if (rc.ok()) rc = readAll(versions);
    if (rc.failed()) return rc;
    FirstFailure failure;
    ObjectNumbers told;
    for (const CDataContainer& version : versions) {
        if (!isToBeTold(server, version)) continue;
        const bool goes = version.isExpired();
        std::uint64_t object = 0;
        const Rc one = goes                       ? server.deleteServerObj(version)
                       : server.isUntold(version) ? server.sbrmRegister(version, object)
                                                  : server.updateLocalAttribs(version, object);
        failure.note(one);
        noteConversation(version, goes, one);
        // For a deletion 0 is noted, which empties the number in the record. A registration that
        // succeeded without giving a number is not noted.
        if (one.ok() && (goes || object != 0)) told[version.versionName()] = object;
    }
    if (!told.empty()) failure.note(noteObjects(server, told));
    // noteObjects has taken out what it found a record for. A number left over has no record that
    // leads to it, so the object is deleted again; entries of 0 were deletions and need nothing.
    for (const auto& [name, object] : told)  // of versions that went meanwhile
        if (object != 0) failure.note(server.deleteObject(object));
    return failure.result();
}

// Takes out what it has noted.
Rc CLocalPolicyManager::noteObjects(const ServerVersions& server, ObjectNumbers& told) {
    RepositoryLock repository;
    if (const Rc rc = lock(repository); rc.failed()) return rc;
    for (CDataContainer& container : repository.containers) {
        // extract both finds and removes the entry, so that only names without a record are left
        // for tellServer.
        const auto object = told.extract(container.versionName());
        if (!object) continue;
        container.setProperty(LM_OPTION_SERVER, server.name());
        // Emptied only now that the server knows of it. Had telling failed, copyMade would stay
        // and isToBeTold would choose the version again.
        if (container.has(LM_COPY_STATE, copyMade)) container.setProperty(LM_COPY_STATE, {});
        container.setProperty(LM_SERVER_OBJECT,
                              object.mapped() == 0 ? u"" : formatText(u"%llu", object.mapped()));
    }
    // A marked record with neither snapshots nor an object leads to nothing any more. As long as
    // one of the two is left, it is still needed to delete that.
    std::erase_if(repository.containers, [](const CDataContainer& container) {
        return container.isExpired() && container.getProperty(LM_SNAPSHOTSET_ID).empty() &&
               container.getProperty(LM_SERVER_OBJECT).empty();
    });
    return commit(repository);
}

// What the server says is asked before anybody has to wait for the repository. Without its answer versions
// go all the same that are too many; their objects there go later.
Rc CLocalPolicyManager::lpmPerformReconcile(SessionObject& session) {
    // One successful pass per session is enough. Whoever needs another one sets `reconciled_` to
    // null first.
    if (reconciled_ == &session || testFlag(TEST_VSSNORECONCILE) || testFlag(TEST_SKIPLPM)) return {};
    const SessionLock conversation(session);
    ServerVersions server(session);
    FirstFailure failure;
    failure.note(askServer(server));
    bool tells = false;
    {
        // The block ends the lock before tellServer, which takes it again in noteObjects.
        RepositoryLock repository;
        if (const Rc rc = lock(repository); rc.failed()) return rc;
        failure.note(cleanUp(repository, server));
        for (const CDataContainer& version : repository.containers) tells |= isToBeTold(server, version);
    }
    // After any failure the server is told nothing, and `reconciled_` stays empty, so the next
    // call makes the whole pass again.
    if (failure.result().ok() && tells) failure.note(tellServer(server));
    reconciled_ = failure.result().ok() ? &session : nullptr;
    return failure.result();
}

// Where a storage system has only so many disks for copies, the oldest version that helps gives up its own
// before the new one is there. The newest never does.
Rc CLocalPolicyManager::makeRoom(SessionObject& session, const CDataContainer& wanted) {
    const std::u16string folder = versionFolder(wanted);
    if (snapshots_.hasRoom(folder)) return {};
    const SessionLock conversation(session);
    ServerVersions server(session);
    (void)askServer(server);  // see lpmPerformReconcile
    RepositoryLock repository;
    if (const Rc rc = lock(repository); rc.failed()) return rc;
    // The pointers lead into the repository's own list, so they are good only until cleanUp
    // removes records.
    const auto old = versionsToGiveUp(repository.containers, wanted, dateGetCurrent());
    // Asks for each candidate whether there would be room without its set, and takes the first
    // that helps. If none does, nothing is marked and the backup is refused with noFreeDisk.
    const auto goes = std::ranges::find_if(old, [&](const CDataContainer* version) {
        return snapshots_.hasRoom(folder, version->getProperty(LM_SNAPSHOTSET_ID));
    });
    if (goes == old.end()) return rc::noFreeDisk;
    reconciled_ = nullptr;  // the server has an object of it
    const Rc rc = expire({(*goes)->getDcId()}, repository);
    return rc.ok() ? cleanUp(repository, server) : rc;
}

// A snapshot takes no room at first, so the oldest version stays until the new one is there. What can't
// be deleted now, because its disk is away, is told in the log and keeps no new version from being taken.
Rc CLocalPolicyManager::lpmFindSpace(SessionObject& session, BackupDest destination,
                                     const fileSpec_t& fileSpec, const ComponentVersion* component) {
    if (testFlag(TEST_SKIPLPM)) return {};
    (void)lpmPerformReconcile(session);
    CDataContainer wanted;
    identify(wanted, session, fileSpec, component);
    // The wanted version has no number yet; the prefix alone marks it as one of a component.
    if (component) wanted.setProperty(LM_DC_ID, std::u16string(ofComponents));
    if (const Rc rc = makeRoom(session, wanted); rc.failed()) return rc;
    // For a while there may rather be one too many than no backup at the server.
    if (destination != BackupDest::local) return {};
    std::vector<CDataContainer> versions;
    // lpmQuery leaves out versions that are marked already, so only those that really count can be
    // in the way.
    if (const Rc rc = lpmQuery(versions); rc.failed()) return rc;
    const CDataContainer* const inTheWay =
        versionInTheWay(versions, policyFor(session, fileSpec, component), wanted, dateGetCurrent());
    if (!inTheWay) return {};
    nlPrintf(2719, typedPathOf(versionFolder(wanted)), dateToString(inTheWay->date()));
    return rc::refused;
}

// Copies that rest on others go with them when a storage system brings an older state back.
Rc CLocalPolicyManager::lpmPostRestore() {
    RepositoryLock repository;
    if (const Rc rc = lock(repository); rc.failed()) return rc;
    std::vector<KeptSnapshots> snapshots;
    if (const Rc rc = snapshots_.querySnapshots(snapshots); rc.failed()) return rc;
    std::vector<std::u16string> lost;
    for (const CDataContainer& container : repository.containers) {
        const auto its =
            std::ranges::find(snapshots, container.getProperty(LM_SNAPSHOTSET_ID), &KeptSnapshots::setId);
        // Only sets that are listed but incomplete are meant. One that isn't listed at all is left
        // to the next reconcile, which also tries to import it. Here the versions are only marked.
        if (container.isInUse() && its != snapshots.end() && !its->complete)
            lost.push_back(container.getDcId());
    }
    return expire(lost, repository);
}

Rc CLocalPolicyManager::lpmRegisterBackup(SessionObject& session, const fileSpec_t& fileSpec,
                                          BackupDest destination, const SnapVolumeList& volumes,
                                          const ComponentVersion* component) {
    // Checked before anything else, because the set's name is read from the first volume.
    if (volumes.empty()) return rc::invalidParameter;
    if (testFlag(TEST_SKIPLPM)) return {};
    const std::u16string& set = volumes.front().snapshotName;
    const SessionLock conversation(session);
    ServerVersions server(session);
    (void)askServer(server);  // see lpmPerformReconcile
    // registerVersion has let go of the repository when it returns, so tellServer can lock it.
    // Once the version is registered, trouble with the server is only logged and the backup counts
    // as done.
    if (const Rc rc = registerVersion(session, fileSpec, destination, volumes, component, server);
        rc.failed())
        return rc;
    if (const Rc rc = tellServer(server); rc.failed())  // the next reconcile does it
        (void)errorLogWrite(nlMsgTextW(5250, "tellServer()", set, rc, "policy_manager.cpp", __LINE__));
    return {};
}

Rc CLocalPolicyManager::registerVersion(SessionObject& session, const fileSpec_t& fileSpec,
                                        BackupDest destination, const SnapVolumeList& volumes,
                                        const ComponentVersion* component, ServerVersions& server) {
    const std::u16string& set = volumes.front().snapshotName;
    std::u16string place;
    RepositoryLock repository;
    if (const Rc rc = directory(place); rc.failed()) return rc;
    if (const Rc rc = lock(repository); rc.failed()) return rc;

    CDataContainer files;
    identify(files, session, fileSpec, component);
    // Several files of a folder, named at once, are one version of it, and take the place of one.
    const auto isThis = [&](const CDataContainer& one) {
        return one.isInUse() && !one.isExpired() && !one.isOfComponent() && one.has(LM_SNAPSHOTSET_ID, set) &&
               versionFolder(one) == versionFolder(files);
    };
    // For \srv\one and \srv\two of one snapshot set the second call finds the record of the first
    // and succeeds without adding another.
    if (!component && std::ranges::any_of(repository.containers, isThis)) return {};

    SnapVolumeList pairs = volumes;
    // This also fills the ids into `pairs`, so it has to come before they are moved into the
    // container.
    const std::u16string ids = idsOf(snapshots_.volumesOf(set), pairs, set);
    // "VSSDC_1" is a version of a writer's component, "FSSNAPDC_1" of a folder.
    CDataContainer& container =
        repository.lsmCreateDataContainer(component ? ofComponents : ofFolders, std::move(pairs));
    for (const LmProperty id : {LM_BACKUP_OBJNAME, LM_FOLDER, LM_TCPSERVERADDRES, LM_NODENAME,
                                LM_COMPUTER_NAME, LM_IS_CLUSTER, LM_FILER, LM_NAS_DETAIL, LM_NAS_EXPORT})
        container.setProperty(id, files.getProperty(id));
    const auto number = [](auto value) { return formatText(u"%d", static_cast<int>(value)); };
    const std::pair<LmProperty, std::u16string> properties[] = {
        {LM_OPTION_SERVER, server.name()},
        {LM_BACKUP_DATE, dateToWString(component ? component->taken : dateGetCurrent())},
        {LM_PROVIDER_TYPE, number(providerOf(volumes))},
        {LM_BACKUP_TYPE, number(destination)},
        {LM_COPY_TYPE, number(fullBackup)},
        {LM_BACKUP_DESTINATION, number(destination)},
        {LM_SNAPSHOT_STAGEDIR, place.substr(0, place.rfind(u'\\'))},
        {LM_SNAPSHOTSET_ID, set},
        {LM_SNAPSHOTVOL_ID, ids},
        {LM_FS_SNAPSHOT_ID, component ? u"" : set},
        {LM_MGMT_NAME, component && !component->className.empty() ? component->className : u"Default"},
        {LM_COMPONENT_GROUP, component ? formatText(u"%llu", component->group) : u""},
    };
    for (const auto& [id, value] : properties) container.setProperty(id, value);
    // It reads the folder from the container, so it follows the properties that make it up.
    noteCapacity(container);
    // A copy, since the reference into the repository's list is not to be relied on once records
    // are removed. The calls below use it and look the record up by id.
    const CDataContainer made = container;
    const LocalPolicy policy = policyFor(session, fileSpec, component);
    // The new version is already in the list and counts towards the limit.
    std::vector<std::u16string> tooMany = planExpiry(repository.containers, policy, made, dateGetCurrent());
    if (!tooMany.empty()) {  // each volume that takes its turn in the folder keeps as many
        std::vector<CDataContainer> ofVolume = repository.containers;
        const std::u16string folder = versionFolder(made);
        // Counts again without the versions of other volumes in this folder. With a limit of 2 and
        // two disks in turn that have two versions each, the first count finds two too many and
        // this one none.
        std::erase_if(ofVolume, [&](const CDataContainer& one) {
            return one.isInUse() && versionFolder(one) == folder && isOfOtherVolume(one, folder);
        });
        tooMany = planExpiry(ofVolume, policy, made, dateGetCurrent());
    }
    // The new version is written and its snapshots are registered before an old one is marked. If
    // either fails, the older versions are all still there.
    if (const Rc rc = commit(repository); rc.failed()) return rc;
    if (filersSnapshot(made).empty()) {
        bool stillMade = false;
        if (const Rc rc = snapshots_.registerSnapshots(set, stillMade); rc.failed()) return rc;
        if (stillMade) {
            // Whether the storage system is still copying is known only after the registration,
            // hence a second commit. The mark keeps planExpiry from dropping the version too
            // early.
            repository.find(made.getDcId())->setProperty(LM_COPY_STATE, std::u16string(copyStillMade));
            if (const Rc rc = commit(repository); rc.failed()) return rc;
        }
    }
    if (const Rc rc = expire(tooMany, repository); rc.failed()) return rc;
    // The new version is complete by now, so a failed clean-up doesn't fail the backup. The old
    // ones are marked, and the next reconcile tries again.
    if (!tooMany.empty())
        if (const Rc rc = cleanUp(repository, server); rc.failed()) reconciled_ = nullptr;
    return {};
}

// Of all versions of a backup, or of those of one component.
Rc CLocalPolicyManager::setDCProps(std::u16string_view snapshotSet, Properties properties,
                                   std::uint64_t group) {
    RepositoryLock repository;
    if (const Rc rc = lock(repository); rc.failed()) return rc;
    bool changed = false;
    for (CDataContainer& container : repository.containers) {
        // Group 0 stands for all versions of the set.
        const bool isMeant = group == 0 || numberIn(container.getProperty(LM_COMPONENT_GROUP)) == group;
        if (!isMeant || !container.isInUse() || !container.has(LM_SNAPSHOTSET_ID, snapshotSet)) continue;
        for (const auto& [id, value] : properties) container.setProperty(id, std::u16string(value));
        changed = true;
    }
    // If nothing matches, nothing is written and the call succeeds.
    return changed ? commit(repository) : Rc();
}

// What is left to be known is what lies here.
Rc CLocalPolicyManager::lpmCommitBackupRegistration(std::u16string_view snapshotSet) {
    return setDCProps(snapshotSet, {{LM_BACKUP_TYPE, u"1"}, {LM_BACKUP_DESTINATION, u"1"}});
}

Rc CLocalPolicyManager::lpmBackupRollback(std::u16string_view snapshotSet) {
    // Only marks the versions; their snapshots are deleted by a later cleanUp.
    return setDCProps(snapshotSet, {{LM_EXPIRE_MARK, u"EXPIRE"}});
}

Rc CLocalPolicyManager::lpmBackupRollback(std::u16string_view snapshotSet, std::uint64_t group) {
    // With a group of 0 this would mark the whole set, as the call above does.
    return setDCProps(snapshotSet, {{LM_EXPIRE_MARK, u"EXPIRE"}}, group);
}

Rc CLocalPolicyManager::readAll(std::vector<CDataContainer>& found) const {
    std::u16string path;
    const Rc rc = directory(path);
    return rc.ok() ? toRc(lsmRead(path, found)) : rc;
}

Rc CLocalPolicyManager::lpmQuery(std::vector<CDataContainer>& found) {
    const Rc rc = readAll(found);
    // Without the lock this works on a copy that is not written back, so the names are emptied but
    // the places made for them stay.
    forgetOldExposures(found, OldPlaces::stay);
    const auto isStillMade = [](const CDataContainer& one) { return one.has(LM_COPY_STATE, copyStillMade); };
    std::vector<KeptSnapshots> snapshots;
    // The snapshots are queried only if a copy was unfinished, and a failure just leaves the
    // recorded state as it is.
    if (std::ranges::any_of(found, isStillMade) && snapshots_.querySnapshots(snapshots).ok())
        (void)noteCopies(found, snapshots);
    std::erase_if(
        found, [](const CDataContainer& container) { return !container.isInUse() || container.isExpired(); });
    return rc;
}

Rc CLocalPolicyManager::lpmGetCapacityInfo(const SessionObject& session, LocalCapacity& capacity) {
    std::vector<CDataContainer> versions;
    if (const Rc rc = lpmQuery(versions); rc.failed()) return rc;
    // Versions made for another server or under another node name don't count for this session.
    std::erase_if(versions, [&](const CDataContainer& version) {
        return !version.has(LM_TCPSERVERADDRES, session.attr.serverAddress) ||
               !version.has(LM_NODENAME, session.attr.names.authorizingNode());
    });
    capacity = capacityOf(versions);
    return {};
}

Rc CLocalPolicyManager::lpmExpose(std::u16string_view id, std::u16string_view directory,
                                  const std::function<Rc()>& show) {
    RepositoryLock repository;
    if (const Rc rc = lock(repository); rc.failed()) return rc;
    CDataContainer* const container = repository.find(id);
    if (!container) return rc::notFound;
    const std::u16string seen = container->getProperty(LM_EXPOSED_NAME);
    const bool isSeen = !seen.empty() && (seen.starts_with(forRemoteServer) || isExposed(seen));
    // The same directory again is a success without calling show(); a different one is refused, as
    // a version has only one exposed name at a time.
    if (isSeen) return seen == directory ? rc::success : rc::busy;  // typed again, maybe after a kill
    // What a killed one has made for it.
    if (!seen.empty() && seen != directory && container->has(LM_EXPOSED_SINCE, runOfMachine()))
        (void)unexposeSnapshots(seen);
    // Written before show() runs, so that if the process dies in between, the next call finds the
    // name and can take down what is left. The repository stays locked while show() runs.
    container->setProperty(LM_EXPOSED_NAME, std::u16string(directory));
    container->setProperty(LM_EXPOSED_SINCE, runOfMachine());
    Rc rc = commit(repository);
    if (rc.ok()) rc = show();
    if (rc.ok()) return rc;
    // show() failed, so the name is taken back. The result of that commit is ignored in favour of
    // the error that caused it.
    if (CDataContainer* const shown = repository.find(id)) shown->setProperty(LM_EXPOSED_NAME, {});
    (void)commit(repository);
    return rc;
}

Rc CLocalPolicyManager::lpmSetSnapshotExposedName(std::u16string_view id, std::u16string_view name) {
    RepositoryLock repository;
    if (const Rc rc = lock(repository); rc.failed()) return rc;
    CDataContainer* const container = repository.find(id);
    if (!container) return rc::notFound;
    // An empty name takes the old one back at any time. A new name is accepted only when there is
    // none.
    if (!name.empty() && !container->getProperty(LM_EXPOSED_NAME).empty()) return rc::busy;
    container->setProperty(LM_EXPOSED_NAME, std::u16string(name));
    container->setProperty(LM_EXPOSED_SINCE, runOfMachine());
    return commit(repository);
}

Rc CLocalPolicyManager::lpmSetSnapshotSetImported(const SessionObject& session,
                                                  std::u16string_view snapshotSet, bool isImported) {
    RepositoryLock repository;
    if (const Rc rc = lock(repository); rc.failed()) return rc;
    // "{ab}" becomes "ab". The test of the length leaves "{}" as it is, since stripping it would
    // give an empty name, and that means all sets of the node.
    if (snapshotSet.size() > 2 && snapshotSet.starts_with(u'{'))
        snapshotSet = snapshotSet.substr(1, snapshotSet.size() - 2);  // here they stand without
    std::vector<CDataContainer*> meant;
    const std::u16string& node = session.attr.names.authorizingNode();
    for (CDataContainer& container : repository.containers)
        if (container.isInUse() && StriCmp(container.getProperty(LM_NODENAME), node) == 0 &&
            (snapshotSet.empty() || StriCmp(container.getProperty(LM_SNAPSHOTSET_ID), snapshotSet) == 0))
            meant.push_back(&container);
    const auto isSeen = [](const CDataContainer* one) { return !one->getProperty(LM_EXPOSED_NAME).empty(); };
    // The records are gathered first and checked as a whole, so a refusal changes none of them:
    // one exposed version is enough to keep the set imported.
    if (!isImported && std::ranges::any_of(meant, isSeen)) return rc::leftOut;
    for (CDataContainer* const one : meant) one->setProperty(LM_IS_IMPORTED, isImported ? u"true" : u"false");
    return meant.empty() ? Rc() : commit(repository);
}

Rc CLocalPolicyManager::lpmDelete(SessionObject& session, const std::vector<std::u16string>& ids) {
    {
        // The block releases the repository before the reconcile, which locks it itself.
        RepositoryLock repository;
        Rc rc = lock(repository);
        if (rc.ok()) rc = expire(ids, repository);
        if (rc.failed()) return rc;
    }
    // Without this a session that has already been reconciled would return at once, and the marked
    // versions would stay.
    reconciled_ = nullptr;
    return lpmPerformReconcile(session);
}

}  // namespace zar
