/*
 * Reports the beginning and the end of a machine's backup or restore to the server's event log and
 * to people, and adds a series of figures at the end. Each report exists as two message rows, one
 * of them for a named kind of machine, and the choice is made for the server and for people
 * separately, because an older server may not know the second row. What goes to the server is sent
 * under the session's lock.
 */
#include "vm/mover/run_summary.h"

#include "backup/codes.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "settings/step_news.h"
#include "vm/model/codes.h"
#include "vm/mover/job_services.h"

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
    // A message that can't be logged does not change the outcome of the backup or restore.
    static_cast<void>(cuLogEvent(eventTo::server, &session, message, inserts...));
}

// Older servers know no rows that end with a kind.
bool knowsKind(SessionObject& session, std::u16string_view kind) {
    return !kind.empty() && sessTestFuncMap(session, ServerFunction::version7_1_1);
}

void tellFigures(SessionObject& session, std::u16string_view machine,
                 std::chrono::steady_clock::time_point begin, const RunFigures& figures) {
    // A server without this function gets none of the figures, but still gets the messages of
    // beginning and end.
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
    // Hours are not folded into days: 100000 seconds are told as 27, 46 and 40 behind the three
    // zeros.
    tellServer(session, 14192, 0, 0, 0, seconds / 3600, seconds / 60 % 60, seconds % 60);
    tellServer(session, 14286, session.attr.label);
}

}  // namespace

template <class... Inserts>
Rc BackupSummary::tell(VmMessageKind how, MessageNumber row, MessageNumber rowOfKind,
                       const Inserts&... inserts) const {
    const std::u16string_view kind = backup_.isHyperV ? u"Hyper-V" : u"";
    {
        const SessionLock lock(*backup_.session);
        // The kind goes last, so that the row without it finds its other inserts in the same
        // places. It is empty for machines that are not Hyper-V, and knowsKind() then chooses the
        // plain row.
        tellServer(*backup_.session, knowsKind(*backup_.session, kind) ? rowOfKind : row, inserts..., kind);
    }
    // People get the row with the kind even when the server could not. The lock is released by
    // now, and the result is that of this message alone.
    return vmPostStatusMessage(backup_, how, backup_.isHyperV ? rowOfKind : row, inserts..., kind);
}

Rc BackupSummary::tellBegin(std::u16string_view protection, std::u16string_view applications) const {
    const SessionNames& names = backup_.session->attr.names;
    return tell(VmMessageKind::information, 14172, 14306, backup_.vmName, activityOf(backup_.operation),
                names.node(), names.authorizingNode(), protection, applications);
}

void BackupSummary::tellEnd(Rc result, Rc noted) const {
    // With these two results nothing is told of an end, neither figures nor message.
    if (result == rc::snapshotLater || result == rc::noMountPoint) return;
    SessionObject& session = *backup_.session;
    const std::u16string node = session.attr.names.node(), signedOn = session.attr.names.authorizingNode();
    const std::u16string_view activity = activityOf(backup_.operation);
    // A noted error replaces a success or the general vmBackupFailed, as it says more; a specific
    // result stays. With vmBackupFailed and a noted error, figures and message both carry the
    // noted one.
    const Rc code = noted.failed() && (result.ok() || result == rc::vmBackupFailed) ? noted : result;
    {
        const SessionLock lock(session);
        tellFigures(session, backup_.vmName, begin_,
                    {activity, backup_.isHyperV ? u"Hyper-V" : u"VMware", code.number(),
                     backup_.stats.transferred, 1, result.ok(), code.failed()});
    }
    // The choice of the message follows the result alone: a success with a noted error is still
    // told as information, while the figures carry the error's number.
    if (result.ok())
        (void)tell(VmMessageKind::information, 14173, 14307, backup_.vmName, activity, node, signedOn);
    else
        (void)tell(VmMessageKind::error, 14174, 14308, backup_.vmName, code, activity, node, signedOn);
}

RestoreSummary::RestoreSummary(SessionObject& session, std::u16string_view machine, std::u16string_view kind)
    : session_(session), machine_(machine), kind_(kind) {
    // The names are copied once under the lock, so that the messages of beginning and end carry
    // the same ones.
    const SessionLock lock(session);
    node_ = session.attr.names.node();
    signedOn_ = session.attr.names.authorizingNode();
}

// `people`: who hears of it besides the server.
template <class... Inserts>
void RestoreSummary::tell(std::uint8_t people, MessageNumber row, MessageNumber rowOfKind,
                          const Inserts&... inserts) const {
    const auto log = [&](std::uint8_t to, MessageNumber number) {
        (void)cuLogEvent(to, &session_, number, machine_, inserts..., node_, signedOn_, kind_);
    };
    // Callers hold the session's lock. Without a kind, or with a server that knows it, one call
    // with one row reaches everybody; otherwise the server and people get different rows.
    if (kind_.empty()) return log(people | eventTo::server, row);
    if (knowsKind(session_, kind_)) return log(people | eventTo::server, rowOfKind);
    log(eventTo::server, row);
    log(people, rowOfKind);
}

void RestoreSummary::tellBegin() const {
    const SessionLock lock(session_);
    // With 0 for the people, the beginning is told to the server alone.
    tell(wantsSteps() ? eventTo::output : 0, 14175, 14309);
}

void RestoreSummary::tellEnd(std::uint64_t bytes, Rc result) const {
    // A restore without a kind counts as one of VMware in the figures, while the messages keep the
    // empty kind.
    tellEnd({u"Incremental Forever - Full", kind_.empty() ? u"VMware" : kind_, result.number(), bytes, 1,
             result.ok(), result.failed()});
}

void RestoreSummary::tellEnd(const RunFigures& figures) const {
    const SessionLock lock(session_);
    tellFigures(session_, machine_, begin_, figures);
    // Any code but 0 is told as a failure, and that goes to the output and the machine log even
    // when steps are not wanted.
    if (figures.code == 0)
        tell(wantsSteps() ? eventTo::output : 0, 14176, 14310);
    else
        tell(eventTo::output | eventTo::machineLog, 14177, 14311, figures.code);
}

}  // namespace zar
