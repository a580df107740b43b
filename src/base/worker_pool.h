// Threads that work through one queue, each by a routine of its own; for data movers, whose readers and
// writers differ and wait for devices. Small jobs of one owner are a crew's (crew.h).
//
//     miniThreadManager<Block> writers;
//     writers.startThread(u"writer", [&](Block& block) { return write(block); });
//     for (...) writers.addQueueEntry(std::move(block));
//     if (Rc rc = writers.stopRunningThreads(600s); rc.failed()) return rc;
#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/fifo_queue.h"
#include "base/thread_manager.h"

namespace zar {

template <class Work>
class miniThreadManager {
public:
    // Other than success it ends the worker, and what is left is for the others.
    using Callback = std::function<Rc(Work&)>;
    enum class Calls { beside, oneAtATime };  // of all workers that ask for it

    miniThreadManager() = default;
    // Does not wait for the queue: who wants all of it done stops the workers first.
    ~miniThreadManager() {
        for (ManagedThread& worker : workers_) worker.requestStop();
    }
    miniThreadManager(const miniThreadManager&) = delete;
    miniThreadManager& operator=(const miniThreadManager&) = delete;

    // The thread is called "miniThreadManagerThread::NAME", as far as a thread's name goes.
    Rc startThread(std::u16string_view name, Callback callback, Calls calls = Calls::beside) {
        const std::lock_guard lock(mutex_);
        ++running_;
        const Rc rc =
            BeginNamedThread(workers_.emplace_back(), u"miniThreadManagerThread::" + std::u16string(name),
                             [this, callback = std::move(callback), calls] {
                                 const Rc rc = work(callback, calls);
                                 left();
                                 return rc;
                             });
        if (rc.failed()) {
            --running_;
            workers_.pop_back();
        }
        return rc;
    }

    // Waits only for a queue that is very long.
    Rc addQueueEntry(Work work) {
        ++unfinished_;  // before a worker can be done with it
        const Rc rc = queue_.insert(std::move(work));
        if (rc.failed()) finished();
        return rc;
    }

    // Until all that was added is done: 964 after the time, and at once when nobody is left to do it.
    Rc waitForIdleQueue(std::chrono::milliseconds limit) {
        std::unique_lock lock(mutex_);
        ++waiting_;
        (void)changed_.wait_for(lock, limit, [this] { return unfinished_ == 0 || running_ == 0; });
        --waiting_;
        return unfinished_ == 0 ? rc::success : rc::timedOut;
    }

    // Ends the workers once the queue is done. 964 when they still work after the time, or work was left.
    Rc stopRunningThreads(std::chrono::milliseconds limit) {
        const auto until = std::chrono::steady_clock::now() + limit;
        const Rc idle = waitForIdleQueue(limit);
        std::unique_lock lock(mutex_);
        for (std::size_t i = 0; i < running_; ++i)
            if (const Rc rc = queue_.insertStop(); rc.failed()) return rc;
        const bool ended = changed_.wait_until(lock, until, [this] { return running_ == 0; });
        return idle.ok() && ended ? rc::success : rc::timedOut;
    }

private:
    Rc work(const Callback& callback, Calls calls) {
        while (true) {
            QueueEntry<Work> entry;
            if (const Rc rc = queue_.get(entry); rc.failed()) return rc;
            if (entry.isStop()) return {};
            std::unique_lock turn(oneAtATime_, std::defer_lock);
            if (calls == Calls::oneAtATime) turn.lock();
            const Rc rc = callback(*entry);
            if (turn.owns_lock()) turn.unlock();
            finished();
            if (rc.failed()) return rc;
        }
    }
    void finished() {
        if (--unfinished_ > 0 || waiting_ == 0) return;
        { const std::lock_guard lock(mutex_); }
        changed_.notify_all();
    }
    void left() {
        const std::lock_guard lock(mutex_);
        --running_;
        changed_.notify_all();
    }

    FifoQueue<Work> queue_;
    std::atomic<std::size_t> unfinished_{0};
    std::atomic<std::size_t> waiting_{0};  // for it to become 0
    std::mutex oneAtATime_;
    std::mutex mutex_;  // guards running_, and the waits
    std::condition_variable changed_;
    std::size_t running_ = 0;
    std::vector<ManagedThread> workers_;  // ended first
};

}  // namespace zar
