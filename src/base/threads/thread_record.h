// What the thread layer keeps of one thread, and of the threads that belong to
// one manager. Only thread_data.cpp, thread_manager.cpp and threads.cpp see it.
#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <thread>
#include <vector>

#include "base/rc.h"
#include "base/threads/thread_data.h"

namespace zar {

struct thrdRecord;

// The live threads of one manager. Who owns one that has ended may still ask for
// its result when the manager is gone.
struct ThreadFamily {
    std::mutex mutex;  // everything here, and what the record says is guarded by it
    std::condition_variable ended;
    std::vector<std::shared_ptr<thrdRecord>> table;  // by index; null is free
    std::shared_ptr<thrdRecord> finished;            // last; system threads are still to be joined
    std::uint32_t counted = 0;                       // towards the limit
    // For each key, how often a value of any thread was set or taken away.
    std::array<std::atomic<std::uint64_t>, threadSlots> changes{};
};

struct thrdRecord {
    // Where the thread stands among others; no family when no manager knows it.
    struct Place {
        std::shared_ptr<ThreadFamily> family;
        std::int32_t index = -1;
        std::u16string name = u"unknown";
    };
    // The creator's value as last seen; good while the count of changes is the same.
    struct Inherited {
        std::shared_ptr<void> value;
        std::uint64_t changes = ~std::uint64_t{0};
    };

    // Written by the thread itself, or before it runs.
    Place place;
    std::stop_source stop{std::nostopstate};
    std::array<Inherited, threadSlots> inherited;
    std::function<void()> cleanUp;
    Rc result;
    std::atomic<bool> donotSignal{false};

    // Guarded by the family's mutex. The thread reads its own values without it.
    std::array<std::shared_ptr<void>, threadSlots> values;
    std::shared_ptr<thrdRecord> parent;
    bool counts = false;
    bool ended = false;
    std::shared_ptr<thrdRecord> finishedBefore;  // needs no memory at the end

    std::mutex joining;  // taken after the family's mutex
    std::thread thread;
};

// The calling thread's record; a thread that no manager started gets one when
// it is first asked for.
thrdRecord& thisThread();
const std::shared_ptr<thrdRecord>& shareThisThread();

// Makes the record the calling thread's.
void enterThread(std::shared_ptr<thrdRecord> record);

}  // namespace zar
