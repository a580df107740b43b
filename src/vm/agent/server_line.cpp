#include "vm/agent/server_line.h"

#include <chrono>

#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "session/session_check.h"
#include "session/transport/comm_object.h"
#include "vm/mover/backup_queries.h"

namespace zar {

ServerLine::~ServerLine() {
    for (std::unique_ptr<vmAPISendData>& api : idle_) (void)vmVddkQueryVMTerm(std::move(api));
}

Rc ServerLine::take(std::unique_ptr<vmAPISendData>& api) {
    const std::lock_guard lock(mutex_);
    if (idle_.empty()) return vmVddkQueryVMInit(session_, api, false, {.fromNode = node_});
    api = std::move(idle_.back());
    idle_.pop_back();
    return {};
}

Rc ServerLine::with(const std::function<Rc(vmAPISendData&)>& work) {
    for (std::chrono::milliseconds pause(100);;
         pause = std::min(2 * pause, std::chrono::milliseconds(5000))) {
        std::unique_ptr<vmAPISendData> api;
        Rc rc = take(api);
        if (rc.ok()) rc = work(*api);
        if (!isCommFailure(rc)) {
            const std::lock_guard lock(mutex_);
            if (api) idle_.push_back(std::move(api));
            return rc;
        }
        ZAR_TRACE(TR_VMRESTFILE, "ServerLine: the line broke, rc = %d\n", rc);
        (void)vmVddkQueryVMTerm(std::move(api));
        if (const Rc stopped = psThreadDelay(pause); stopped.failed()) return stopped;
    }
}

}  // namespace zar
