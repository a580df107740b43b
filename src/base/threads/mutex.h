// The engine's locks: a mutex that knows its owner and that the owner may take
// again, an event that keeps a signal until somebody waits for it, and the
// condition block, on which a thread waits until another one posts.
//
// Every wait here ends with rc::abortedByUser when the waiting thread is asked
// to stop, and measures time with the steady clock. Taking a mutex is no such
// wait: hold them briefly.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <optional>

#include "base/codes.h"

namespace zar {

// Works with std::lock_guard and std::unique_lock. Takes nest: the mutex is
// free again when its owner has given back as many holds as it took.
class pkMutex : NoCopy {
public:
    void lock();
    bool try_lock();
    // A thread that does not hold the mutex changes nothing.
    void unlock();

    bool heldBySelf() const;
    // The id of the holding thread, 0 when the mutex is free.
    std::uint32_t owner() const { return owner_.load(std::memory_order_relaxed); }

private:
    std::mutex mutex_;
    std::atomic<std::uint32_t> owner_{0};
    std::uint32_t holds_ = 0;  // written by the owner only
};

using pkMutexGuard = std::lock_guard<pkMutex>;

// Gives back all holds of the calling thread while it waits for something else, and takes
// them again. A mutex that it does not hold stays as it is.
class pkMutexPause : NoCopy {
public:
    explicit pkMutexPause(pkMutex& mutex);
    ~pkMutexPause();

private:
    pkMutex& mutex_;
    std::uint32_t holds_ = 0;
};

// An event: a signal wakes one waiting thread; given while nobody waits, it
// stays for the next wait.
class psCondition {
public:
    void signal();

    // Both release every hold that the caller has on the mutex while they wait
    // and return with all of them taken again. The second gives rc::timedOut.
    Rc wait(pkMutex& held);
    Rc timedWait(pkMutex& held, std::chrono::milliseconds limit);

private:
    Rc waitFor(pkMutex& held, std::optional<std::chrono::milliseconds> limit);

    std::mutex mutex_;
    std::condition_variable_any changed_;
    bool signalled_ = false;
};

// A flag that one side posts and the other waits for. A post wakes everybody
// who waits, and one made before the wait counts. The flag stays posted until
// its owner resets it.
//
//     std::unique_lock hold(block.mutex());
//     if (Rc rc = block.wait(); rc.failed()) return rc;
//     block.reset();
class pkCondBlock {
public:
    pkMutex& mutex() { return mutex_; }

    void post();

    // The caller holds the mutex for all of these; a wait without it gives -1.
    bool posted() const { return posted_; }
    void reset() { posted_ = false; }
    Rc wait();
    Rc timedWait(std::chrono::milliseconds limit);  // rc::timedOut when nobody posted

private:
    pkMutex mutex_;
    std::condition_variable_any changed_;
    bool posted_ = false;
};

}  // namespace zar
