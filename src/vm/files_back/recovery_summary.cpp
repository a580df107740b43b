#include "vm/files_back/recovery_summary.h"

#include "session/conversation/server_events.h"
#include "session/session.h"
#include "session/session_functions.h"

namespace zar {
namespace {

constexpr std::u16string_view title = u"VMware - File Restore", product = u"VMware",
                              activity = u"File Restore";

template <class... Inserts>
void tell(SessionObject& session, MessageNumber message, const Inserts&... inserts) {
    static_cast<void>(cuLogEvent(eventTo::server, &session, message, inserts...));
}

}  // namespace

int FLRRCToCompletionCode(Rc rc, std::size_t failed) {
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
        tell(session_, 14309, machine_, asNode_, node_, title);
    else
        tell(session_, 14175, machine_, asNode_, node_);
}

void FLRExtendedSummary::FLRFinishExtendedSummaryTable(const FilesBackResult& result, Rc rc) {
    const SessionLock lock(session_);
    const int code = FLRRCToCompletionCode(rc, result.failed.size());
    const auto seconds =
        std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now() - begin_).count();
    if (sessTestFuncMap(session_, ServerFunction::version6_3_3)) {
        tell(session_, 14180, result.bytes);
        tell(session_, 14183, machine_);
        tell(session_, 14184, activity);
        tell(session_, 14181, product);
        tell(session_, 14186, node_);
        tell(session_, 14182, asNode_);
        tell(session_, 14185, code);
        tell(session_, 14188, result.files);
        tell(session_, 14189, rc.ok() ? result.files - result.filesFailed : 0);
        tell(session_, 14190, rc.ok() ? result.filesFailed : result.files);
        tell(session_, 14192, 0, 0, 0, seconds / 3600, seconds / 60 % 60, seconds % 60);
        tell(session_, 14286, session_.attr.label);
    }
    const bool isNew = sessTestFuncMap(session_, ServerFunction::version7_1_1);
    if (code == 0 && isNew)
        tell(session_, 14310, machine_, asNode_, node_, title);
    else if (code == 0)
        tell(session_, 14176, machine_, asNode_, node_);
    else if (isNew)
        tell(session_, 14311, machine_, code, asNode_, node_, title);
    else
        tell(session_, 14177, machine_, code, asNode_, node_);
}

}  // namespace zar
