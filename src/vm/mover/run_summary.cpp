#include "vm/mover/run_summary.h"

#include "backup/codes.h"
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
void tellServer(SessionObject& session, MessageNumber message, const Inserts&... inserts) {
    static_cast<void>(cuLogEvent(eventTo::server, &session, message, inserts...));
}

// Older servers know no rows that end with a kind.
bool knowsKind(SessionObject& session, std::u16string_view kind) {
    return !kind.empty() && sessTestFuncMap(session, ServerFunction::version7_1_1);
}

void tellFigures(SessionObject& session, std::u16string_view machine,
                 std::chrono::steady_clock::time_point begin, const RunFigures& figures) {
    if (!sessTestFuncMap(session, ServerFunction::version6_3_3)) return;
    const auto seconds =
        std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now() - begin).count();
    tellServer(session, 14180, figures.bytes);
    tellServer(session, 14183, machine);
    tellServer(session, 14184, figures.activity);
    tellServer(session, 14181, figures.product);
    tellServer(session, 14186, session.attr.names.authorizingNode());
    tellServer(session, 14182, session.attr.names.node());
    tellServer(session, 14185, figures.code);
    tellServer(session, 14188, figures.examined);
    tellServer(session, 14189, figures.affected);
    tellServer(session, 14190, figures.failed);
    tellServer(session, 14192, 0, 0, 0, seconds / 3600, seconds / 60 % 60, seconds % 60);
    tellServer(session, 14286, session.attr.label);
}

}  // namespace

void BackupSummary::tellBegin(std::u16string_view protection, std::u16string_view applications) const {
    SessionObject& session = *backup_.session;
    const SessionLock lock(session);
    const std::u16string_view kind = backup_.isHyperV ? u"Hyper-V" : u"";
    tellServer(session, knowsKind(session, kind) ? MessageNumber(14306) : MessageNumber(14172),
               backup_.vmName, activityOf(backup_.operation), session.attr.names.node(),
               session.attr.names.authorizingNode(), protection, applications, kind);
}

void BackupSummary::tellEnd(Rc result, Rc noted) const {
    if (result == rc::snapshotLater || result == rc::noMountPoint) return;
    SessionObject& session = *backup_.session;
    const SessionLock lock(session);
    const std::u16string node = session.attr.names.node(), signedOn = session.attr.names.authorizingNode();
    const std::u16string_view activity = activityOf(backup_.operation),
                              kind = backup_.isHyperV ? u"Hyper-V" : u"";
    const Rc code = noted.failed() && (result.ok() || result == rc::vmBackupFailed) ? noted : result;
    tellFigures(session, backup_.vmName, begin_,
                {activity, kind.empty() ? u"VMware" : kind, code.number(), backup_.stats.transferred, 1,
                 result.ok(), code.failed()});
    const bool isOfKind = knowsKind(session, kind);
    if (result.ok())
        tellServer(session, isOfKind ? MessageNumber(14307) : MessageNumber(14173), backup_.vmName, activity,
                   node, signedOn, kind);
    else
        tellServer(session, isOfKind ? MessageNumber(14308) : MessageNumber(14174), backup_.vmName, code,
                   activity, node, signedOn, kind);
}

RestoreSummary::RestoreSummary(SessionObject& session, std::u16string_view machine, std::u16string_view kind)
    : session_(session), machine_(machine), kind_(kind) {
    const SessionLock lock(session);
    node_ = session.attr.names.node();
    signedOn_ = session.attr.names.authorizingNode();
}

void RestoreSummary::tellBegin() const {
    const SessionLock lock(session_);
    tellServer(session_, knowsKind(session_, kind_) ? MessageNumber(14309) : MessageNumber(14175), machine_,
               node_, signedOn_, kind_);
}

void RestoreSummary::tellEnd(std::uint64_t bytes, Rc result) const {
    tellEnd(
        {u"Incremental Forever - Full", kind_.empty() ? u"VMware" : kind_, result.number(), bytes, 1, result.ok(), result.failed()},
        eventTo::server);
}

void RestoreSummary::tellEnd(const RunFigures& figures, std::uint8_t to) const {
    const SessionLock lock(session_);
    tellFigures(session_, machine_, begin_, figures);
    const bool isOfKind = knowsKind(session_, kind_);
    if (figures.code == 0)
        tellServer(session_, isOfKind ? MessageNumber(14310) : MessageNumber(14176), machine_, node_,
                   signedOn_, kind_);
    else
        static_cast<void>(cuLogEvent(to, &session_, isOfKind ? MessageNumber(14311) : MessageNumber(14177),
                                     machine_, figures.code, node_, signedOn_, kind_));
}

}  // namespace zar
