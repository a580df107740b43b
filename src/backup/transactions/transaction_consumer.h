// A consumer thread: it takes transactions from one queue and has them sent and committed
// over a session, its own or one that it shares with the queue's producer.
#pragma once

#include <memory>
#include <optional>

#include "backup/backup_controller.h"
#include "backup/transactions/consumer_context.h"
#include "backup/transactions/transaction_queues.h"
#include "session/session_lock.h"

namespace zar {

class QzcTxnConsumer {
public:
    // `beside` is the session of the queue's producer, to be shared or for want of another.
    QzcTxnConsumer(QzcBackupController& controller, TxnSlotPtr slot, std::shared_ptr<SessionObject> beside,
                   bool share);
    ~QzcTxnConsumer();
    QzcTxnConsumer(const QzcTxnConsumer&) = delete;
    QzcTxnConsumer& operator=(const QzcTxnConsumer&) = delete;

    // Until its queue has ended, and those that it took over. The last one of the run then tells the server
    // what is gone.
    void Run();

private:
    using Entry = QueueEntry<txnSpecPtr>;
    enum class Next {
        goOn,
        queueEnded,
        others,  // others take over
        stop,    // the thread is asked to
    };

    Next HandleQueue();
    Next handleNext();
    Rc nextEntry(Entry& entry, std::optional<SessionLock>& lock);
    Next handle(txnSpecPtr spec, std::optional<SessionLock>& lock);
    void send(txnSpec& spec);
    Next HandleRcPrivFlush(txnSpecPtr spec, std::optional<SessionLock>& lock);
    std::optional<Next> leaveToOthers(txnSpecPtr& spec, std::optional<SessionLock>& lock);
    Next passOn(txnSpecPtr spec);
    void fail(txnSpecPtr spec);
    void finishUnsent(txnSpecPtr spec);

    void giveUp(const funcSpecPtr& request);
    txnSpecPtr nextGone(const funcSpecPtr& request) noexcept;

    Rc openSession();
    bool renewSession(std::optional<SessionLock>& lock);

    QzcBackupController& controller_;
    TransactionQueues& queues_;
    TxnSlotPtr slot_;
    TxnSlotPtr passesTo_;  // takes everything that comes out of slot_
    const std::shared_ptr<SessionObject> beside_;
    const bool share_;
    txnConCtx ctx_;
};

}  // namespace zar
