/*
 * Turns a result code of the server's own work into the abort reason that the client is given. The
 * checks run from top to bottom and the first that returns decides; what none of them names ends
 * as system.
 */
#include "storage/verbs/change_context.h"

#include "backup/codes.h"
#include "base/codes.h"
#include "localdb/codes.h"
#include "restore/codes.h"
#include "session/codes.h"
#include "status/codes.h"
#include "storage/codes.h"
#include "storage/disk_failures.h"

namespace zar {

std::uint16_t abortReason::of(Rc rc) {
    if (rc.ok()) return 0;
    if (rc == rc::diskFull) return noSpace;
    if (rc == rc::fileTooLarge) return tooLarge;
    if (rc == rc::notFound) return noSuchObject;
    if (rc == rc::crcMismatch) return damagedData;
    if (rc == rc::dedupRefused) return pieceMissing;
    if (rc == rc::backupInUse) return inUse;
    // This check doesn't return: the disk is told of, and the next line still answers
    // poolUnavailable.
    if (rc == rc::readOnlyFileSystem) tellReadOnlyDisk();
    if (rc == rc::readOnlyFileSystem || rc == rc::ioFailure) return poolUnavailable;
    // Clients hear only that it was rolled back.
    if (rc == rc::tooManyOpen) tellTooManyOpen();
    if (rc == rc::dbCorrupt) tellDamagedCatalogue();
    return system;
}

}  // namespace zar
