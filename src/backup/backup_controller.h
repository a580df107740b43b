// QzcBackupController runs one backup or archive: it takes the units of work, keeps
// producers (walks), consumers (sending) and a monitor at work on them, and ends when all
// is done.
//
//     QzcBackupController controller;
//     controller.bacSetStatusOutput(&output, {});
//     if (Rc rc = controller.bacInit({.session = session}); rc.failed()) return rc;
//     for each operand: rc = controller.bacRequestHandler(spec);
//     controller.bacSetAllRequestsIn();  // nothing else does, and the run waits for it
//     return controller.bacWaitTillComplete();
//
// Who feeds work for long calls bacWaitTillComplete now and then: until all requests are in
// it makes one pass over the news of the workers. Destroying the controller ends the run.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <new>
#include <optional>
#include <vector>

#include "backup/backup_spec.h"
#include "backup/request_dispatcher.h"
#include "backup/resource_utilization.h"
#include "backup/sending/consumer_dedup.h"
#include "backup/sending/subfile_stage.h"
#include "backup/transactions/transaction_queues.h"
#include "backup/transactions/unread_files.h"
#include "base/codes.h"
#include "base/threads/fifo_queue.h"
#include "base/threads/thread_manager.h"
#include "session/session_functions.h"
#include "status/task_status.h"

namespace zar {

class SessionObject;

std::int32_t resourcesInForce();  // RESOURCEUTILIZATION

class QzcBackupController {
public:
    struct Run {
        std::shared_ptr<SessionObject> session;     // signed on; the caller's
        std::shared_ptr<SessionObject> sharedSess;  // producers work over it; none: each opens its own
        RunKind kind = RunKind::incremental;
        std::int32_t resourceUtil = resourcesInForce();
        bool consumersOwnSession = false;  // also the first one of a queue
        bool oneProducer = false;
        bool noMoreConsumers = false;  // than one for each queue: objects of a queue stay together
        DispatchRules* dispatch =
            nullptr;  // requests begin as it allows, once all are in; it outlives the run
        std::chrono::milliseconds tick{1000};  // the longest that the monitor sleeps
    };

    QzcBackupController();
    ~QzcBackupController();
    QzcBackupController(const QzcBackupController&) = delete;
    QzcBackupController& operator=(const QzcBackupController&) = delete;

    // --- The embedding program; one thread ---

    // Before bacInit. The output outlives the controller.
    void bacSetStatusOutput(QzcStatusOutput* output, QzcTaskStatus::Shows shows);
    // Once. After a failure there is no run.
    Rc bacInit(const Run& run);
    // Queues a copy. A snapshot that could not be prepared is its result, and the request is
    // queued all the same.
    Rc bacRequestHandler(baSpec& spec);
    void bacSetAllRequestsIn();
    // The run's result: its first failure. One pass only until all requests are in.
    Rc bacWaitTillComplete(bool printFinalStats = true);

    // --- Everybody; any thread ---

    void bacAbortRun();
    bool bacIsAborted() const { return aborted_; }
    // Keeps the first failure.
    void bacSetRunRc(Rc rc, const fileSpec_t& fileSpec);
    Rc bacGetRunRc() const;
    fileSpec_t bacGetRunFileSpec() const;  // that goes with it
    QzcTaskStatus& bacGetTaskStatus() { return *status_; }

    // The server had none for an object: what is gone stays there.
    void lacksRoom() { lacksRoom_ = true; }
    // All that is new of the request is stored. True: it ends later, with what it gives up (GoneObjects).
    bool waitsForOthers(const funcSpecPtr& request);
    // No request waits for a producer. One that is being completed may still bring another.
    bool allRequestsTaken() const { return (allRequestsIn_ || aborted_) && waitingRequests_ == 0; }
    // For its producer, until all that it has queued is; who stored some says so.
    void waitTillStored(const funcSpecInfo& request);
    void storedSome(const funcSpecInfo& request);

    // A session for questions alone, beside those that the options allow. Null when it can't be
    // had, or when there shall be only one. The server hears which session it asks for, if for one.
    std::shared_ptr<SessionObject> openQuestionSession(const SessionObject* parent = nullptr);

    // For a consumer with this session; null: its objects go whole.
    std::unique_ptr<ConsumerDedup> dedupFor(SessionObject& session);
    RunSubfile subfile;
    UnreadFiles unread;  // in the whole run

private:
    friend class QzcTxnProducer;
    friend class QzcTxnConsumer;
    friend class QzcBaPerformanceMonitor;
    using SpecQueue = FifoQueue<std::shared_ptr<baSpec>>;
    using Lock = std::unique_lock<std::mutex>;

    // --- For the workers ---

    // Signed on like the caller's, when the limits allow one more; null when not.
    Rc openOwnSession(std::shared_ptr<SessionObject>& session);
    std::shared_ptr<SessionObject> sessionForProducer();  // to share; null: one of its own
    // `beside` is the session of the queue's producer: shared, or used when no other can be had.
    bool startConsumer(const TxnSlotPtr& slot, std::shared_ptr<SessionObject> beside, bool share);

    void producerStarted();
    bool isOnlyProducer() const;
    bool producerMayLeave();  // for who took a stop entry
    void producerLeft(Rc rc);
    void workerInError() { workerInError_ = true; }  // no further ones are started
    void lacksMemory();  // the run ends, and nobody waits for what that worker had

    void waitForAllRequests();
    // Queues the request of a transaction anew that can't be done now (`why`), where the run's rules allow
    // it. Else false, with the result that it gets.
    bool triesLater(funcSpecInfo& funcSpec, Rc& why);

    // Requests that waited for others, once nothing new is on its way in the whole run.
    std::vector<funcSpecPtr> takeStored();
    bool hasStored() const;
    void dropStored();

    void open(const std::shared_ptr<baSpec>& request);

    // --- For the monitor ---

    void dispatch();

    bool allRequestsDone() const { return (allRequestsIn_ || aborted_) && openRequests_ == 0; }
    std::uint32_t producers() const;
    bool mayStartProducer() const;
    bool startProducer();
    bool retireProducer();
    bool mayStartConsumer(const txnQueueSlot& slot) const;
    void waitForChange(std::chrono::steady_clock::time_point until);
    void dropRequests();
    void finishLitter(txnQueueSlot& slot);  // transactions that nobody will send
    void finishUnsent(txnSpecPtr spec);

    void changed();
    bool mayStartWorker() const;
    Rc startMonitor();
    Rc startThread(std::u16string_view name, auto routine);
    void joinThreads();

    Run run_;
    RunLimits limits_{2, 1, std::chrono::seconds(45)};
    std::uint32_t maxProducers_ = 1;
    std::optional<SessionOpenInfo> openInfo_;
    QzcStatusOutput* output_ = nullptr;
    QzcTaskStatus::Shows shows_;
    std::unique_ptr<QzcTaskStatus> status_;

    std::optional<RequestDispatcher> dispatcher_;
    SpecQueue baSpecQ_;
    TransactionQueues txnQueues_;
    std::atomic<std::uint32_t> openRequests_{0}, waitingRequests_{0};
    std::atomic<std::uint32_t> specIdCounter_{0};

    std::atomic<bool> allRequestsIn_{false}, aborted_{false}, finished_{false}, workerInError_{false};
    std::atomic<bool> lacksRoom_{false};

    mutable std::mutex mutex_;  // guards the rest
    std::condition_variable changedCond_;
    bool changed_ = false;
    std::uint32_t producers_ = 0, retiringProducers_ = 0, producersMade_ = 0, ownSessions_ = 0;
    bool producerStarting_ = false;
    Rc runRc_;
    fileSpec_t runFileSpec_;
    std::vector<funcSpecPtr> stored_;
    std::list<ManagedThread> threads_;
    RunDedup dedup_;

    std::mutex openingSession_;  // one at a time looks at the limit and makes a session
};

Rc QzcBackupController::startThread(std::u16string_view name, auto routine) try {
    std::list<ManagedThread> started(1);
    if (const Rc rc = BeginNamedThread(started.front(), name, std::move(routine)); rc.failed()) return rc;
    const Lock lock(mutex_);
    threads_.splice(threads_.end(), started);
    return {};
} catch (const std::bad_alloc&) {  // nothing has begun
    return rc::noMemory;
}

}  // namespace zar
