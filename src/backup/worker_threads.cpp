// The threads of a run, each with the worker that it is for.
#include <new>

#include "backup/backup_controller.h"
#include "backup/performance_monitor.h"
#include "backup/request_completion.h"
#include "backup/transactions/transaction_consumer.h"
#include "backup/transactions/transaction_producer.h"

namespace zar {

// The list node is allocated before the thread begins, and splice moves it without allocating or
// changing its address, so a thread that runs can't be lost for lack of memory. When the start
// fails, the node goes with the local list and threads_ stays as it was.
template <class Routine>
Rc QzcBackupController::startThread(std::u16string_view name, Routine routine) try {
    std::list<ManagedThread> started(1);
    if (const Rc rc = BeginNamedThread(started.front(), name, std::move(routine)); rc.failed()) return rc;
    const Lock lock(mutex_);
    threads_.splice(threads_.end(), started);
    return {};
} catch (const std::bad_alloc&) {  // nothing has begun
    return rc::noMemory;
}

Rc QzcBackupController::startMonitor() {
    return startThread(u"B/A Performance", [this] {
        // The flag is set only after Monitor() has returned, and before the two wake-ups, so that
        // whoever they wake finds it set.
        QzcBaPerformanceMonitor(*this).Monitor();
        finished_ = true;
        changed();
        status_->wakeUp();
    });
}

bool QzcBackupController::startProducer() {
    {
        // Counted before the thread exists, and taken back below if it doesn't start. The lock
        // ends with this block because startThread takes mutex_ itself.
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

bool QzcBackupController::startConsumer(const TxnSlotPtr& slot, std::shared_ptr<SessionObject> beside,
                                        bool share) {
    // Announced before the start, so each way to end up without a consumer has to call
    // consumerNotStarted: the thread when construction runs out of memory, this function when no
    // thread began. In the first case the caller still gets true.
    txnQueues_.consumerStarting(*slot);
    const Rc rc = startThread(u"B/A Txn Consumer", [this, slot, beside = std::move(beside), share] {
        std::optional<QzcTxnConsumer> consumer;
        try {
            consumer.emplace(*this, slot, beside, share);
        } catch (const std::bad_alloc&) {
            lacksMemory();
            return txnQueues_.consumerNotStarted(*slot);
        }
        consumer->Run();
    });
    if (rc.failed()) txnQueues_.consumerNotStarted(*slot);
    return rc.ok();
}

// What nobody sends any more ends, too.
void QzcBackupController::finishLitter(txnQueueSlot& slot) {
    while (true) {
        QueueEntry<txnSpecPtr> entry = slot.queue.flushing();
        if (entry.isNone()) return;
        // A stop entry is taken out and dropped, as there is no transaction in it to finish.
        if (!entry.isStop()) finishUnsent(std::move(*entry));
    }
}

void QzcBackupController::dropStored() {
    std::vector<funcSpecPtr> stored;
    {
        const Lock lock(mutex_);
        // The swap empties stored_ under the lock; the requests are then finished without holding
        // mutex_.
        stored.swap(stored_);
    }
    for (const funcSpecPtr& request : stored) finishUnsent(transactionOf(request));
}

// Takes a tasklet just for this call, to put the transaction through the usual post-processing
// with runEnded as its result.
void QzcBackupController::finishUnsent(txnSpecPtr spec) {
    txnConCtx ctx(*this, status_->ccAddTasklet(run_.session));
    tlPostProcessTxnSpec(ctx, std::move(spec), rc::runEnded);
    status_->ccDeleteTasklet(ctx.tasklet);
}

}  // namespace zar
