// The transaction queues of a run, with those who feed and empty each. A producer
// gets a queue of its own while there are less than 50.
//
// A queue ends by its state, not by counted tokens: when its last producer has
// left, one stop entry goes round. Each consumer that takes it asks mayLeave(),
// which hands it on to the others. A stale stop entry ends nobody.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "backup/transactions/transaction_spec.h"

namespace zar {

class txnQueueSlot {
public:
    txnQueueSlot() { queue.changeMaxEntries(depth - static_cast<std::int32_t>(TxnQueue::defaultMaxEntries)); }

    TxnQueue queue;

private:
    friend class TransactionQueues;
    static constexpr std::int32_t depth = 1;  // a producer waits while there are more transactions

    std::uint32_t producers = 0;  // and consumers of other queues that pass their transactions here
    std::uint32_t consumers = 0;
    std::uint32_t starting = 0;  // consumers on their way
    std::uint32_t retiring = 0;  // consumers that are to leave before the end
    bool passesOn = false;       // its consumer gives everything to another queue
    bool parked = false;         // waits for a consumer of another queue
};
using TxnSlotPtr = std::shared_ptr<txnQueueSlot>;

// For the txnList of a producer.
inline std::shared_ptr<TxnQueue> queueOf(const TxnSlotPtr& slot) {
    return {slot, &slot->queue};
}

class TransactionQueues {
public:
    static constexpr std::size_t mostQueues = 50;

    // `changed` is called, without a lock, when somebody has left.
    explicit TransactionQueues(std::size_t most, std::function<void()> changed = {})
        : most_(most), changed_(std::move(changed)) {}

    // --- Producers ---

    // `isNew` asks for its first consumer. Null when all queues are taken and none can be shared.
    TxnSlotPtr addProducer(bool& isNew);
    void producerLeft(txnQueueSlot& slot);

    // --- Consumers ---

    void consumerStarting(txnQueueSlot& slot);
    void consumerNotStarted(txnQueueSlot& slot);
    void consumerStarted(txnQueueSlot& slot);
    // For who took a stop entry. True: the consumer has left.
    bool mayLeave(txnQueueSlot& slot);
    void consumerLeft(txnQueueSlot& slot);
    // Asks one consumer to leave; false for the only one.
    bool retireConsumer(txnQueueSlot& slot);

    // --- Transactions that a consumer can't send now ---

    // Leaves the transaction, and the queue, to the other consumers; false when there are none.
    bool giveBack(txnQueueSlot& slot, txnSpecPtr& spec);
    // Leaves them to the first consumer of another queue that has nothing left to do; false when
    // the run has no other consumer.
    bool park(const TxnSlotPtr& slot, txnSpecPtr& spec);
    // The consumer of a queue that has ended takes over a parked one; null when there is none.
    TxnSlotPtr takeParked();
    // Another queue that takes what comes out of this one; its producerLeft ends that.
    TxnSlotPtr passOn(txnQueueSlot& slot);

    // --- For the monitor ---

    std::vector<TxnSlotPtr> slots() const;
    std::uint32_t producers(const txnQueueSlot& slot) const;
    bool consumerIsStarting(const txnQueueSlot& slot) const;
    std::uint32_t allConsumers() const;  // with those on their way
    // Transactions wait, and nobody will come for them.
    bool isForsaken(txnQueueSlot& slot) const;

private:
    using Lock = std::lock_guard<std::mutex>;

    static void letGo(txnQueueSlot& slot);
    void tell() const {
        if (changed_) changed_();
    }

    const std::size_t most_;
    const std::function<void()> changed_;
    mutable std::mutex mutex_;
    std::vector<TxnSlotPtr> slots_;
};

}  // namespace zar
