/*
 * Checks the machine's last backup before a new one rests on it: its details are fetched from the
 * server, and vmVerifySnapshot compares them with the objects there. Each finding becomes a
 * warning on the running backup, while the return code alone tells the caller whether something is
 * missing.
 */
#include "vm/chains/last_backup_check.h"

#include "base/codes.h"
#include "base/text/display_numbers.h"
#include "vm/backup/codes.h"
#include "vm/chains/backup_check.h"
#include "vm/mover/job_services.h"
#include "vm/restore/codes.h"
#include "vm/tables/object_names.h"

namespace zar {

Rc LastBackups::VmVerifyStartAllDisks(vmBackupData_t& backup) {
    BackupContents contents;
    const Rc rc = vmGetRestoreDetails(backup.api, backup.vmName, std::nullopt, contents, backup.fsName);
    // Without an earlier backup there is nothing that could lack a part.
    if (rc == rc::nothingFound) return rc::success;
    if (rc.failed()) return rc == rc::backupIncomplete ? rc::partsMissing : rc;
    const auto warn = [&](MessageNumber message, std::uint32_t disk, const auto&... inserts) {
        (void)vmPostStatusMessage(backup, VmMessageKind::warning, message, backup.vmName, diskName(disk),
                                  inserts...);
    };
    return vmVerifySnapshot(
        backup.api, contents,
        {.isMissing = [&](std::uint32_t disk, const std::u16string& part) { warn(9917, disk, part); },
         .isShort =
             [&](std::uint32_t disk, std::uint64_t had, std::uint64_t told) {
                 warn(9921, disk, utFormatByteCount(had), utFormatByteCount(told));
             }});
}

}  // namespace zar
