#include "vm/restore/restore_summary.h"

#include "session/conversation/server_events.h"
#include "session/session.h"
#include "session/session_functions.h"

namespace zar {
namespace {

template <class... Inserts>
void tell(SessionObject& session, MessageNumber message, const Inserts&... inserts) {
    static_cast<void>(cuLogEvent(eventTo::server, &session, message, inserts...));
}

}  // namespace

RestoreSummary::RestoreSummary(SessionObject& session, std::u16string_view machine, Host host)
    : session_(session), machine_(machine), host_(host) {
    const SessionLock lock(session);
    node_ = session.attr.names.node();
    signedOn_ = session.attr.names.authorizingNode();
}

bool RestoreSummary::asFolder() const {
    return host_ == Host::folder && sessTestFuncMap(session_, ServerFunction::version7_1_1);
}

void RestoreSummary::tellBegin() const {
    const SessionLock lock(session_);
    if (asFolder())
        tell(session_, 14309, machine_, node_, signedOn_, u"Hyper-V");
    else
        tell(session_, 14175, machine_, node_, signedOn_);
}

void RestoreSummary::tellEnd(std::uint64_t bytes, Rc result) const {
    const SessionLock lock(session_);
    const auto seconds =
        std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now() - begin_).count();
    if (sessTestFuncMap(session_, ServerFunction::version6_3_3)) {
        tell(session_, 14180, bytes);
        tell(session_, 14183, machine_);
        tell(session_, 14184, u"Full");
        tell(session_, 14181, host_ == Host::folder ? u"Hyper-V" : u"VMware");
        tell(session_, 14186, signedOn_);
        tell(session_, 14182, node_);
        tell(session_, 14185, result);
        tell(session_, 14188, 1);
        tell(session_, 14189, result.ok() ? 1 : 0);
        tell(session_, 14190, result.failed() ? 1 : 0);
        tell(session_, 14192, 0, 0, 0, seconds / 3600, seconds / 60 % 60, seconds % 60);
        tell(session_, 14286, session_.attr.label);
    }
    if (asFolder() && result.ok())
        tell(session_, 14310, machine_, node_, signedOn_, u"Hyper-V");
    else if (asFolder())
        tell(session_, 14311, machine_, result, node_, signedOn_, u"Hyper-V");
    else if (result.ok())
        tell(session_, 14176, machine_, node_, signedOn_);
    else
        tell(session_, 14177, machine_, result, node_, signedOn_);
}

}  // namespace zar
