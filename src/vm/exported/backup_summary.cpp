#include "vm/exported/backup_summary.h"

#include "session/conversation/server_events.h"

namespace zar {
namespace {

constexpr std::u16string_view product = u"Hyper-V";

template <class... Inserts>
void tell(SessionObject& session, MessageNumber message, const Inserts&... inserts) {
    static_cast<void>(cuLogEvent(eventTo::server, &session, message, inserts...));
}

}  // namespace

std::u16string ExtendedSummary::activity() const {
    switch (operation_) {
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

void ExtendedSummary::StartExtendedSummaryTable(SessionObject& session) {
    const SessionLock lock(session);
    const std::u16string node = session.attr.names.node(), signedOn = session.attr.names.authorizingNode();
    tell(session, 14306, machine_, activity(), node, signedOn, product, u"n/a", product);
}

void ExtendedSummary::FinishExtendedSummaryTable(SessionObject& session, std::uint64_t bytes, Rc result) {
    const SessionLock lock(session);
    const std::u16string node = session.attr.names.node(), signedOn = session.attr.names.authorizingNode();
    const auto seconds =
        std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now() - begin_).count();
    tell(session, 14180, bytes);
    tell(session, 14183, machine_);
    tell(session, 14184, activity());
    tell(session, 14181, product);
    tell(session, 14186, node);
    tell(session, 14182, signedOn);
    tell(session, 14185, result);
    tell(session, 14188, 1);
    tell(session, 14189, 0);
    tell(session, 14190, result.failed() ? 1 : 0);
    tell(session, 14192, 0, 0, 0, seconds / 3600, seconds / 60 % 60, seconds % 60);
    if (result.ok())
        tell(session, 14307, machine_, activity(), node, signedOn, product);
    else
        tell(session, 14308, machine_, result, activity(), node, signedOn, product);
}

}  // namespace zar
