/*
 * Stores each thread's values by key and finds a creator's value for a thread that has none. A
 * change is made under the family's mutex and raises the key's count. A reader compares that count
 * with the one it noted and walks up its creators, under the mutex, only when the two differ.
 */
#include "base/threads/thread_data.h"

#include "base/threads/thread_record.h"

namespace zar {

namespace {

const std::shared_ptr<void> noValue;

// Swaps a value in and gives the old one, to be released without the lock.
std::shared_ptr<void> exchangeValue(thrdRecord& self, std::size_t key, std::shared_ptr<void> value) {
    ThreadFamily* family = self.place.family.get();
    if (!family) {
        self.values[key].swap(value);
        return value;
    }
    const std::lock_guard lock(family->mutex);
    self.values[key].swap(value);
    family->changes[key].fetch_add(1, std::memory_order_release);
    return value;
}

}  // namespace

namespace thread_data {

void set(ThreadSlot slot, std::shared_ptr<void> value) {
    exchangeValue(thisThread(), static_cast<std::size_t>(slot), std::move(value));
}

const std::shared_ptr<void>& own(ThreadSlot slot) {
    return thisThread().values[static_cast<std::size_t>(slot)];
}

const std::shared_ptr<void>& get(ThreadSlot slot) {
    const auto key = static_cast<std::size_t>(slot);
    thrdRecord& self = thisThread();
    if (self.values[key]) return self.values[key];
    ThreadFamily* family = self.place.family.get();
    if (!family) return noValue;

    thrdRecord::Inherited& seen = self.inherited[key];
    if (seen.changes == family->changes[key].load(std::memory_order_acquire)) return seen.value;
    std::shared_ptr<void> value;
    {
        const std::lock_guard lock(family->mutex);
        for (const thrdRecord* creator = self.parent.get(); creator && !value;
             creator = creator->parent.get())
            value = creator->values[key];
        // Read under the mutex, so count and value belong together; a change made later raises the
        // count and the next call looks again.
        seen.changes = family->changes[key].load(std::memory_order_relaxed);
    }
    seen.value.swap(value);
    return seen.value;
}

}  // namespace thread_data

void pkTSD_callCleanUps() {
    thrdRecord& self = thisThread();
    for (std::size_t key = threadSlots; key-- > 0;) {
        self.inherited[key].value.reset();
        // This also raises the key's count, so the inherited value emptied above is not taken for
        // a current null.
        exchangeValue(self, key, nullptr);
    }
    if (const auto cleanUp = std::exchange(self.cleanUp, nullptr)) cleanUp();
}

}  // namespace zar
