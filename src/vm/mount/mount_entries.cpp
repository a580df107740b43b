#include "vm/mount/mount_entries.h"

#include "session/conversation/server_events.h"
#include "session/session.h"

namespace zar {

Rc vmVddkFileLevelRestoreVM(SessionObject& session, std::u16string_view machine, const MountEvents& events,
                            const std::function<Rc()>& work) {
    const auto tell = [&](MessageNumber event) {
        const SessionLock lock(session);
        (void)cuLogEvent(eventTo::server, &session, event, machine, session.attr.names.node());
    };
    tell(events.begins);
    const Rc rc = work();
    tell(rc.failed() ? events.fails : events.ends);
    return rc;
}

}  // namespace zar
