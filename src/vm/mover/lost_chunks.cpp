/*
 * Runs a backup attempt and repeats it while the server refuses it for its deduplication, with the
 * statistics reset each time; the last repeat goes through a new session without deduplication.
 */
#include "vm/mover/lost_chunks.h"

#include "backup/codes.h"
#include "base/trace/trace_flags.h"
#include "vm/mover/backup_context.h"
#include "vm/mover/job_services.h"
#include "vm/mover/session_start.h"
#include "vm/mover/storage_policy.h"

namespace zar {

Rc VmDespiteLostChunks(vmBackupData_t& backup, const std::function<Rc()>& attempt) {
    const std::int32_t limit =
        testFlag(TEST_VMBACKUP_DEDUP_RETRIES) ? testFlagNumber(TEST_VMBACKUP_DEDUP_RETRIES) : 1;
    backup.losesChunkForTest = testFlag(TEST_VMBACKUP_FORCE_INVALID_CHUNK_REF);
    Rc rc = attempt();
    // The first attempt is not counted: a limit of 3 allows four, of which the fourth goes without
    // deduplication. With a limit of 0 the first refusal is returned as it is.
    for (std::int32_t tries = 1; rc == rc::dedupRefused && tries <= limit; ++tries) {
        const bool isLast = tries == limit;
        VmResetFinalStats(backup);
        if (isLast) {
            (void)backup.api.endSession();
            backup.sessionOptions = u"-DEDUPLICATION=NO";  // of all that are opened from now on
            rc = VmStartAPISession(backup.session, backup.api, backup.libraryReady,
                                   {.disableDedup = true, .application = backup.application()});
            if (rc.failed()) return rc;
        }
        rc = vmPostStatusMessage(backup, VmMessageKind::warning,
                                 isLast ? MessageNumber(9389) : MessageNumber(9390), backup.vmName, tries);
        if (rc.ok()) rc = attempt();
    }
    return rc;
}

}  // namespace zar
