#include "vm/backup/backup_summary.h"

#include <string>

#include "session/conversation/server_events.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "vm/model/codes.h"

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
        default:
            return u"Incremental Forever - Incremental";
    }
}

template <class... Inserts>
void tell(SessionObject& session, MessageNumber message, const Inserts&... inserts) {
    static_cast<void>(cuLogEvent(eventTo::server, &session, message, inserts...));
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
        tell(session, 14306, backup_.vmName, activity, node, signedOn, protection, applications, u"Hyper-V");
    else
        tell(session, 14172, backup_.vmName, activity, node, signedOn, protection, applications);
}

void BackupSummary::tellEnd(Rc result, Rc noted) const {
    SessionObject& session = *backup_.session;
    const SessionLock lock(session);
    const std::u16string node = session.attr.names.node(), signedOn = session.attr.names.authorizingNode();
    const std::u16string_view activity = activityOf(backup_.operation),
                              product = backup_.isHyperV ? u"Hyper-V" : u"VMware";
    const auto seconds =
        std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now() - begin_).count();
    const Rc code = noted.failed() && (result.ok() || result == rc::vmBackupFailed) ? noted : result;
    if (sessTestFuncMap(session, ServerFunction::version6_3_3)) {
        tell(session, 14180, backup_.stats.transferred);
        tell(session, 14183, backup_.vmName);
        tell(session, 14184, activity);
        tell(session, 14181, product);
        tell(session, 14186, signedOn);
        tell(session, 14182, node);
        tell(session, 14185, code);
        tell(session, 14188, 1);
        tell(session, 14189, result.ok() ? 1 : 0);
        tell(session, 14190, code.failed() ? 1 : 0);
        tell(session, 14192, 0, 0, 0, seconds / 3600, seconds / 60 % 60, seconds % 60);
        tell(session, 14286, session.attr.label);
    }
    if (backup_.isHyperV && knowsFolders(session) && result.ok())
        tell(session, 14307, backup_.vmName, activity, node, signedOn, product);
    else if (backup_.isHyperV && knowsFolders(session))
        tell(session, 14308, backup_.vmName, code, activity, node, signedOn, product);
    else if (result.ok())
        tell(session, 14173, backup_.vmName, activity, node, signedOn);
    else
        tell(session, 14174, backup_.vmName, code, activity, node, signedOn);
}

}  // namespace zar
