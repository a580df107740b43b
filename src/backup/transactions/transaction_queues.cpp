#include "backup/transactions/transaction_queues.h"

#include <algorithm>

namespace zar {

TxnSlotPtr TransactionQueues::addProducer(bool& isNew) {
    const Lock lock(mutex_);
    isNew = slots_.size() < most_;
    if (isNew) slots_.push_back(std::make_shared<txnQueueSlot>());
    // The least busy one is shared. One without producers is about to end.
    TxnSlotPtr found = isNew ? slots_.back() : nullptr;
    for (const TxnSlotPtr& slot : slots_)
        if (!isNew && slot->producers > 0 && (!found || slot->producers < found->producers)) found = slot;
    if (found) ++found->producers;
    return found;
}

void TransactionQueues::producerLeft(txnQueueSlot& slot) {
    {
        const Lock lock(mutex_);
        if (--slot.producers == 0) letGo(slot);
    }
    tell();
}

// Those who still work for an ended queue will find a stop entry behind the last transaction.
void TransactionQueues::letGo(txnQueueSlot& slot) {
    if (slot.consumers + slot.starting > 0) (void)slot.queue.insertStop();
}

void TransactionQueues::consumerStarting(txnQueueSlot& slot) {
    const Lock lock(mutex_);
    slot.parked = false;
    ++slot.starting;
}

void TransactionQueues::consumerNotStarted(txnQueueSlot& slot) {
    {
        const Lock lock(mutex_);
        --slot.starting;
    }
    tell();
}

void TransactionQueues::consumerStarted(txnQueueSlot& slot) {
    const Lock lock(mutex_);
    --slot.starting;
    ++slot.consumers;
    if (slot.producers == 0) (void)slot.queue.insertStop();
}

bool TransactionQueues::mayLeave(txnQueueSlot& slot) {
    {
        const Lock lock(mutex_);
        const bool retires = slot.retiring > 0 && slot.consumers > 1;
        if (slot.retiring > 0) --slot.retiring;
        // Behind a stop that was meant to retire somebody there may be more to do.
        const bool ended = slot.producers == 0 && slot.queue.count() == 0;
        if (!ended && !retires) return false;
        --slot.consumers;
        if (slot.producers == 0) letGo(slot);
    }
    tell();
    return true;
}

void TransactionQueues::consumerLeft(txnQueueSlot& slot) {
    {
        const Lock lock(mutex_);
        --slot.consumers;
        if (slot.producers == 0) letGo(slot);
    }
    tell();
}

bool TransactionQueues::retireConsumer(txnQueueSlot& slot) {
    const Lock lock(mutex_);
    if (slot.consumers < slot.retiring + 2) return false;
    ++slot.retiring;
    (void)slot.queue.insertStop();
    return true;
}

bool TransactionQueues::giveBack(txnQueueSlot& slot, txnSpecPtr& spec) {
    {
        const Lock lock(mutex_);
        if (slot.consumers < 2 || slot.queue.push(std::move(spec)).failed()) return false;
        --slot.consumers;
        if (slot.producers == 0) letGo(slot);
    }
    tell();
    return true;
}

bool TransactionQueues::park(const TxnSlotPtr& slot, txnSpecPtr& spec) {
    {
        const Lock lock(mutex_);
        const bool others = std::ranges::any_of(slots_, [&](const TxnSlotPtr& other) {
            return other != slot && other->consumers > 0 && !other->passesOn;
        });
        if (!others || slot->queue.push(std::move(spec)).failed()) return false;
        --slot->consumers;
        slot->parked = true;
    }
    tell();
    return true;
}

TxnSlotPtr TransactionQueues::takeParked() {
    const Lock lock(mutex_);
    const auto found = std::ranges::find_if(slots_, [](const TxnSlotPtr& slot) { return slot->parked; });
    if (found == slots_.end()) return nullptr;
    (*found)->parked = false;
    ++(*found)->consumers;
    if ((*found)->producers == 0) (void)(*found)->queue.insertStop();
    return *found;
}

TxnSlotPtr TransactionQueues::passOn(txnQueueSlot& slot) {
    const Lock lock(mutex_);
    const auto found = std::ranges::find_if(slots_, [&](const TxnSlotPtr& other) {
        return other.get() != &slot && other->consumers > 0 && !other->passesOn;
    });
    if (found == slots_.end()) return nullptr;
    slot.passesOn = true;
    ++(*found)->producers;
    return *found;
}

std::vector<TxnSlotPtr> TransactionQueues::slots() const {
    const Lock lock(mutex_);
    return slots_;
}

std::uint32_t TransactionQueues::producers(const txnQueueSlot& slot) const {
    const Lock lock(mutex_);
    return slot.producers;
}

bool TransactionQueues::consumerIsStarting(const txnQueueSlot& slot) const {
    const Lock lock(mutex_);
    return slot.starting > 0;
}

bool TransactionQueues::isForsaken(txnQueueSlot& slot) const {
    const bool hasWork = slot.queue.peek().kind == TxnQueue::Head::Kind::value || slot.queue.count() > 1;
    if (!hasWork) return false;
    const Lock lock(mutex_);
    if (slot.consumers + slot.starting > 0) return false;
    return !slot.parked ||
           std::ranges::none_of(slots_, [](const TxnSlotPtr& other) { return other->consumers > 0; });
}

std::uint32_t TransactionQueues::allConsumers() const {
    const Lock lock(mutex_);
    std::uint32_t all = 0;
    for (const TxnSlotPtr& slot : slots_) all += slot->consumers + slot->starting;
    return all;
}

}  // namespace zar
