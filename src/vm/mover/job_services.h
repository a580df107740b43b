// What frames the backup of one machine, in this order:
//
//     VmAddOrUpdateVmFilespace     the server has a place for it, and knows what the machine is now
//     VmGetPreviousBackupInfo      what the last backup has left
//     VmRebindBackups              older backups follow the management class
//     VmCreateGroup                the new one begins; nobody sees it yet
//     ...                          its objects
//     VmCommitBackup               it counts, all of it
//     VmRollbackBackup             in its place after any failure: nothing of it is left
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "base/messages/messages.h"
#include "base/rc.h"
#include "vm/mover/backup_context.h"

namespace zar {

// With `entityType` the server notes what kind of machine it is. The answer about the past: what the
// server had before, for who skips templates that have not changed.
struct VmFilespaceNews {
    bool isNew = false, templateChanged = false;
    std::u16string changeVersion;  // that was stored
};
Rc VmAddOrUpdateVmFilespace(vmBackupData_t& backup, std::u16string_view fsType, VmFilespaceNews& news);

// `last` is that of an empty record for the first backup.
Rc VmGetPreviousBackupInfo(vmBackupData_t& backup, VmObjInfo& last, std::uint16_t& backupsSinceFull);
Rc VmRebindBackups(vmBackupData_t& backup);

// `info`: what the server keeps beside the leaders; the backup's own facts are filled in.
Rc VmCreateGroup(vmBackupData_t& backup, VmObjInfo& info);
// `snapshot`: as it is now that all is sent.
Rc VmCommitBackup(vmBackupData_t& backup, const VmObjInfo& snapshot);
Rc VmRollbackBackup(vmBackupData_t& backup);
// What the server keeps beside the leader of the newest one.
Rc VmChangeObjInfo(vmBackupData_t& backup, const std::function<void(VmObjInfo&)>& change);

// Of the next backup, from those before.
std::uint32_t vmNextSnapshotNumber(VmOperation operation, const VmLastBackup& previous);

// A machine that is only a place for one. The code is another one then.
bool VmCheckPlaceholderVmRc(Rc& rc);

// What the server tells of the machine when its backup is whole. `onDisk`: bytes; 0: nobody knows.
Rc vmNoteCompletion(vmBackupData_t& backup, std::string_view macAddress, std::uint64_t onDisk);

// A numbered message to who watches the backup.
template <class... Args>
Rc vmPostStatusMessage(vmBackupData_t& backup, VmMessageKind kind, MessageNumber number,
                       const Args&... inserts) {
    const bool isNews = kind == VmMessageKind::information;
    return backup.host.vmBackupPostMessage(
        kind, isNews ? nlMsgTextW(number, inserts...) : nlMsgTextLogW(number, inserts...));
}

}  // namespace zar
