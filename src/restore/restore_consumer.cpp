#include "restore/restore_consumer.h"

#include <new>
#include <utility>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "restore/codes.h"
#include "restore/restore_kind.h"
#include "session/session.h"
#include "session/session_check.h"
#include "wire/codes.h"

namespace zar {

void QzcRestoreConsumer::Run() {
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

Rc QzcRestoreConsumer::HandleQueue() {
    while (true) {
        QueueEntry<restQueueEntry> entry;
        if (controller_.conQueue_->get(entry).failed()) return {};  // the thread is asked to stop
        if (entry.isStop()) return {};
        if (!entry.hasValue()) continue;
        Rc rc = controller_.isAborted() ? rc::abortedByUser : getReady();
        if (rc.ok() && !restObj_) return controller_.giveBack(std::move(*entry));
        if (rc.ok()) rc = handle(*entry);
        if (rc == Rc(abortReason::noMatch) || rc == rc::nothingTried) {  // other requests may find something
            controller_.setRunRc(rc);
            rc = {};
        }
        controller_.entryDone();
        if (rc.failed()) return rc;
    }
}

Rc QzcRestoreConsumer::getReady() try {
    if (restObj_) return {};
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = SetupSession(session); rc.failed() || !session) return rc;
    tasklet_ = controller_.status_->ccAddTasklet(session);
    restObj_ = controller_.newRestoreObj(std::move(session), tasklet_);
    return {};
} catch (const std::bad_alloc&) {
    return rc::noMemory;
}

Rc QzcRestoreConsumer::handle(restQueueEntry& entry) try {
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

Rc QzcRestoreConsumer::finishUnit() {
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
Rc QzcRestoreConsumer::SetupSession(std::shared_ptr<SessionObject>& session) {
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

}  // namespace zar
