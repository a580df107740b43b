#include "vm/restore/restore_summary.h"

#include "session/session.h"
#include "session/session_functions.h"
#include "vm/mover/run_summary.h"

namespace zar {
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
        tellServer(session_, 14309, machine_, node_, signedOn_, u"Hyper-V");
    else
        tellServer(session_, 14175, machine_, node_, signedOn_);
}

void RestoreSummary::tellEnd(std::uint64_t bytes, Rc result) const {
    const SessionLock lock(session_);
    tellFigures(session_, {machine_, u"Full", host_ == Host::folder ? u"Hyper-V" : u"VMware", begin_,
                           result.number(), bytes, 1, result.ok(), result.failed()});
    if (asFolder() && result.ok())
        tellServer(session_, 14310, machine_, node_, signedOn_, u"Hyper-V");
    else if (asFolder())
        tellServer(session_, 14311, machine_, result, node_, signedOn_, u"Hyper-V");
    else if (result.ok())
        tellServer(session_, 14176, machine_, node_, signedOn_);
    else
        tellServer(session_, 14177, machine_, result, node_, signedOn_);
}

}  // namespace zar
