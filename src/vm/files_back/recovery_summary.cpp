/*
 * Tells the server when files begin to go back into a machine and how that ended. The constructor
 * copies the node names under the session's lock and the clock starts with it, so the object is to
 * be made right before the work. Start belongs before the copy and Finish after it, each taking
 * the lock for itself. The server's version decides between two sets of message numbers.
 */
#include "vm/files_back/recovery_summary.h"

#include "session/session.h"
#include "session/session_functions.h"
#include "vm/mover/run_summary.h"

namespace zar {
namespace {

constexpr std::u16string_view title = u"VMware - File Restore", product = u"VMware",
                              activity = u"File Restore";

}  // namespace

int FLRRCToCompletionCode(Rc rc, std::size_t failed) {
    // A failed rc wins over the count: it gives 12 even with no failed places, while rc ok with 3
    // of them gives 8.
    constexpr int someFailed = 8, nothingDone = 12;
    return rc.failed() ? nothingDone : failed ? someFailed : 0;
}

FLRExtendedSummary::FLRExtendedSummary(std::u16string_view machine, SessionObject& session)
    : session_(session), machine_(machine) {
    const SessionLock lock(session);
    node_ = session.attr.names.authorizingNode();
    asNode_ = session.attr.names.node();
}

void FLRExtendedSummary::FLRStartExtendedSummaryTable() {
    const SessionLock lock(session_);
    if (sessTestFuncMap(session_, ServerFunction::version7_1_1))
        tellServer(session_, 14309, machine_, asNode_, node_, title);
    else
        tellServer(session_, 14175, machine_, asNode_, node_);
}

void FLRExtendedSummary::FLRFinishExtendedSummaryTable(const FilesBackResult& result, Rc rc) {
    const SessionLock lock(session_);
    const int code = FLRRCToCompletionCode(rc, result.failed.size());
    // With 10 files of which 2 failed this tells 8 restored and 2 failed; when rc failed it tells
    // 0 and 10, since then none counts as restored.
    tellFigures(session_, {machine_, activity, product, begin_, code, result.bytes, result.files,
                           rc.ok() ? result.files - result.filesFailed : 0,
                           rc.ok() ? result.filesFailed : result.files});
    const bool isNew = sessTestFuncMap(session_, ServerFunction::version7_1_1);
    if (code == 0 && isNew)
        tellServer(session_, 14310, machine_, asNode_, node_, title);
    else if (code == 0)
        tellServer(session_, 14176, machine_, asNode_, node_);
    else
        static_cast<void>(cuLogEvent(eventTo::server | eventTo::machineLog, &session_,
                                     isNew ? MessageNumber(14311) : MessageNumber(14177), machine_, code,
                                     asNode_, node_, title));
}

}  // namespace zar
