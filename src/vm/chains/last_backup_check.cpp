#include "vm/chains/last_backup_check.h"

#include "base/codes.h"
#include "vm/backup/codes.h"
#include "vm/chains/backup_check.h"
#include "vm/mover/job_services.h"
#include "vm/restore/codes.h"
#include "vm/tables/object_names.h"

namespace zar {

Rc LastBackups::VmVerifyStartAllDisks(vmBackupData_t& backup) {
    BackupContents contents;
    const Rc rc = vmGetRestoreDetails(backup.api, backup.vmName, std::nullopt, contents, backup.fsName);
    if (rc == rc::nothingFound) return rc::success;
    if (rc.failed()) return rc == rc::backupIncomplete ? rc::partsMissing : rc;
    return vmVerifySnapshot(backup.api, contents, [&](std::uint32_t disk, const std::u16string& part) {
        (void)vmPostStatusMessage(backup, VmMessageKind::warning, 9917, backup.vmName, diskName(disk), part);
    });
}

}  // namespace zar
