#include "restore/restore_monitor.h"

#include "base/codes.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "platform/volumes/silent_mounts.h"

namespace zar {

void QzcRestoreMonitor::Monitor() {
    SilentMounts silent;
    for (std::uint64_t seen = 0;;) {
        controller_.waitForChange(seen, controller_.run_.tick);
        silent.end();
        if (threadStopRequested()) controller_.setAbortFlag();
        if (const Rc rc = HandleQueue(); rc.failed()) {
            controller_.setRunRc(rc);
            controller_.setAbortFlag();
        }
        if (controller_.isAborted()) controller_.dropRequests();
        if (controller_.hasWork()) {
            if (controller_.consumers() > 0 || controller_.startConsumer()) continue;
            controller_.setRunRc(rc::noMemory);
            controller_.setAbortFlag();
            controller_.dropRequests();
        }
        if (!controller_.shutdownMark_ && !controller_.isAborted()) continue;
        // What the last consumer has just told may be more work for it.
        if (controller_.monQueue_->count() > 0) continue;
        if (controller_.consumers() == 0) return;
        controller_.stopConsumers();
    }
}

Rc QzcRestoreMonitor::HandleQueue() {
    while (true) {
        zar::QueueEntry<restMonEntry> entry = controller_.monQueue_->flushing();
        if (!entry.hasValue()) return {};
        pendingSessionsA_ += entry->addSessionsA;
        pendingSessionsB_ += entry->addSessionsB;
        if (controller_.isAborted()) continue;
        if (const Rc rc = entry->endRequest ? endRequest(*entry) : offer(*entry); rc.failed()) return rc;
    }
}

// The server hears of the end once, when the last session has done its part.
Rc QzcRestoreMonitor::endRequest(restMonEntry& entry) {
    --numRequests_;
    needRequest_ |= entry.spec->noQryRestore;
    if (finishRc_.number() <= 0 && entry.retCode.number() < 0) firstEntry_ = true;
    finishRc_ = controller_.getRunRc();
    ZAR_TRACE(TR_RESTORE, "HandleQueue: numOfRequests = %d\n", numRequests_);
    return needRequest_ && numRequests_ < 1 ? QueueEntry(entry) : rc::success;
}

Rc QzcRestoreMonitor::offer(restMonEntry& entry) {
    if (firstEntry_) {
        firstEntry_ = false;
        if (!entry.additional) return {};
        ++maxSessions_;
        return addSession(entry);
    }
    while ((pendingSessionsA_ > 0 || pendingSessionsB_ > 0) && numRequests_ < maxSessions_) {
        if (const Rc rc = addSession(entry); rc.failed()) return rc;
        --(pendingSessionsB_ > 0 ? pendingSessionsB_ : pendingSessionsA_);
    }
    return {};
}

Rc QzcRestoreMonitor::addSession(const restMonEntry& entry) {
    using namespace std::chrono;
    if (testFlag(TEST_RESTORESESSDELAY)) {
        const auto due = lastQueued_ + seconds(testFlagNumber(TEST_RESTORESESSDELAY));
        for (std::uint64_t seen = 0; steady_clock::now() < due && !controller_.isAborted();)
            controller_.waitForChange(seen, duration_cast<milliseconds>(due - steady_clock::now()));
    }
    if (!controller_.startConsumer()) return rc::limitReached;
    ++numRequests_;
    lastQueued_ = steady_clock::now();
    return QueueEntry(entry);
}

Rc QzcRestoreMonitor::QueueEntry(const restMonEntry& entry) {
    return controller_.queue({.spec = entry.spec,
                              .done = LastOfUnit::yes,
                              .byMonitor = true,
                              .endRequest = entry.endRequest,
                              .finishRc = finishRc_});
}

}  // namespace zar
