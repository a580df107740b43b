/*
 * Settles, before any data moves, whether a machine's new backup may rest on its last one, and
 * gets the server ready for it. vmMeetServer takes the machine's turn and opens the session in
 * backup.api, on which its further steps rely. vmBeginGroup then reads the previous backup,
 * changes backup.operation where the chain can't go on, and creates the group for what it has
 * become. The steps share their findings through vmBackupData_t, so a new operation set by one
 * decides whether the next does anything. vmIsPreview and vmOnlyLook serve runs that look at the
 * last backup and create no group.
 */
#include "vm/backup/backup_chain.h"

#include "backup/codes.h"
#include "platform/current.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "vm/model/codes.h"
#include "vm/mover/codes.h"
#include "vm/mover/sealed_objects.h"
#include "vm/mover/storage_policy.h"

namespace zar {
namespace {

// Gives vmBackupFailed once the message is posted; a failure to post it takes precedence.
Rc tellIncomplete(vmBackupData_t& backup) {
    const Rc told = vmPostStatusMessage(backup, VmMessageKind::error, 9919, backup.vmName);
    return told.failed() ? told : rc::vmBackupFailed;
}

// Whether the last backup is whole: one look, which is told with what comes of it.
Rc look(vmBackupData_t& backup, LastBackupCheck& check) {
    const VmVerifyIfAction action = backup.session->options()->vmVerifyIfAction;
    if (action != VmVerifyIfAction::failBackup)  // somebody has chosen it
        if (const Rc rc =
                vmPostStatusMessage(backup, VmMessageKind::information, 9922, backup.vmName,
                                    action == VmVerifyIfAction::forceFull ? "FORCEFULL" : "PREVIEW");
            rc.failed())
            return rc;
    return check.VmVerifyStartAllDisks(backup);
}

// Acts only on an ifIncr that follows periodic incrementals, so vmBeginGroup can call it for each
// backup.
Rc leavePeriodicBackups(vmBackupData_t& backup) {
    LastBackupCheck* const chains = current<LastBackupCheck>();
    if (backup.operation != VmOperation::ifIncr || backup.previous.incr == 0 || !chains) return rc::success;
    bool isNew = false;
    const Rc rc = chains->vmGenerateSyntheticFull(backup, isNew);
    if (rc == rc::partsMissing) return tellIncomplete(backup);
    if (rc.failed() || !isNew) return rc;
    VmObjInfo last;
    std::uint16_t sinceFull = 0;
    // A new full one changes what the last backup is, so backup is brought up to date; the two
    // local results are dropped.
    if (Rc read = VmGetPreviousBackupInfo(backup, last, sinceFull); read.failed()) return read;
    return vmPostStatusMessage(backup, VmMessageKind::information, 24476, backup.vmName);
}

}  // namespace

Rc vmMeetServer(vmBackupData_t& backup, std::u16string_view fsType, VmFilespaceNews& news) {
    // Each backup without end would need the keys of all before it.
    if (!isPeriodic(backup.operation) && VmIsEncryptionEnabled(*backup.session)) return rc::enciphered;
    // The key isn't used here. Getting it shows a failure early, before the turn is taken or a
    // session begins.
    Secret key;
    if (const Rc rc = VmKeyForNewData(*backup.session, key); rc.failed()) return rc;
    if (backup.turn.take(backup.vmName).failed()) return rc::snapshotLater;
    const auto start = [&] {
        return VmStartAPISession(backup.session, backup.api, {.application = backup.application()});
    };
    if (const Rc rc = backup.api.despiteLostLines(start); rc.failed()) return rc;
    if (const Rc rc = VmAddOrUpdateVmFilespace(backup, fsType, news); rc.failed()) return rc;
    if (const Rc rc = VmVddkCleanupGroups(backup.api, backup.vmName, backup.fsName, &backup.turn);
        rc.failed())
        return rc;
    if (const Rc rc = VmSetDATAndCTLMgmtClasses(backup); rc.failed()) return rc;
    return VmIsCompressionEnabled(backup).failed()
               ? vmPostStatusMessage(backup, VmMessageKind::information, 14164, backup.vmName)
               : rc::success;
}

bool vmIsPreview(const clientOptions& options) {
    return options.vmVerifyIfLatest && options.vmVerifyIfAction == VmVerifyIfAction::preview;
}

Rc vmOnlyLook(vmBackupData_t& backup) {
    LastBackupCheck* const check = current<LastBackupCheck>();
    const Rc rc = check ? look(backup, *check) : rc::success;
    if (rc.ok()) return vmPostStatusMessage(backup, VmMessageKind::information, 9915, backup.vmName);
    // Missing parts have been told by the check, and finding them was the aim, so the run
    // succeeds, just without message 9915.
    return rc == rc::partsMissing ? rc::success : rc;
}

Rc vmCheckLastBackup(vmBackupData_t& backup) {
    LastBackupCheck* const check = current<LastBackupCheck>();
    const Options options = backup.session->options();
    if (backup.operation != VmOperation::ifIncr || !options->vmVerifyIfLatest || !check) return rc::success;
    const Rc rc = look(backup, *check);
    if (rc != rc::partsMissing) return rc;
    if (options->vmVerifyIfAction == VmVerifyIfAction::forceFull) {
        // leavePeriodicBackups, which comes next in vmBeginGroup, does nothing for ifFull.
        backup.operation = VmOperation::ifFull;
        return vmPostStatusMessage(backup, VmMessageKind::information, 9920, backup.vmName);
    }
    return tellIncomplete(backup);
}

// Keeps the kind of chain. Other operations stay as they are, so a second call changes nothing.
void vmBecomeFull(vmBackupData_t& backup) {
    if (backup.operation == VmOperation::incr) backup.operation = VmOperation::full;
    if (backup.operation == VmOperation::ifIncr) backup.operation = VmOperation::ifFull;
}

Rc vmBeginGroup(vmBackupData_t& backup, VmObjInfo& info) {
    VmObjInfo last;
    std::uint16_t sinceFull = 0;
    if (Rc rc = VmGetPreviousBackupInfo(backup, last, sinceFull); rc.failed()) return rc;
    const bool wasForever =
        last.backupType == VmInfoBackupType::ifFull || last.backupType == VmInfoBackupType::ifIncr;
    // Without an earlier full backup there is no chain to clash with, so a periodic one may begin.
    if (backup.previous.full != 0 && isPeriodic(backup.operation) && wasForever)
        return rc::chainGoesOnForever;
    if (backup.previous.full == 0) {
        // An ifIncr is an ifFull from here on, so vmCheckLastBackup and leavePeriodicBackups
        // return at once.
        vmBecomeFull(backup);
        if (backup.poweredOn && !backup.toolsRunning)  // said once
            if (Rc rc = vmPostStatusMessage(backup, VmMessageKind::information, 2712, backup.vmName);
                rc.failed())
                return rc;
    }
    constexpr std::uint8_t extentLists = 0;  // of the oldest backups: nothing can go on from them
    if (!backup.previous.objInfo.empty() && last.dataFormat == extentLists) vmBecomeFull(backup);
    // Taken over even if the backup has just become full: disks are later sent with megablock
    // names of this length.
    if (!backup.previous.objInfo.empty()) backup.mblkNameLength = last.mblkNameLength;
    if (Rc rc = vmCheckLastBackup(backup); rc.failed()) return rc;
    if (Rc rc = leavePeriodicBackups(backup); rc.failed()) return rc;
    if (Rc rc = VmRebindBackups(backup); rc.failed()) return rc;
    info.backupsSinceFull = sinceFull;
    return VmCreateGroup(backup, info);
}

}  // namespace zar
