// Threads that work through one queue, each by a routine of its own; for data movers, whose readers and
// writers differ and wait for devices. Small jobs of one owner are a crew's (crew.h).
//
//     miniThreadManager<Block> writers;
//     writers.startThread(u"writer", [&](Block& block) { return write(block); });
//     for (...) writers.addQueueEntry(std::move(block));
//     if (Rc rc = writers.stopRunningThreads(600s); rc.failed()) return rc;
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <deque>
#include <functional>
#include <mutex>
#include <new>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "base/threads/thread_manager.h"
#include "base/threads/threads.h"

namespace zar {

template <class Work>
class miniThreadManager : NoCopy {
public:
    // Other than success it ends the worker, and what is left is for the others.
    using Callback = std::function<Rc(Work&)>;
    enum class Calls { beside, oneAtATime };  // of all workers that ask for it

    // What was added is done first, if that takes no more than ten minutes and nobody has waited in vain.
    ~miniThreadManager() {
        if (!ending_) (void)stopRunningThreads(std::chrono::minutes(10));
        for (ManagedThread& worker : workers_) worker.requestStop();
    }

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

    Rc addQueueEntry(Work work) try {
        {
            const std::lock_guard lock(mutex_);
            queue_.push_back(std::move(work));
        }
        workCame_.notify_one();
        return {};
    } catch (const std::bad_alloc&) {
        return rc::noMemory;
    }

    // Until all that was added is done: rc::timedOut after the time; at once when nobody is left to do it.
    Rc waitForIdleQueue(std::chrono::milliseconds limit) {
        std::unique_lock lock(mutex_);
        return waitForIdle(lock, std::chrono::steady_clock::now() + limit);
    }

    // Ends the workers once the queue is done. rc::timedOut when they still work then, or work was left.
    Rc stopRunningThreads(std::chrono::milliseconds limit) {
        const auto until = std::chrono::steady_clock::now() + limit;
        std::unique_lock lock(mutex_);
        const Rc idle = waitForIdle(lock, until);
        ending_ = true;
        workCame_.notify_all();
        const bool ended = workEnded_.wait_until(lock, until, [this] { return running_ == 0; });
        ending_ = !ended;  // who comes late ends, too
        return idle.ok() && ended ? rc::success : rc::timedOut;
    }

private:
    using Lock = std::unique_lock<std::mutex>;

    Rc waitForIdle(Lock& lock, std::chrono::steady_clock::time_point until) {
        const auto idle = [this] { return queue_.empty() && busy_ == 0; };
        (void)workEnded_.wait_until(lock, until, [&] { return idle() || running_ == 0; });
        return idle() ? rc::success : rc::timedOut;
    }

    Rc work(const Callback& callback, Calls calls) {
        const std::stop_callback wake(threadStopToken(), [this] {
            { const std::lock_guard lock(mutex_); }
            workCame_.notify_all();
        });
        Lock lock(mutex_);
        Rc rc;
        while (rc.ok()) {
            if (queue_.empty() && busy_ == 0) workEnded_.notify_all();
            workCame_.wait(lock, [this] { return !queue_.empty() || ending_ || threadStopRequested(); });
            if (threadStopRequested()) return rc::abortedByUser;
            if (ending_) return {};
            Work next = std::move(queue_.front());
            queue_.pop_front();
            ++busy_;
            lock.unlock();
            {
                Lock turn(oneAtATime_, std::defer_lock);
                if (calls == Calls::oneAtATime) turn.lock();
                rc = callback(next);
            }
            lock.lock();
            --busy_;
        }
        return rc;
    }
    void left() {
        const std::lock_guard lock(mutex_);
        --running_;
        workEnded_.notify_all();
    }

    std::mutex oneAtATime_;
    std::mutex mutex_;  // guards all that follows
    std::condition_variable workCame_, workEnded_;
    std::deque<Work> queue_;
    std::size_t busy_ = 0, running_ = 0;  // workers
    bool ending_ = false;
    std::vector<ManagedThread> workers_;  // ended first
};

}  // namespace zar
