// The threads of a run, each with the worker that it is for.
#include <chrono>
#include <cstdint>
#include <memory>
#include <new>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "platform/volumes/silent_mounts.h"
#include "restore/codes.h"
#include "restore/request_steps.h"
#include "restore/restore_controller.h"
#include "restore/restore_kind.h"
#include "session/session.h"
#include "session/session_check.h"
#include "wire/codes.h"

namespace zar {

// Watches over a run: it ends the consumers when all requests are done, replaces the last one, and starts
// more when the server offers further sessions.
class QzcRestoreMonitor {
public:
    explicit QzcRestoreMonitor(QzcRestoreController& controller)
        : controller_(controller), maxSessions_(static_cast<std::int32_t>(controller.maxSessions_)) {}

    void Monitor() {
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

private:
    Rc HandleQueue() {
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
    Rc endRequest(restMonEntry& entry) {
        --numRequests_;
        needRequest_ |= entry.spec->noQryRestore;
        if (finishRc_.number() <= 0 && entry.retCode.number() < 0) firstEntry_ = true;
        finishRc_ = controller_.getRunRc();
        ZAR_TRACE(TR_RESTORE, "HandleQueue: numOfRequests = %d\n", numRequests_);
        return needRequest_ && numRequests_ < 1 ? QueueEntry(entry) : rc::success;
    }

    Rc offer(restMonEntry& entry) {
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

    Rc addSession(const restMonEntry& entry) {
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

    Rc QueueEntry(const restMonEntry& entry) {
        return controller_.queue({.spec = entry.spec,
                                  .done = LastOfUnit::yes,
                                  .byMonitor = true,
                                  .endRequest = entry.endRequest,
                                  .finishRc = finishRc_});
    }

    QzcRestoreController& controller_;
    std::int32_t maxSessions_;
    std::int32_t numRequests_ = 1;
    std::uint32_t pendingSessionsA_ = 0, pendingSessionsB_ = 0;
    bool needRequest_ = false;
    bool firstEntry_ = true;
    Rc finishRc_;
    std::chrono::steady_clock::time_point lastQueued_ = std::chrono::steady_clock::now();
};

// Takes requests and works them through over one session.
class QzcRestoreConsumer {
public:
    explicit QzcRestoreConsumer(QzcRestoreController& controller) : controller_(controller) {}

    void Run() {
        ZAR_TRACE(TR_RESTORE, "Run: Consumer (%p) started: going to listen to queue.\n", this);
        if (const Rc rc = HandleQueue(); rc.failed()) {
            ZAR_TRACE(TR_RESTORE, "HandleQueue: Leaving Consumer with rc: %d\n", rc);
            controller_.setRunRc(rc);
            controller_.setAbortFlag();
        }
        restObj_.reset();
        if (tasklet_) controller_.status_->ccDeleteTasklet(tasklet_);
        controller_.consumerLeft();
    }

private:
    Rc HandleQueue() {
        while (true) {
            QueueEntry<restQueueEntry> entry;
            if (controller_.conQueue_->get(entry).failed()) return {};  // the thread is asked to stop
            if (entry.isStop()) return {};
            if (!entry.hasValue()) continue;
            Rc rc = controller_.isAborted() ? rc::abortedByUser : getReady();
            if (rc.ok() && !restObj_) return controller_.giveBack(std::move(*entry));
            if (rc.ok()) rc = handle(*entry);
            if (rc == Rc(abortReason::noMatch) ||
                rc == rc::nothingTried) {  // other requests may find something
                controller_.setRunRc(rc);
                rc = {};
            }
            controller_.entryDone();
            if (rc.failed()) return rc;
        }
    }

    // Without a restore object afterwards: others have to do the work.
    Rc getReady() try {
        if (restObj_) return {};
        std::shared_ptr<SessionObject> session;
        if (const Rc rc = SetupSession(session); rc.failed() || !session) return rc;
        tasklet_ = controller_.status_->ccAddTasklet(session);
        restObj_ = controller_.newRestoreObj(std::move(session), tasklet_);
        return {};
    } catch (const std::bad_alloc&) {
        return rc::noMemory;
    }

    Rc handle(restQueueEntry& entry) try {
        const SessionLock lock(*restObj_->sessP);
        if (entry.endRequest) {
            const auto& tellServer = restoreKinds().endNoQuery;
            return tellServer ? tellServer(*restObj_, *entry.spec, entry.finishRc) : rc::systemError;
        }
        if (entry.spec) {
            const auto spec = entry.byMonitor ? std::make_shared<restoreSpec>(*entry.spec) : entry.spec;
            if (entry.byMonitor) spec->processLAN = 0;
            unit_.push_back(spec);
            if (const Rc rc = rpSetupRestSpec(*restObj_, *spec); rc.failed()) return rc;
            if (const Rc rc = rpPreRestoreProcessing(*restObj_, *spec); rc.failed()) return rc;
        }
        return entry.done == LastOfUnit::yes ? finishUnit() : rc::success;
    } catch (const std::bad_alloc&) {
        return rc::noMemory;
    }

    Rc finishUnit() {
        const std::vector<std::shared_ptr<restoreSpec>> unit = std::exchange(unit_, {});
        if (unit.empty()) return {};
        std::vector<restoreSpec*> specs;
        for (const auto& spec : unit) specs.push_back(spec.get());
        const Rc rc = ProcessRequest(*restObj_, specs);
        restObj_->list.clear();
        controller_.sysStateResult_ = restObj_->getSysStateResult();
        if (!unit.back()->noQryRestore) return rc;
        const Rc told = controller_.signalMonitor({.spec = unit.back(), .retCode = rc, .endRequest = true});
        return rc.failed() ? rc : told;
    }

    // The first consumer works over the caller's session, others have their own. One that gets none
    // leaves its work to the others while there are any.
    Rc SetupSession(std::shared_ptr<SessionObject>& session) {
        if (!controller_.takeFirstSession() && !controller_.run_.sharedOnly) {
            const Rc rc = controller_.openOwnSession(session);
            if (rc.ok()) return {};
            ZAR_TRACE(TR_RESTORE, "SetupSession: CheckSession for new session failed, rc = %d.\n", rc);
            session.reset();
            if (controller_.consumers() > 1) return {};
        }
        session = controller_.run_.session;
        if (controller_.run_.noServer) return {};
        const SessionLock lock(*session);
        return checkSession(*session);
    }

    QzcRestoreController& controller_;
    std::shared_ptr<QzcTaskletStatus> tasklet_;
    std::vector<std::shared_ptr<restoreSpec>> unit_;
    std::unique_ptr<restoreObj> restObj_;  // goes first: its list names the unit's requests
};

Rc QzcRestoreController::startThread(std::u16string_view name, auto routine) {
    ManagedThread thread;
    if (const Rc rc = BeginNamedThread(thread, name, std::move(routine)); rc.failed()) return rc;
    const Lock lock(mutex_);
    threads_.push_back(std::move(thread));
    return {};
}

Rc QzcRestoreController::startMonitor() {
    return startThread(u"Restore Monitor", [this] {
        QzcRestoreMonitor(*this).Monitor();
        finished_ = true;
        changed();
        status_->wakeUp();
    });
}

bool QzcRestoreController::startConsumer() {
    ++consumers_;
    const std::u16string_view name = firstSessionTaken_ ? u"Res/Ret Consumer" : u"1st Restore Consumer";
    if (startThread(name, [this] { QzcRestoreConsumer(*this).Run(); }).ok()) return true;
    --consumers_;
    return false;
}

}  // namespace zar
