#include "backup/performance_monitor.h"

#include <algorithm>

#include "backup/run_steps.h"
#include "base/trace.h"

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

}  // namespace

QzcBaPerformanceMonitor::QzcBaPerformanceMonitor(QzcBackupController& controller)
    : controller_(controller),
      consumerThreshold_(milliseconds(controller.limits_.time)),
      producerThreshold_(-consumerThreshold_),
      interval_(controller.run_.tick * std::max<std::int64_t>(controller.limits_.time.count() / 5, 1)) {}

void QzcBaPerformanceMonitor::Monitor() {
    Clock::time_point next = Clock::now() + interval_;
    while (!isOver()) {
        keepGoing();
        controller_.waitForChange(std::min(next, Clock::now() + controller_.run_.tick));
        if (Clock::now() < next) continue;
        evaluate();
        next = Clock::now() + interval_;
    }
}

bool QzcBaPerformanceMonitor::isOver() {
    return controller_.allRequestsDone() && controller_.producers() == 0 &&
           controller_.txnQueues_.allConsumers() == 0;
}

// Nobody waits for what does not come.
void QzcBaPerformanceMonitor::keepGoing() {
    if (controller_.status_->ccGetAbortFlag()) controller_.bacAbortRun();
    if (controller_.allRequestsTaken()) {
        for (std::size_t stops = controller_.baSpecQ_.count(); stops < controller_.producers(); ++stops)
            (void)controller_.baSpecQ_.insertStop();
    } else if (controller_.producers() == 0 && controller_.waitingRequests_ > 0) {
        if (controller_.bacIsAborted() || !controller_.startProducer()) {
            controller_.bacAbortRun();
            controller_.dropRequests();
        }
    }
    for (const TxnSlotPtr& slot : controller_.txnQueues_.slots()) {
        if (!controller_.txnQueues_.isForsaken(*slot)) continue;
        if (!controller_.bacIsAborted() && controller_.startConsumer(slot, controller_.run_.session, true))
            continue;
        controller_.bacAbortRun();
        controller_.finishLitter(*slot);
    }
}

void QzcBaPerformanceMonitor::evaluate() {
    for (ObjectFollower* follower : runSteps().followers) follower->keepAlive();
    for (const TxnSlotPtr& slot : controller_.txnQueues_.slots()) evaluate(slot);
    evaluateRequests();
}

void QzcBaPerformanceMonitor::evaluate(const TxnSlotPtr& slot) {
    constexpr std::int32_t roomOfConsumer = 3;  // transactions
    TxnQueue& queue = slot->queue;
    TransactionQueues& queues = controller_.txnQueues_;
    const std::int32_t waited = queue.getWaitTime();
    const std::uint64_t head = headOf(queue);
    Seen& seen = seen_[slot.get()];
    ZAR_TRACE(TR_THREAD, "Txn queue (%p) wait time is: %d, consumer threshold: %d, producer threshold: %d.",
              &queue, waited, consumerThreshold_, producerThreshold_);

    if (waited < producerThreshold_ || (head != 0 && head == seen.head)) {
        if (head != 0 && controller_.mayStartConsumer(*slot) &&
            controller_.startConsumer(slot, controller_.run_.session, false))
            queue.changeMaxEntries(roomOfConsumer);
        queue.changeWaitTime(-waited);
    } else if (waited > consumerThreshold_ && queues.producers(*slot) > 0 && queues.retireConsumer(*slot)) {
        queue.changeMaxEntries(-roomOfConsumer);
        producerThreshold_ -= static_cast<std::int32_t>(interval_.count());
        queue.changeWaitTime(-waited);
    } else {
        queue.changeWaitTime(-(waited / 8));
    }
    seen.head = head;
}

void QzcBaPerformanceMonitor::evaluateRequests() {
    auto& queue = controller_.baSpecQ_;
    const std::int32_t waited = queue.getWaitTime();
    const std::uint64_t head = headOf(queue);
    if (head != 0) {
        if (head == seenRequest_.head && controller_.mayStartProducer()) (void)controller_.startProducer();
        queue.changeWaitTime(-waited);
    } else if (waited > consumerThreshold_ && controller_.retireProducer()) {
        queue.changeWaitTime(-waited);
    } else {
        queue.changeWaitTime(-(waited / 8));
    }
    seenRequest_.head = head;
}

}  // namespace zar
