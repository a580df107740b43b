// A machine's new backup goes on from its last one, where the server has that whole; else it becomes a full
// one or fails.
//
//     Rc rc = vmMeetServer(backup, u"KRVVM", news);
//     VmObjInfo info;                   // what is known of the machine
//     rc = vmBeginGroup(backup, info);  // now the server has a group for it, which nobody sees
#pragma once

#include "vm/backup/codes.h"
#include "vm/mover/job_services.h"

namespace zar {

struct clientOptions;

// Looks at the last backup before another one rests on it. Without one in place nobody looks.
struct LastBackupCheck {
    virtual ~LastBackupCheck() = default;
    // rc::partsMissing when the server lacks a part of it, which is told to who watches.
    virtual Rc VmVerifyStartAllDisks(vmBackupData_t& backup) = 0;
    // Before the present way goes on from periodic backups: those that need each other become a full one.
    virtual Rc vmGenerateSyntheticFull(vmBackupData_t&, bool& isNew) {
        isNew = false;
        return {};
    }
};

// From here on the machine is ours, and the server has a place for it. rc::snapshotLater while another
// process backs it up. `fsType` and `news`: see VmAddOrUpdateVmFilespace.
Rc vmMeetServer(vmBackupData_t& backup, std::u16string_view fsType, VmFilespaceNews& news);

// Before a backup goes on from the last one: whether that is whole. If not, VMVERIFYIFACTION says whether it
// becomes a full one or fails.
Rc vmCheckLastBackup(vmBackupData_t& backup);
// With VMVERIFYIFACTION PREVIEW that is all that happens, unless VMVERIFYIFLATEST says not to look.
bool vmIsPreview(const clientOptions& options);
Rc vmOnlyLook(vmBackupData_t& backup);

// If it was to be an incremental one.
void vmBecomeFull(vmBackupData_t& backup);

// `backup.operation` is what it has become. The numbers of the chain are added to `info`.
Rc vmBeginGroup(vmBackupData_t& backup, VmObjInfo& info);

}  // namespace zar
