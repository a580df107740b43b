/*
 * Frames a piece of work with log events: one before it, one for its success or failure after it,
 * and the work's own result is handed back unchanged.
 */
#include "vm/mount/mount_entries.h"

#include <optional>

#include "session/conversation/server_events.h"
#include "session/session.h"
#include "vm/mount/codes.h"

namespace zar {

Rc vmVddkFileLevelRestoreVM(SessionObject* session, std::u16string_view machine, const MachineEvents& events,
                            const std::function<Rc()>& work) {
    std::u16string node, dataMover;
    const auto tell = [&](MessageNumber event, std::uint8_t to) {
        // Held until the event is logged, but not while the work runs.
        std::optional<SessionLock> lock;
        if (session) {
            lock.emplace(*session);
            node = session->attr.names.node();
            dataMover = session->attr.names.authorizingNode();
        }
        (void)cuLogEvent(to, session, event, machine, node, dataMover, u"VMware");
    };
    tell(events.begins, eventTo::server);
    const Rc rc = work();
    // Told in addition to the failure, which follows.
    if (rc == rc::agentMissing || rc == rc::shellMissing) tell(14450, eventTo::server | eventTo::machineLog);
    if (rc.failed())
        tell(events.fails, eventTo::server | eventTo::machineLog);
    else
        tell(events.ends, eventTo::server);
    return rc;
}

}  // namespace zar
