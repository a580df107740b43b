/*
 * Writes the rows of the server's log for one machine's backup, and its figures. tellBegin and
 * tellEnd work alike: both take the session lock, read the node names under it, and choose the
 * message by the kind of host and by what the server knows. tellEnd also settles which of two
 * codes is reported. The calls share only the backup and the start time, which is taken when the
 * object is constructed.
 */
#include "vm/backup/backup_summary.h"

#include <string>

#include "backup/codes.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "vm/model/codes.h"
#include "vm/mover/run_summary.h"

namespace zar {
namespace {

std::u16string_view activityOf(VmOperation operation) {
    switch (operation) {
        case VmOperation::incr:
            return u"Periodic Full - Incremental";
        case VmOperation::full:
            return u"Periodic Full - Full";
        case VmOperation::ifFull:
        case VmOperation::hyperVIfFull:
            return u"Incremental Forever - Full";
        // Takes ifIncr and whatever has no case above, so a new operation is logged as an
        // incremental one until it gets its own case.
        default:
            return u"Incremental Forever - Incremental";
    }
}

// Older servers know no others than those of machines of a host.
bool knowsFolders(SessionObject& session) {
    return sessTestFuncMap(session, ServerFunction::version7_1_1);
}

}  // namespace

void BackupSummary::tellBegin(std::u16string_view protection, std::u16string_view applications) const {
    SessionObject& session = *backup_.session;
    const SessionLock lock(session);
    const std::u16string node = session.attr.names.node(), signedOn = session.attr.names.authorizingNode();
    const std::u16string_view activity = activityOf(backup_.operation);
    if (backup_.isHyperV && knowsFolders(session))
        tellServer(session, 14306, backup_.vmName, activity, node, signedOn, protection, applications,
                   u"Hyper-V");
    else
        tellServer(session, 14172, backup_.vmName, activity, node, signedOn, protection, applications);
}

void BackupSummary::tellEnd(Rc result, Rc noted) const {
    if (result == rc::snapshotLater || result == rc::noMountPoint) return;
    SessionObject& session = *backup_.session;
    const SessionLock lock(session);
    const std::u16string node = session.attr.names.node(), signedOn = session.attr.names.authorizingNode();
    const std::u16string_view activity = activityOf(backup_.operation),
                              product = backup_.isHyperV ? u"Hyper-V" : u"VMware";
    // The noted reason replaces a success or the bare vmBackupFailed, but not a more exact
    // failure. With result ok and noted failed, the figures count the backup as ok and carry the
    // noted code.
    const Rc code = noted.failed() && (result.ok() || result == rc::vmBackupFailed) ? noted : result;
    tellFigures(session, {backup_.vmName, activity, product, begin_, code.number(), backup_.stats.transferred,
                          1, result.ok(), code.failed()});
    if (backup_.isHyperV && knowsFolders(session) && result.ok())
        tellServer(session, 14307, backup_.vmName, activity, node, signedOn, product);
    else if (backup_.isHyperV && knowsFolders(session))
        tellServer(session, 14308, backup_.vmName, code, activity, node, signedOn, product);
    else if (result.ok())
        tellServer(session, 14173, backup_.vmName, activity, node, signedOn);
    else
        tellServer(session, 14174, backup_.vmName, code, activity, node, signedOn);
}

}  // namespace zar
