#include "vm/mover/job_services.h"

#include <utility>

#include "base/text/format.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "base/trace/trace_flags.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "system/codes.h"
#include "vm/machine/codes.h"
#include "vm/model/codes.h"
#include "vm/mover/codes.h"
#include "vm/mover/session_start.h"

namespace zar {
namespace {

Rc registerNew(vmBackupData_t& backup, std::u16string_view fsType) {
    backup.nextHardDisk = backup.machine.nextHardDisk = backup.isHyperV ? 1 : 0;
    const std::vector<std::uint8_t> info = vmSetFsInfo(backup.machine, false);
    const Rc rc = backup.api.registerFilespace(backup.fsName, info, fsType);
    if (rc.ok()) {
        SessionObject& session = *backup.session;
        const SessionLock lock(session);
        (void)cuLogEvent(eventTo::server, &session, 14076, backup.isHyperV ? u"Hyper-V" : u"VMware",
                         backup.vmName, session.attr.names.node(), session.attr.names.authorizingNode());
        return rc;
    }
    const bool refused = rc == Rc(apiRc::noMatch);
    (void)vmPostStatusMessage(backup, VmMessageKind::error,
                              refused ? MessageNumber(2693) : MessageNumber(2692), backup.vmName);
    return refused ? rc::vmBackupFailed : rc;
}

Rc update(vmBackupData_t& backup, const VmFsInfo& info, bool withChangeVersion) {
    const std::vector<std::uint8_t> record = vmSetFsInfo(info, withChangeVersion);
    vmAPISendData::FilespaceUpdate change{.info = record};
    if (backup.machineSize > 0) change.firstSize = change.secondSize = backup.machineSize;
    return backup.api.updateFilespace(backup.fsName, change);
}

// Also one that is being made. A first one that failed leaves none, and its machine no right to the name.
Rc findBackups(vmBackupData_t& backup, bool& hasSome) {
    std::vector<vmQueryEntry> found;
    const Rc rc =
        backup.api.queryAll({.name = vmLeaderName(backup.fsName, fullLeaderHl, backup.vmName)}, found);
    hasSome = !found.empty();
    return rc;
}

// Made anew under its old name, a machine has nothing to do with the backups that are there.
Rc takeOver(vmBackupData_t& backup, VmFsInfo stored) {
    const std::u16string before = std::exchange(stored.uuid, backup.machine.uuid);
    const bool wanted = testFlag(TEST_VMBACKUP_UPDATE_UUID) || backup.takesOverName;
    bool isTaken = !before.empty() && !wanted;
    if (isTaken)
        if (const Rc rc = findBackups(backup, isTaken); rc.failed()) return rc;
    if (isTaken) {
        if (const Rc rc = vmPostStatusMessage(backup, VmMessageKind::error, 1715, backup.vmName, before,
                                              backup.machine.uuid);
            rc.failed())
            return rc;
        return rc::vmBackupFailed;
    }
    const Rc rc = update(backup, stored, true);
    if (rc.ok()) return rc;
    ZAR_TRACE(TR_VMBACK, "VmAddOrUpdateVmFilespace: Error %d updating uuid for %s.\n", rc, backup.vmName);
    return rc::vmBackupFailed;
}

}  // namespace

Rc VmAddOrUpdateVmFilespace(vmBackupData_t& backup, std::u16string_view fsType, VmFilespaceNews& news) {
    news = {};
    const VmObjectName name{backup.fsName, {}, {}};
    std::vector<vmQueryEntry> found;
    if (const Rc rc = backup.api.queryAll({.type = apiQuery::fileSpaces, .name = name}, found); rc.failed()) {
        ZAR_TRACE(TR_VMBACK, "VmAddOrUpdateVmFilespace(): Error querying filespace %s\n", backup.fsName);
        return rc;
    }
    std::erase_if(found, [&](const vmQueryEntry& entry) { return entry.hl != backup.fsName; });
    if (found.size() > 1) return rc::notUsable;
    if (found.empty()) {
        news.isNew = true;
        return registerNew(backup, fsType);
    }
    VmFsInfo stored;
    if (const Rc rc = vmGetFsInfo(found.front().objInfo, stored); rc.failed()) return rc;
    news.changeVersion = stored.changeVersion;
    news.templateChanged = stored.isTemplate != backup.machine.isTemplate;
    backup.nextHardDisk = backup.machine.nextHardDisk = stored.nextHardDisk;
    if (stored.uuid != backup.machine.uuid) return takeOver(backup, stored);
    backup.machine.lastBackup = stored.lastBackup;
    const Rc rc = update(backup, backup.machine, true);
    if (rc.failed())
        ZAR_TRACE(TR_VMBACK, "VmAddOrUpdateVmFilespace: Error %d updating fsInfo for %s.\n", rc,
                  backup.fsName);
    return rc;
}

Rc VmGetPreviousBackupInfo(vmBackupData_t& backup, VmObjInfo& last, std::uint16_t& backupsSinceFull) {
    last = {};
    backupsSinceFull = 0;
    if (const Rc rc = VmVddkGetLastBackupInfo(backup.api, backup.vmName, backup.fsName, backup.previous);
        rc.failed()) {
        ZAR_TRACE(TR_VMBACK, "VmGetPreviousBackupInfo: Error %d getting last backup info from KRV server.\n",
                  rc);
        return rc;
    }
    if (backup.previous.objInfo.empty()) return {};
    if (const Rc rc = vmGetObjInfoVM(backup.previous.objInfo, last); rc.failed()) return rc;
    const VmInfoBackupType type = infoTypeOf(backup.operation);
    if (last.version >= 3 && (type == VmInfoBackupType::incr || type == VmInfoBackupType::ifIncr))
        backupsSinceFull = static_cast<std::uint16_t>(last.backupsSinceFull + 1);
    return {};
}

Rc VmRebindBackups(vmBackupData_t& backup) {
    const std::pair<std::u16string_view, const std::u16string&> leaders[] = {
        {fullLeaderHl, backup.previous.fullClass}, {incrLeaderHl, backup.previous.incrClass}};
    for (const auto& [hl, before] : leaders) {
        if (before.empty() || before == backup.dataMgmtClass) continue;
        ZAR_TRACE(TR_VMBACK, "VmRebindBackups: Rebinding %s from MC=%s to MC=%s\n", hl, before,
                  backup.dataMgmtClass);
        const VmObjectName name = vmLeaderName(backup.fsName, hl, backup.vmName);
        const Rc rc = backup.api.inTransaction([&] {
            return backup.api.updateObject(
                {.name = name, .kind = VmObjectKind::directory, .mgmtClass = backup.dataMgmtClass});
        });
        if (rc.failed()) return rc;
    }
    return {};
}

std::uint32_t vmNextSnapshotNumber(VmOperation operation, const VmLastBackup& previous) {
    constexpr std::uint32_t fullStep = 1000000, step = 1000, lastFull = 999000000, lastForever = 999999000,
                            lastIncr = 999000;
    switch (infoTypeOf(operation)) {
        case VmInfoBackupType::incr:
            return previous.fullJob + (previous.incrJob == lastIncr ? 0 : previous.incrJob) + step;
        case VmInfoBackupType::ifFull:
        case VmInfoBackupType::ifIncr:
            // What follows periodic incremental backups has a number beyond all of theirs.
            if (previous.incrJob != 0)
                return previous.fullJob >= lastFull ? fullStep : previous.fullJob + fullStep;
            return previous.fullJob >= lastForever ? step : previous.fullJob + step;
        default:
            return previous.fullJob >= lastFull ? fullStep : previous.fullJob + fullStep;
    }
}

Rc VmCreateGroup(vmBackupData_t& backup, VmObjInfo& info) {
    info.displayName = backup.displayName.empty() ? backup.vmName : backup.displayName;
    info.ipAddress = backup.ipAddress;
    info.host = backup.machine.host;
    info.uuid = backup.machine.uuid;
    info.timestamp = backup.snapshot.time;
    info.backupType = infoTypeOf(backup.operation);
    if (!isIncremental(backup.operation)) info.backupsSinceFull = 0;  // it may have become one on the way
    info.isTemplate = backup.machine.isTemplate;
    info.toolsRunning = backup.toolsRunning;
    info.poweredOn = backup.poweredOn;
    info.snapshotType = backup.snapshotType;
    info.backupOrigin = backup.backupOrigin;
    info.snapshotOrigin = backup.snapshotOrigin;
    info.mblkNameLength = backup.mblkNameLength;
    backup.snapshot.vmName = backup.vmName;
    backup.snapshot.number = vmNextSnapshotNumber(backup.operation, backup.previous);
    const std::vector<std::uint8_t> record = vmSetObjInfoVM(info);
    const NewVmGroup group{backup.snapshot, backup.fsName, backup.dataMgmtClass, record};
    return backup.operation == VmOperation::incr
               ? VmCreateIncrGroup(backup.api, group, backup.previous.full, backup.incr)
               : VmCreateFullGroup(backup.api, group, backup.full);
}

Rc VmChangeObjInfo(vmBackupData_t& backup, const std::function<void(VmObjInfo&)>& change) {
    const VmObjectName name = vmLeaderName(
        backup.fsName, backup.operation == VmOperation::incr ? incrLeaderHl : fullLeaderHl, backup.vmName);
    std::vector<std::uint8_t> record;
    std::uint64_t size = 0;
    Rc rc = vmQueryVMObjInfoSnapshot(backup.api, name, record, size);
    VmObjInfo leader;
    if (rc.ok()) rc = vmGetObjInfoVM(record, leader);
    if (rc.failed())
        return failedStep(
            TR_VMBACK, "vmVddkBackupVM",
            formatText(u"vmQueryVMObjInfoSnapshot failed for vm %s, fs %s.", backup.vmName, backup.fsName),
            rc);
    change(leader);
    record = vmSetObjInfoVM(leader);
    rc = backup.api.inTransaction([&] {
        return backup.api.updateObject(
            {.name = name, .kind = VmObjectKind::directory, .size = size, .objInfo = record});
    });
    if (rc.ok()) return rc;
    return failedStep(TR_VMBACK, "vmVddkBackupVM",
                      formatText(u"updateObject failed for hl %s, ll %s, fs %s.", name.hl, name.ll, name.fs),
                      rc);
}

Rc VmCommitBackup(vmBackupData_t& backup, const VmObjInfo& snapshot) {
    Rc rc = backup.operation == VmOperation::incr
                ? VmCloseIncrGroup(backup.api, backup.vmName, backup.fsName, backup.previous.full,
                                   backup.incr.leader)
                : VmCloseFullGroup(backup.api, backup.vmName, backup.fsName, backup.full.leader);
    if (rc.ok())
        rc = VmChangeObjInfo(backup, [&](VmObjInfo& leader) {
            leader.fragRatio = snapshot.fragRatio;
            leader.cbtRatio = snapshot.cbtRatio;
            leader.objCount = snapshot.objCount;
            leader.totalIncrementalSize = snapshot.totalIncrementalSize;
            leader.numberOfDisks = snapshot.numberOfDisks;
        });
    return rc.ok() ? backup.api.updateFilespace(backup.fsName, {.backupComplete = true}) : rc;
}

Rc VmRollbackBackup(vmBackupData_t& backup) {
    FirstFailure failure;
    (void)backup.api.endSession();  // it may be lost already
    failure.note(VmStartAPISession(backup.session, backup.api,
                                   {.application = backup.application(), .options = backup.sessionOptions}));
    if (failure.result().ok())
        failure.note(VmVddkCleanupGroups(backup.api, backup.vmName, backup.fsName, &backup.turn));
    return failure.result();
}

Rc vmNoteCompletion(vmBackupData_t& backup, std::string_view macAddress, std::uint64_t onDisk) {
    constexpr std::uint32_t ofMachine = 4, ofMember = 44;
    const std::u16string_view fs = backup.fsName;
    const std::size_t end = fs.rfind(u"::");  // of the group that it is backed up with
    const std::u16string_view group =
        end == fs.npos ? std::u16string_view()
                       : fs.substr(fs.rfind(u':', end - 1) + 1, end - fs.rfind(u':', end - 1) - 1);
    const std::vector<std::uint8_t> info = vmSetFsInfo(backup.machine, true);
    vmAPISendData::FilespaceUpdate update{.info = info, .backupComplete = true};
    const std::u16string address = toUtf16(macAddress);
    update.setEntity = true;
    update.entityName = backup.vmName;
    update.entityType = backup.isHyperV ? u"Hyper-V Virtual Machine" : u"VMware Virtual Machine";
    update.parentName = group;
    update.entityInfo = group.empty() ? ofMachine : ofMember;
    if (onDisk != 0) update.protectSize = onDisk;
    update.furtherText = address;
    return backup.api.updateFilespace(fs, update);
}

bool VmCheckPlaceholderVmRc(Rc& rc) {
    if (rc != rc::vmPlaceholder) return false;
    rc = rc::placeholderSkipped;
    return true;
}

}  // namespace zar
