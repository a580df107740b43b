/*
 * Lends sessions from a shared pool to readers on several threads and repeats their work when the
 * line fails. with() takes an idle session or opens one, runs the work outside the lock, and puts
 * the session back unless a communication failure ended it. The time of the first failure is
 * shared, so all readers wait out the same period.
 */
#include "vm/agent/server_line.h"

#include <chrono>

#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "session/session.h"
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

// The time counts from the first who met it, so that later ones need not wait it out again.
bool ServerLine::isWorthWaiting() {
    const RestartTimes times = RestartTimes::of(*session_->options());
    const auto now = std::chrono::steady_clock::now();
    const std::lock_guard lock(mutex_);
    if (!brokenSince_) brokenSince_ = now;
    return times.endless || now - *brokenSince_ < times.duration;
}

Rc ServerLine::with(const std::function<Rc(vmAPISendData&)>& work) {
    // Pauses double up to a bound: 100, 200, 400, 800, 1600, 3200, then 5000 ms each time.
    for (std::chrono::milliseconds pause(100);;
         pause = std::min(2 * pause, std::chrono::milliseconds(5000))) {
        std::unique_ptr<vmAPISendData> api;
        Rc rc = take(api);
        // The work may run several times, so it must be able to begin anew.
        if (rc.ok()) rc = work(*api);
        if (!isCommFailure(rc)) {
            const std::lock_guard lock(mutex_);
            if (api) idle_.push_back(std::move(api));
            brokenSince_.reset();
            return rc;
        }
        ZAR_TRACE(TR_VMRESTFILE, "ServerLine: the line broke, rc = %d\n", rc);
        (void)vmVddkQueryVMTerm(std::move(api));
        if (!isWorthWaiting()) return rc;
        if (const Rc stopped = psThreadDelay(pause); stopped.failed()) return stopped;
    }
}

}  // namespace zar
