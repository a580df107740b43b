// The monitor of a run: it brings in producers and consumers where work waits, sends them
// away where they wait for work, and ends the run when nothing is left. Nobody else does.
#include <algorithm>
#include <chrono>
#include <cstdint>
#include <map>
#include <new>
#include <optional>

#include "backup/backup_controller.h"
#include "backup/backup_kind.h"
#include "base/trace/trace.h"
#include "platform/volumes/silent_mounts.h"

namespace zar {
namespace {

std::int32_t milliseconds(std::chrono::seconds time) {
    return static_cast<std::int32_t>(std::chrono::milliseconds(time).count());
}

template <class Queue>
std::uint64_t headOf(Queue& queue) {
    const auto head = queue.peek();
    return head.kind == Queue::Head::Kind::value ? head.number + 1 : 0;
}

constexpr std::int32_t roomOfConsumer = 1;  // transactions: each may have thousands of objects

}  // namespace

class QzcBaPerformanceMonitor {
public:
    explicit QzcBaPerformanceMonitor(QzcBackupController& controller);

    // Until the run is over.
    void Monitor();

private:
    using Clock = std::chrono::steady_clock;

    // The first entry of a queue, and since when it has been that.
    struct Head {
        std::uint64_t number = 0;  // 0: there is none
        Clock::time_point since;
    };

    bool isOver();
    void keepGoing();
    bool isStuck(auto& queue, Head& head) const;
    void bringIn();
    void startConsumer(const TxnSlotPtr& slot);
    void evaluate();
    void evaluate(const TxnSlotPtr& slot);
    void evaluateRequests();

    QzcBackupController& controller_;
    const std::int32_t consumerThreshold_;  // milliseconds that consumers may wait
    std::int32_t producerThreshold_;        // below 0: that producers may; each retired consumer lowers it
    const std::chrono::milliseconds interval_;
    const std::chrono::milliseconds patience_;  // with work that nobody takes
    std::map<const txnQueueSlot*, Head> heads_;
    Head request_;
};

QzcBaPerformanceMonitor::QzcBaPerformanceMonitor(QzcBackupController& controller)
    : controller_(controller),
      consumerThreshold_(milliseconds(controller.limits_.time)),
      producerThreshold_(-consumerThreshold_),
      interval_(controller.run_.tick * std::max<std::int64_t>(controller.limits_.time.count() / 5, 1)),
      patience_(std::max(controller.run_.tick / 40, std::chrono::milliseconds(1))) {}

void QzcBaPerformanceMonitor::Monitor() {
    Clock::time_point next = Clock::now() + interval_;
    std::optional<SilentMounts> silent;
    while (!isOver()) {
        try {
            if (!silent) silent.emplace();
            silent->end();
            keepGoing();
            controller_.waitForChange(std::min(next, Clock::now() + patience_));
            bringIn();
            if (Clock::now() < next) continue;
            evaluate();
            next = Clock::now() + interval_;
        } catch (const std::bad_alloc&) {  // all wait for the monitor: it looks again
            controller_.waitForChange(Clock::now() + patience_);
        }
    }
}

bool QzcBaPerformanceMonitor::isOver() {
    return controller_.allRequestsDone() && controller_.producers() == 0 &&
           controller_.txnQueues_.allConsumers() == 0;
}

// Nobody waits for what does not come.
void QzcBaPerformanceMonitor::keepGoing() {
    if (controller_.status_->ccGetAbortFlag()) controller_.bacAbortRun();
    controller_.dispatch();
    if (controller_.bacIsAborted()) controller_.dropStored();
    if (controller_.allRequestsTaken()) {
        for (std::size_t stops = controller_.baSpecQ_.count(); stops < controller_.producers(); ++stops)
            (void)controller_.baSpecQ_.insertStop();
    } else if (controller_.producers() == 0 && controller_.waitingRequests_ > 0) {
        if (controller_.bacIsAborted() || !controller_.startProducer()) {
            controller_.bacAbortRun();
            controller_.dropRequests();
        }
    }
    // The last consumer does it, and one that was on its way then may not have come.
    if (controller_.txnQueues_.allConsumers() == 0 && controller_.allRequestsTaken() &&
        controller_.hasStored())
        (void)controller_.startConsumer(controller_.txnQueues_.slots().front(), controller_.run_.session,
                                        true);
    for (const TxnSlotPtr& slot : controller_.txnQueues_.slots()) {
        if (!controller_.txnQueues_.isForsaken(*slot)) continue;
        if (!controller_.bacIsAborted() &&
            (controller_.startConsumer(slot, controller_.run_.session, true) ||
             controller_.txnQueues_.allConsumers() > 0))  // whose thread will be free again
            continue;
        controller_.bacAbortRun();
        controller_.finishLitter(*slot);
    }
}

// Work has waited for somebody to take it, or there was always more than could be taken.
bool QzcBaPerformanceMonitor::isStuck(auto& queue, Head& head) const {
    const std::uint64_t number = headOf(queue);
    const Clock::time_point now = Clock::now();
    const bool isFull = queue.count() > queue.getMaxEntries();
    if (number != head.number && !(isFull && head.number != 0)) head.since = now;
    head.number = number;
    if (number == 0 || now - head.since < patience_) return false;
    head.since = now;
    return true;
}

// Where all are busy for long, with large files or a slow server, one more may help at once.
void QzcBaPerformanceMonitor::bringIn() {
    for (const TxnSlotPtr& slot : controller_.txnQueues_.slots())
        if (isStuck(slot->queue, heads_[slot.get()])) startConsumer(slot);
    if (isStuck(controller_.baSpecQ_, request_) && controller_.mayStartProducer())
        (void)controller_.startProducer();
}

void QzcBaPerformanceMonitor::startConsumer(const TxnSlotPtr& slot) {
    if (controller_.mayStartConsumer(*slot) &&
        controller_.startConsumer(slot, controller_.run_.session, false))
        slot->queue.changeMaxEntries(roomOfConsumer);
}

void QzcBaPerformanceMonitor::evaluate() {
    backupKinds().keepAlive();
    for (const TxnSlotPtr& slot : controller_.txnQueues_.slots()) evaluate(slot);
    evaluateRequests();
}

void QzcBaPerformanceMonitor::evaluate(const TxnSlotPtr& slot) {
    TxnQueue& queue = slot->queue;
    TransactionQueues& queues = controller_.txnQueues_;
    const std::int32_t waited = queue.getWaitTime();
    ZAR_TRACE(TR_THREAD, "Txn queue (%p) wait time is: %d, consumer threshold: %d, producer threshold: %d.",
              &queue, waited, consumerThreshold_, producerThreshold_);

    if (waited < producerThreshold_) {
        if (headOf(queue) != 0) startConsumer(slot);
        queue.changeWaitTime(-waited);
    } else if (waited > consumerThreshold_ && queues.producers(*slot) > 0 && queues.retireConsumer(*slot)) {
        queue.changeMaxEntries(-roomOfConsumer);
        producerThreshold_ -= static_cast<std::int32_t>(interval_.count());
        queue.changeWaitTime(-waited);
    } else {
        queue.changeWaitTime(-(waited / 8));
    }
}

void QzcBaPerformanceMonitor::evaluateRequests() {
    auto& queue = controller_.baSpecQ_;
    const std::int32_t waited = queue.getWaitTime();
    if (headOf(queue) != 0) {
        queue.changeWaitTime(-waited);
    } else if (waited > consumerThreshold_ && controller_.retireProducer()) {
        queue.changeWaitTime(-waited);
    } else {
        queue.changeWaitTime(-(waited / 8));
    }
}

Rc QzcBackupController::startMonitor() {
    return startThread(u"B/A Performance", [this] {
        QzcBaPerformanceMonitor(*this).Monitor();
        finished_ = true;
        changed();
        status_->wakeUp();
    });
}

}  // namespace zar
