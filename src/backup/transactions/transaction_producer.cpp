// A producer thread: it takes units of work from the controller, walks them and fills its
// transaction queue.
#include <algorithm>
#include <memory>
#include <new>

#include "backup/backup_controller.h"
#include "backup/backup_kind.h"
#include "backup/request_handler.h"
#include "backup/transactions/named_twice.h"
#include "backup/transactions/producer_context.h"
#include "base/codes.h"
#include "base/trace/trace.h"

namespace zar {

class QzcTxnProducer {
public:
    explicit QzcTxnProducer(QzcBackupController& controller) : controller_(controller) {}

    // Until there are no more requests. What it works over is the run's session or its own.
    void Run();

private:
    Rc begin(TxnSlotPtr& slot);
    void work(const TxnSlotPtr& slot);
    Rc openSession();
    void HandleQueue(baProducerCtx& ctx);
    void handle(baProducerCtx& ctx, std::shared_ptr<baSpec> spec);

    QzcBackupController& controller_;
    std::shared_ptr<SessionObject> session_;
};

// Whatever becomes of it, nobody waits for a producer that is gone.
void QzcTxnProducer::Run() {
    ZAR_TRACE(TR_THREAD, "====> Producer Thread (%p) created", this);
    TxnSlotPtr slot;
    const Rc rc = begin(slot);
    controller_.producerStarted();
    if (rc.ok())
        work(slot);
    else
        ZAR_TRACE(TR_THREAD, "A producer could not start: rc = %d", rc);
    if (slot) controller_.txnQueues_.producerLeft(*slot);
    session_.reset();
    controller_.producerLeft(rc);
    ZAR_TRACE(TR_THREAD, "====> Producer Thread (%p) destroyed", this);
}

Rc QzcTxnProducer::begin(TxnSlotPtr& slot) try {
    if (const Rc rc = openSession(); rc.failed()) return rc;
    bool isNew = false;
    slot = controller_.txnQueues_.addProducer(isNew);
    if (!slot) return rc::limitReached;
    const bool shares = !controller_.run_.consumersOwnSession;
    return isNew && !controller_.startConsumer(slot, session_, shares) ? rc::systemError : rc::success;
} catch (const std::bad_alloc&) {
    return rc::noMemory;
}

void QzcTxnProducer::work(const TxnSlotPtr& slot) try {
    const std::shared_ptr<QzcTaskletStatus> tasklet = controller_.status_->ccAddTasklet(session_);
    {
        baProducerCtx ctx(controller_, session_, tasklet);
        ctx.list.tlSetTxnQueue(queueOf(slot));
        HandleQueue(ctx);
    }
    controller_.status_->ccDeleteTasklet(tasklet);
} catch (const std::bad_alloc&) {
    controller_.lacksMemory();
}

Rc QzcTxnProducer::openSession() {
    session_ = controller_.sessionForProducer();
    if (session_) return {};
    const Rc rc = controller_.openOwnSession(session_);
    if (session_) return {};
    // Without a session of its own the first producer works over the caller's.
    if (!controller_.isOnlyProducer()) return rc.failed() ? rc : rc::limitReached;
    session_ = controller_.run_.session;
    return {};
}

void QzcTxnProducer::HandleQueue(baProducerCtx& ctx) {
    while (true) {
        QueueEntry<std::shared_ptr<baSpec>> entry;
        if (controller_.baSpecQ_.get(entry).failed()) {  // the thread is asked to stop
            return;
        }
        if (entry.isStop()) {
            if (controller_.producerMayLeave()) return;
            continue;
        }
        // Who ends while this one begins leaves what it has read: something may move between both.
        const std::uint32_t number = (*entry)->specId;
        const auto* const twice = (*entry)->extras.find<NamedTwice>();
        const bool compares = twice && (*entry)->opType == RequestType::incremental;
        const std::shared_ptr<ReadTogether> together = compares ? twice->read : nullptr;
        if (together) together->begin(number);
        --controller_.waitingRequests_;
        if (!controller_.bacIsAborted()) handle(ctx, std::move(*entry));
        if (together) together->leave(number);
    }
}

void QzcTxnProducer::handle(baProducerCtx& ctx, std::shared_ptr<baSpec> spec) {
    if (std::ranges::any_of(backupKinds().steps, &RequestStep::wantsAllRequests))
        controller_.waitForAllRequests();
    const Rc rc = baRequestHandler(ctx, spec);
    ZAR_TRACE(TR_THREAD, "Producer: request %u ended with rc: %d", spec->specId, rc);
    if (rc.ok()) return;
    controller_.bacSetRunRc(rc, spec->fileSpec);
    controller_.bacAbortRun();
}

bool QzcBackupController::startProducer() {
    {
        const Lock lock(mutex_);
        ++producers_;
        producerStarting_ = true;
    }
    if (startThread(u"B/A Txn Producer", [this] { QzcTxnProducer(*this).Run(); }).ok()) return true;
    const Lock lock(mutex_);
    --producers_;
    producerStarting_ = false;
    return false;
}

}  // namespace zar
