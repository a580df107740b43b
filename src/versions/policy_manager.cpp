#include "versions/policy_manager.h"

#include <algorithm>

#include "base/dates.h"
#include "base/format.h"
#include "base/log_file.h"
#include "base/messages.h"
#include "base/trace.h"
#include "object/file_names.h"
#include "options/policy_binding.h"
#include "platform/snapshots/exposure.h"
#include "settings/current_options.h"
#include "system/sys_info.h"
#include "system/vss_staging.h"
#include "versions/server_versions.h"

namespace zar {
namespace {

using enum LmProperty;

constexpr std::u16string_view containerPrefix = u"FSSNAPDC_";
constexpr std::uint16_t noLimit = 0xFFFF;

dsDate dateOf(const CDataContainer& container) {
    return parseBackupDateString(container.getProperty(LM_BACKUP_DATE));
}

// What tells the versions of one folder from all others.
void identify(CDataContainer& container, const SessionObject& session, const fileSpec_t& fileSpec) {
    container.setProperty(LM_BACKUP_OBJNAME, std::u16string(fmGetRealFsName(fileSpec)));
    container.setProperty(LM_FOLDER, fileSpec.hl.size() > 1 ? std::u16string(fileSpec.hl) : std::u16string());
    container.setProperty(LM_TCPSERVERADDRES, session.attr.serverAddress);
    container.setProperty(LM_NODENAME, session.attr.names.authorizingNode());
    container.setProperty(LM_COMPUTER_NAME, psGetSysInfo().szComputerName);
}

// What was exposed is not any more when the machine has been started again.
void forgetOldExposures(std::vector<CDataContainer>& containers) {
    const std::u16string now = runOfMachine();
    for (CDataContainer& container : containers)
        if (!container.has(LM_EXPOSED_SINCE, now)) container.setProperty(LM_EXPOSED_NAME, {});
}

}  // namespace

LocalPolicy localPolicyFor(SessionObject& session, const fileSpec_t& fileSpec) {
    LocalPolicy policy;
    attrib_t attrib;
    pbFileBind(*session.policy->rules(), fmGetRealFullName(fileSpec), attrib, OperationKind::incremental);
    if (!attrib.mgmtClass || !attrib.mgmtClass->backup) return policy;
    const CopyGroup& group = *attrib.mgmtClass->backup;
    if (group.versionsExists != noLimit) policy.versions = std::max<std::size_t>(group.versionsExists, 1);
    if (group.retainExtra != noLimit) policy.days = group.retainExtra;
    return policy;
}

Rc CLocalPolicyManager::directory(std::u16string& path) const {
    path = repositoryLoc_.empty() ? optGetCurrentOptions()->vssAltStagingDir : repositoryLoc_;
    if (path.empty())
        if (const Rc rc = psGetDefaultVssStagingPath(path); rc.failed()) return rc;
    path += u"\\fssnapshots\\LSM_REP_LOG_VOL_SNAP";
    return {};
}

Rc CLocalPolicyManager::lock(RepositoryLock& repository) const {
    std::u16string path;
    if (const Rc rc = directory(path); rc.failed()) return rc;
    const LsmResult result = repository.lsmLockLocalRepository(path);
    forgetOldExposures(repository.containers);
    return toRc(result);
}

// Marked first: whatever happens from here on, the next reconcile goes on with it.
Rc CLocalPolicyManager::expire(const std::vector<std::u16string>& ids, RepositoryLock& repository) {
    if (ids.empty()) return {};
    for (const std::u16string& id : ids)
        if (CDataContainer* const container = repository.find(id))
            container->setProperty(LM_EXPIRE_MARK, u"EXPIRE");
    return toRc(repository.lsmCommit());
}

// What can't be deleted now stays marked, and the first failure is the result.
Rc CLocalPolicyManager::cleanUp(RepositoryLock& repository, ServerVersions& server) {
    LocalState state{repository.containers, std::vector<KeptSnapshots>(), server.answers()};
    if (const Rc rc = snapshots_.querySnapshots(*state.snapshots); rc.failed()) return rc;
    const LocalPlan plan = planReconcile(state);
    FirstFailure failure;
    std::vector<std::u16string> stay;
    for (const std::u16string& set : plan.snapshotSets) {
        const Rc rc = snapshots_.deleteSnapshots(set);
        if (rc.ok()) continue;
        (void)errorLogWrite(nlMsgTextW(5250, "deleteSnapshots()", set, rc, "policy_manager.cpp", __LINE__));
        failure.note(rc);
        stay.push_back(set);
    }
    std::size_t changed = plan.unknown.size();
    for (const std::u16string& id : plan.unknown) repository.find(id)->setProperty(LM_SERVER_OBJECT, {});
    for (const std::u16string& id : plan.containers) {
        CDataContainer& container = *repository.find(id);
        if (std::ranges::find(stay, container.getProperty(LM_SNAPSHOTSET_ID)) != stay.end()) continue;
        if (const Rc rc = server.deleteServerObj(container); rc.failed()) {
            failure.note(rc);
            container.setProperty(LM_EXPIRE_MARK, u"EXPIRE");  // there is nothing left to restore
            ++changed;
            continue;
        }
        ZAR_TRACE(TR_GENERAL, "local version %s of %s is gone\n", id, container.getProperty(LM_BACKUP_DATE));
        repository.lsmDestroyDataContainer(id);
        ++changed;
    }
    if (changed > 0) failure.note(toRc(repository.lsmCommit()));
    return failure.result();
}

Rc CLocalPolicyManager::askServer(ServerVersions& server) {
    std::vector<CDataContainer> versions;
    const Rc rc = readAll(versions);
    return rc.ok() ? server.sbrmReconcileGetObjs(versions) : rc;
}

// The server hears of versions that it does not know; of each only once, whoever else is at work.
Rc CLocalPolicyManager::tellServer(ServerVersions& server) {
    RepositoryLock repository;
    if (const Rc rc = lock(repository); rc.failed()) return rc;
    FirstFailure failure;
    bool changed = false;
    for (CDataContainer& container : repository.containers) {
        const bool stays = container.isInUse() && !container.has(LM_EXPIRE_MARK, u"EXPIRE");
        if (!stays || !server.isUntold(container)) continue;
        std::uint64_t object = 0;
        failure.note(server.sbrmRegister(container, object));
        if (object == 0) continue;
        container.setProperty(LM_OPTION_SERVER, server.name());
        container.setProperty(LM_SERVER_OBJECT, formatText(u"%llu", object));
        changed = true;
    }
    if (changed) failure.note(toRc(repository.lsmCommit()));
    return failure.result();
}

// What the server says is asked before anybody has to wait for the repository. Without its answer versions
// go all the same that are too many; their objects there go later.
Rc CLocalPolicyManager::lpmPerformReconcile(SessionObject& session) {
    if (reconciled_ == &session || testFlag(TEST_VSSNORECONCILE)) return {};
    const SessionLock conversation(session);
    ServerVersions server(session);
    FirstFailure failure;
    failure.note(askServer(server));
    {
        RepositoryLock repository;
        if (const Rc rc = lock(repository); rc.failed()) return rc;
        failure.note(cleanUp(repository, server));
    }
    if (failure.result().ok()) failure.note(tellServer(server));
    reconciled_ = failure.result().ok() ? &session : nullptr;
    return failure.result();
}

// A snapshot takes no room at first, so the oldest version stays until the new one is there. What can't
// be deleted now, because its disk is away, is told in the log and keeps no new version from being taken.
Rc CLocalPolicyManager::lpmFindSpace(SessionObject& session, BackupDest, const fileSpec_t&) {
    (void)lpmPerformReconcile(session);
    return {};
}

Rc CLocalPolicyManager::lpmRegisterBackup(SessionObject& session, const fileSpec_t& fileSpec,
                                          BackupDest destination, const SnapVolumeList& volumes) {
    if (volumes.empty()) return rc::invalidParameter;
    const std::u16string& set = volumes.front().snapshotName;
    const SessionLock conversation(session);
    ServerVersions server(session);
    (void)askServer(server);  // see lpmPerformReconcile
    if (const Rc rc = registerVersion(session, fileSpec, destination, volumes, server); rc.failed())
        return rc;
    if (const Rc rc = tellServer(server); rc.failed())  // the next reconcile does it
        (void)errorLogWrite(nlMsgTextW(5250, "tellServer()", set, rc, "policy_manager.cpp", __LINE__));
    return {};
}

Rc CLocalPolicyManager::registerVersion(SessionObject& session, const fileSpec_t& fileSpec,
                                        BackupDest destination, const SnapVolumeList& volumes,
                                        ServerVersions& server) {
    const std::u16string& set = volumes.front().snapshotName;
    RepositoryLock repository;
    if (const Rc rc = lock(repository); rc.failed()) return rc;

    SnapVolumeList pairs = volumes;
    for (krvSnapVolumeList_t& volume : pairs) volume.snapshotId = volume.snapshotName;
    CDataContainer& container = repository.lsmCreateDataContainer(containerPrefix, std::move(pairs));
    identify(container, session, fileSpec);
    const auto number = [](auto value) { return formatText(u"%d", static_cast<int>(value)); };
    const std::u16string now = backupDateText(dateGetCurrent());
    const std::pair<LmProperty, std::u16string> properties[] = {
        {LM_OPTION_SERVER, server.name()},
        {LM_BACKUP_DATE, now},
        {LM_PROVIDER_TYPE, number(volumes.front().providerType)},
        {LM_BACKUP_TYPE, number(destination)},
        {LM_COPY_TYPE, u"0"},
        {LM_BACKUP_DESTINATION, number(destination)},
        {LM_SNAPSHOTSET_ID, set},
        {LM_SNAPSHOTVOL_ID, set},
        {LM_FS_SNAPSHOT_ID, set},
        {LM_ACTIVE_SNAPSHOT, u"Active"},
        {LM_MGMT_NAME, u"Default"},
        {LM_IS_CLUSTER, u"NON-CLUSTER"},
    };
    for (const auto& [id, value] : properties) container.setProperty(id, value);
    const CDataContainer made = container;
    const std::vector<std::u16string> tooMany =
        planExpiry(repository.containers, localPolicyFor(session, fileSpec), made, dateGetCurrent());
    for (CDataContainer& other : repository.containers) {
        const bool same = other.has(LM_BACKUP_OBJNAME, made.getProperty(LM_BACKUP_OBJNAME)) &&
                          other.has(LM_FOLDER, made.getProperty(LM_FOLDER));
        if (same && other.getDcId() != made.getDcId()) other.setProperty(LM_ACTIVE_SNAPSHOT, u"Inactive");
    }
    if (const Rc rc = toRc(repository.lsmCommit()); rc.failed()) return rc;
    if (const Rc rc = snapshots_.registerSnapshots(set); rc.failed()) return rc;
    if (const Rc rc = expire(tooMany, repository); rc.failed()) return rc;
    if (!tooMany.empty())
        if (const Rc rc = cleanUp(repository, server); rc.failed()) reconciled_ = nullptr;
    return {};
}

// Of all versions of a backup.
Rc CLocalPolicyManager::setDCProps(std::u16string_view snapshotSet, Properties properties) {
    RepositoryLock repository;
    if (const Rc rc = lock(repository); rc.failed()) return rc;
    bool changed = false;
    for (CDataContainer& container : repository.containers) {
        if (!container.isInUse() || !container.has(LM_SNAPSHOTSET_ID, snapshotSet)) continue;
        for (const auto& [id, value] : properties) container.setProperty(id, std::u16string(value));
        changed = true;
    }
    return changed ? toRc(repository.lsmCommit()) : Rc();
}

// What is left to be known is what lies here.
Rc CLocalPolicyManager::lpmCommitBackupRegistration(std::u16string_view snapshotSet) {
    return setDCProps(snapshotSet, {{LM_BACKUP_TYPE, u"1"}, {LM_BACKUP_DESTINATION, u"1"}});
}

Rc CLocalPolicyManager::lpmBackupRollback(std::u16string_view snapshotSet) {
    return setDCProps(snapshotSet, {{LM_EXPIRE_MARK, u"EXPIRE"}});
}

Rc CLocalPolicyManager::readAll(std::vector<CDataContainer>& found) const {
    std::u16string path;
    const Rc rc = directory(path);
    return rc.ok() ? toRc(lsmRead(path, found)) : rc;
}

Rc CLocalPolicyManager::lpmQuery(std::vector<CDataContainer>& found) {
    const Rc rc = readAll(found);
    forgetOldExposures(found);
    std::erase_if(found, [](const CDataContainer& container) {
        return !container.isInUse() || container.has(LM_EXPIRE_MARK, u"EXPIRE");
    });
    std::ranges::stable_sort(found, {}, dateOf);
    return rc;
}

Rc CLocalPolicyManager::lpmSetSnapshotExposedName(std::u16string_view id, std::u16string_view name) {
    RepositoryLock repository;
    if (const Rc rc = lock(repository); rc.failed()) return rc;
    CDataContainer* const container = repository.find(id);
    if (!container) return rc::notFound;
    container->setProperty(LM_EXPOSED_NAME, std::u16string(name));
    container->setProperty(LM_EXPOSED_SINCE, runOfMachine());
    return toRc(repository.lsmCommit());
}

Rc CLocalPolicyManager::lpmQueryManagedSnapShots(std::u16string_view fileSpace,
                                                 std::vector<ManagedSnapshot>& found) {
    std::vector<CDataContainer> versions;
    if (const Rc rc = lpmQuery(versions); rc.failed()) return rc;
    for (const CDataContainer& container : versions) {
        if (!fileSpace.empty() && !container.has(LM_BACKUP_OBJNAME, fileSpace)) continue;
        ManagedSnapshot& snapshot = found.emplace_back();
        snapshot.snapshotId = snapshot.setId = container.getProperty(LM_SNAPSHOTSET_ID);
        snapshot.fileSpace = container.getProperty(LM_BACKUP_OBJNAME);
        snapshot.exposedName = container.getProperty(LM_EXPOSED_NAME);
        snapshot.date = dateOf(container);
    }
    return {};
}

}  // namespace zar
