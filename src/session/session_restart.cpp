// Opening a lost session again, as long as the options allow it.
#include <algorithm>

#include "base/codes.h"
#include "base/current.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/threads/threads.h"
#include "base/threads/timers.h"
#include "base/trace/trace.h"
#include "options/policy/policy_object.h"
#include "session/codes.h"
#include "session/conversation/server_questions.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/sign_on/connecting.h"
#include "session/sign_on/proxy_nodes.h"
#include "session/transport/stuck_lines.h"
#include "settings/client_options.h"
#include "wire/codes.h"

namespace zar {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr std::int32_t withoutEnd = 9999;  // minutes

bool isServerInitiated() {
    const ConnectionProvider* provider = current<ConnectionProvider>();
    return provider && provider->serverInitiated();
}

std::u16string timeText(Clock::duration left) {
    const auto seconds = std::chrono::ceil<std::chrono::seconds>(left).count();
    const HoursMinutesSeconds hms = dsSecondsToHMS(static_cast<double>(seconds));
    return formatText(u"%02d:%02d:%02d", hms.hours, hms.minutes, hms.seconds);
}

class Restart {
public:
    Restart(SessionObject& session, const RestartNotify& notify, const RestartTimes& times)
        : session_(session), notify_(notify), times_(times) {}

    // Calls one try after the other until it is over; `timeIsOver` may find another way then.
    Rc run(const std::function<Rc()>& tryOnce, bool atOnce, const std::function<bool()>& timeIsOver = {}) {
        if (times_.duration == 0ms || isServerInitiated()) return rc::noRestart;
        if (Rc rc = tell(RestartEvent::begins); rc.failed()) return rc;
        ZAR_TRACE(TR_SESSION, "%s\n", nlMsgText(1809));
        const Clock::time_point end = Clock::now() + times_.duration;
        Rc rc;
        while (true) {
            if (!std::exchange(atOnce, false))
                if (Rc stopped = wait(); stopped.failed()) return stopped;
            rc = tryOnce();
            if (!isCommFailure(rc)) break;
            if (times_.endless || Clock::now() < end) continue;
            if (!timeIsOver || !timeIsOver()) break;
        }
        return finish(rc);
    }

private:
    Rc tell(RestartEvent event, std::u16string_view timeLeft = {}) {
        return notify_ ? notify_(session_, event, timeLeft) : Rc();
    }

    Rc wait() {
        const Clock::time_point next = Clock::now() + std::max(times_.interval, 50ms);
        for (auto left = next - Clock::now(); left > 0s; left = next - Clock::now()) {
            if (Rc rc = tell(RestartEvent::waiting, timeText(left)); rc.failed()) return rc;
            const auto pause =
                std::chrono::ceil<std::chrono::milliseconds>(std::min<Clock::duration>(left, 1s));
            if (Rc rc = psThreadDelay(pause); rc.failed()) return rc;
        }
        return {};
    }

    Rc finish(Rc rc) {
        if (rc.ok() && std::exchange(session_.attr.toldToReconnect, false)) {
            (void)tell(RestartEvent::toldToReconnect);
            (void)session_.close();
            return rc::reconnectOrdered;
        }
        (void)tell(rc.ok() ? RestartEvent::succeeded : RestartEvent::failed);
        ZAR_TRACE(TR_SESSION, "%s\n", rc.ok() ? nlMsgText(1810) : nlMsgText(1811));
        if (rc.ok()) ++session_.attr.reopenCount;
        return isCommFailure(rc) ? rc::noRestart : rc;
    }

    SessionObject& session_;
    const RestartNotify& notify_;
    const RestartTimes times_;
};

Rc signOnAgain(SessionObject& session, bool asProxy) {
    (void)session.close();
    if (Rc rc = scOpenAndSignOn(session); rc.failed() && rc != rc::passwordExpires) {
        (void)session.close();
        return rc;
    }
    SessionNames& names = session.attr.names;
    if (session.attr.toldToReconnect) return {};
    if (asProxy) {
        Rc rc = cuProxyNodeBegin(session, names.asNode());
        if (rc.ok()) rc = cuProxyNodeOpResp(session);
        if (rc.failed()) return rc;
        names.proxy = true;
    }
    const auto& afterReopen = session.routines.afterReopen;
    return session.attr.sessionType == sessionType::scheduled && afterReopen ? afterReopen(session)
                                                                             : rc::success;
}

// The way through the storage agent is lost for good: one more time directly.
bool goesDirect(SessionObject& session) {
    if (session.attr.mode != SessionMode::lanFree) return false;
    (void)errorLogWrite("Error connecting through VS; Trying direct connection.\n");
    (void)session.close();
    (void)session.terminate();
    session.attr.mode = SessionMode::direct;
    session.attr.commMethod = session.options()->commMethod;
    fillStartUpFromOptions(session);
    return session.init().ok();
}

}  // namespace

RestartTimes RestartTimes::of(const clientOptions& options) {
    return {std::chrono::minutes(options.commRestartDuration), options.commRestartDuration == withoutEnd,
            std::chrono::seconds(options.commRestartInterval)};
}

Rc CheckSession2(SessionObject& session, const RestartNotify& notify) {
    const Rc rc = checkSession(session);
    if (!isCommFailure(rc)) return rc;
    return Restart(session, notify, RestartTimes::of(*session.options()))
        .run([&] { return checkSession(session); }, false);
}

Rc ReopenSess(SessionObject& session, const RestartNotify& notify) {
    return ReopenSess(session, notify, RestartTimes::of(*session.options()));
}

Rc ReopenSess(SessionObject& session, const RestartNotify& notify, const RestartTimes& times) {
    const StuckLines* const lines = current<StuckLines>();
    if (lines && !times.endless && times.duration > 0ms && lines->lasting() >= times.duration)
        return rc::noRestart;
    const bool asProxy = std::exchange(session.attr.names.proxy, false);
    const bool queries = session.policy->queryEnabled();
    session.policy->psqDisableQuery();
    const Rc rc =
        Restart(session, notify, times)
            .run([&] { return signOnAgain(session, asProxy); }, true, [&] { return goesDirect(session); });
    if (queries) session.policy->psqEnableQuery();
    if (asProxy && !session.attr.names.proxy) session.attr.names.asNodePending = true;
    return rc;
}

// --- SessionKeeper ---

Rc SessionKeeper::run(const std::function<Rc()>& work) {
    // Work that ends the session each time would trouble the server for ever.
    constexpr int mostRestarts = 20;
    const SessionLock lock(*session_);
    Rc rc = work();
    for (int restarts = 0; isCommFailure(rc); ++restarts) {
        if (restarts == mostRestarts && !RestartTimes::of(*session_->options()).endless) break;
        const Rc reopened = ReopenSess(*session_, notify_);
        if (reopened == rc::noRestart) return rc;
        if (reopened.failed()) return reopened;
        rc = work();
    }
    return rc;
}

Rc SessionKeeper::ping() {
    return run([this] { return cuPing(*session_); });
}

Rc SessionKeeper::keepAlive() {
    if (++calls_ < callsBetweenPings) return {};
    calls_ = 0;
    const auto now = std::chrono::steady_clock::now();
    if (now < nextPing_) return {};
    nextPing_ = now + std::chrono::seconds(1);
    const SessionLock lock(*session_, std::try_to_lock);
    return lock.held() ? ping() : rc::success;
}

}  // namespace zar
