// What threads, queues and locks of the engine cost beside the plain ones.
#include <benchmark/benchmark.h>

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <vector>

#include "base/threads/fifo_queue.h"
#include "base/threads/mutex.h"
#include "base/threads/thread_manager.h"
#include "base/threads/worker_pool.h"

namespace {

using namespace zar;

// The yardstick: what one writes when no queue is at hand.
class PlainQueue {
public:
    void put(int value) {
        {
            // The lock ends with this block, before the notification, so the woken consumer does
            // not run straight into a mutex that is still held.
            const std::lock_guard lock(mutex_);
            values_.push_back(value);
        }
        available_.notify_one();
    }
    int take() {
        std::unique_lock lock(mutex_);
        // The condition is tested under the lock before the first wait, so a value put in earlier
        // is not missed, and again after each wake-up, which may be spurious.
        available_.wait(lock, [this] { return !values_.empty(); });
        // Copied out, since pop_front destroys the element that front() refers to.
        const int value = values_.front();
        values_.pop_front();
        return value;
    }

private:
    // Guards values_; the condition variable waits on it too.
    std::mutex mutex_;
    std::condition_variable available_;
    std::deque<int> values_;
};

class EngineQueue {
public:
    // Has the same two calls as PlainQueue, so the templates below take either class.
    void put(int value) { static_cast<void>(queue_.insert(std::move(value))); }
    int take() {
        QueueEntry<int> entry;
        static_cast<void>(queue_.get(entry));
        return *entry;
    }

private:
    FifoQueue<int> queue_;
};

// So many producers and as many consumers.
template <class Queue>
void queue(benchmark::State& state) {
    // Must divide evenly by the number of sides, or fewer values would pass than are counted as
    // items: 4 sides move 25,000 each.
    constexpr int values = 100000;  // no more than the engine's queue takes without a pause
    const auto sides = static_cast<int>(state.range(0));
    for (auto _ : state) {
        // Declared before the threads, so the vector joins them all before the queue is destroyed.
        // The joins fall into the measured time.
        Queue queue;
        std::vector<std::jthread> threads;
        for (int side = 0; side < sides; ++side) {
            threads.emplace_back([&] {
                for (int i = 0; i < values / sides; ++i) queue.put(i);
            });
            threads.emplace_back([&] {
                // Consumers take exactly as many as the producers put in, so none is left waiting
                // at the end.
                for (int i = 0; i < values / sides; ++i) benchmark::DoNotOptimize(queue.take());
            });
        }
    }
    state.SetItemsProcessed(state.iterations() * values);
}
BENCHMARK(queue<PlainQueue>)->Arg(1)->Arg(4)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(queue<EngineQueue>)->Arg(1)->Arg(4)->UseRealTime()->Unit(benchmark::kMillisecond);

// Without any other thread: what the calls cost by themselves.
template <class Queue>
void queueAlone(benchmark::State& state) {
    Queue queue;
    for (auto _ : state) {
        // A value is always there when take() follows, so this never measures a wait.
        queue.put(1);
        benchmark::DoNotOptimize(queue.take());
    }
}
BENCHMARK(queueAlone<PlainQueue>);
BENCHMARK(queueAlone<EngineQueue>);

// Jobs for some workers, and the end of the last one.
void jobsOfPlainThreads(benchmark::State& state) {
    // The jobs are 0 to 99,999, so -1 cannot be mistaken for one.
    constexpr int jobs = 100000, end = -1;
    for (auto _ : state) {
        PlainQueue queue;
        // Like the queue it must outlive the threads, which the vector joins first.
        std::atomic<std::int64_t> sum{0};
        std::vector<std::jthread> threads;
        for (int i = 0; i < state.range(0); ++i)
            threads.emplace_back([&] {
                for (int job = queue.take(); job != end; job = queue.take()) sum += job;
            });
        for (int i = 0; i < jobs; ++i) queue.put(i);
        // One end for each worker, as a worker stops after taking its first. They come after the
        // jobs in a first-in, first-out queue, so no job is left behind.
        for (int i = 0; i < state.range(0); ++i) queue.put(end);
    }
    state.SetItemsProcessed(state.iterations() * jobs);
}
void jobsOfAPool(benchmark::State& state) {
    constexpr int jobs = 100000;
    thrdMgr manager;
    const Present<thrdMgr> present(manager);
    for (auto _ : state) {
        // Declared before the pool, so it is still there while the pool is taken down.
        std::atomic<std::int64_t> sum{0};
        miniThreadManager<int> pool;
        // The comma adds the job to the sum and then yields an empty Rc as the result of the job.
        for (int i = 0; i < state.range(0); ++i)
            static_cast<void>(pool.startThread(u"bench", [&](int& job) { return sum += job, Rc(); }));
        for (int i = 0; i < jobs; ++i) static_cast<void>(pool.addQueueEntry(i));
        // Part of the iteration, as the joins are in the plain version.
        static_cast<void>(pool.stopRunningThreads(std::chrono::hours(1)));
    }
    state.SetItemsProcessed(state.iterations() * jobs);
}
BENCHMARK(jobsOfPlainThreads)->Arg(1)->Arg(4)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(jobsOfAPool)->Arg(1)->Arg(4)->UseRealTime()->Unit(benchmark::kMillisecond);

void startPlainThread(benchmark::State& state) {
    // Start and join are measured together; a std::thread destroyed without a join would end the
    // program.
    for (auto _ : state) std::thread([] {}).join();
}
BENCHMARK(startPlainThread)->UseRealTime();

void startNamedThread(benchmark::State& state) {
    thrdMgr manager;
    for (auto _ : state) {
        ManagedThread thread;
        static_cast<void>(manager.BeginNamedThread(thread, u"bench", [] {}));
        thread.join();
    }
}
BENCHMARK(startNamedThread)->UseRealTime();

template <class Mutex>
void mutexTaken(benchmark::State& state) {
    Mutex mutex;
    // Nobody else wants the mutex: this is the price of a lock without contention.
    for (auto _ : state) {
        mutex.lock();
        mutex.unlock();
    }
}
BENCHMARK(mutexTaken<std::recursive_mutex>);
BENCHMARK(mutexTaken<pkMutex>);

// A worker looks at a value that its creator set.
void creatorsValue(benchmark::State& state) {
    constexpr ThreadKey<int> key{ThreadSlot::options};
    thrdMgr manager;
    // Set before the worker starts, so the value is there from its first look.
    pkTSD_setSpecific(key, std::make_shared<int>(1));
    ManagedThread worker;
    // The measured loop runs inside the worker while its creator waits in join(), so starting the
    // thread is not part of the time.
    static_cast<void>(manager.BeginNamedThread(worker, u"worker", [&] {
        for (auto _ : state) benchmark::DoNotOptimize(pkTSD_getSpecific(key));
    }));
    worker.join();
    // Only after the join, when the worker no longer reads the value.
    pkTSD_callCleanUps();
}
BENCHMARK(creatorsValue);

}  // namespace
