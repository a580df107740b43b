/*
 * Builds an owner-aware lock on a plain mutex, and two kinds of waiting on top of it. A wait first
 * checks that the caller holds the mutex, then gives back all its holds, sleeps until the flag is
 * set, the limit passes or the thread is asked to stop, and returns with the same number of holds.
 * The flag of psCondition is used up by one wait, while that of pkCondBlock stays.
 */
#include "base/threads/mutex.h"

#include "base/threads/threads.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace_diagnostics.h"

namespace zar {

void pkMutex::lock() {
    const std::uint32_t self = psThreadSelf();
    // A relaxed read is enough: only this thread stores its own id, so other threads' changes
    // can't make the comparison come out wrong.
    if (owner() != self) {
        mutex_.lock();
        owner_.store(self, std::memory_order_relaxed);
    }
    ++holds_;
}

bool pkMutex::try_lock() {
    const std::uint32_t self = psThreadSelf();
    if (owner() != self) {
        if (!mutex_.try_lock()) return false;
        owner_.store(self, std::memory_order_relaxed);
    }
    ++holds_;
    return true;
}

void pkMutex::unlock() {
    if (!heldBySelf() || --holds_ > 0) return;
    // The owner is cleared while the mutex is still locked. Afterwards, the next thread could
    // already have stored its id, and the 0 would wipe it out.
    owner_.store(0, std::memory_order_relaxed);
    mutex_.unlock();
}

bool pkMutex::heldBySelf() const {
    return owner() == psThreadSelf();
}

pkMutexPause::pkMutexPause(pkMutex& mutex) : mutex_(mutex) {
    for (; mutex_.heldBySelf(); ++holds_) mutex_.unlock();
}

pkMutexPause::~pkMutexPause() {
    for (; holds_ > 0; --holds_) mutex_.lock();
}

namespace {

// The mutex as a condition wants it, which gives it back for the time of a wait.
struct WholeRelease {
    // The condition calls this once before it sleeps. A single release of a mutex held twice would
    // keep it locked, and post could never get in to set the flag.
    void unlock() { pause.emplace(mutex); }
    void lock() { pause.reset(); }

    pkMutex& mutex;
    std::optional<pkMutexPause> pause = {};
};

bool mayWait(const pkMutex& mutex) {
    if (mutex.heldBySelf()) return true;
    traceErrorMsg(TR_GENERAL, "Mutex not held on condition wait.");
    return false;
}

Rc waitEnd(bool happened) {
    if (happened) return {};
    return threadStopRequested() ? rc::abortedByUser : rc::timedOut;
}

}  // namespace

// --- psCondition ---

void psCondition::signal() {
    {
        // Without this lock the flag could change between a waiter's check and its sleep, and the
        // notification would be lost.
        const std::lock_guard lock(mutex_);
        signalled_ = true;
    }
    changed_.notify_one();
}

Rc psCondition::wait(pkMutex& held) {
    return waitFor(held, std::nullopt);
}

Rc psCondition::timedWait(pkMutex& held, std::chrono::milliseconds limit) {
    return waitFor(held, limit);
}

Rc psCondition::waitFor(pkMutex& held, std::optional<std::chrono::milliseconds> limit) {
    if (!mayWait(held)) return rc::refused;
    // Declared before the lock, so it ends after it: the caller's mutex is taken again only once
    // the inner one is free, and the two are never waited for in the opposite order.
    const pkMutexPause pause(held);
    std::unique_lock lock(mutex_);
    const auto signalled = [this] { return signalled_; };
    const bool happened = limit ? changed_.wait_for(lock, threadStopToken(), *limit, signalled)
                                : changed_.wait(lock, threadStopToken(), signalled);
    if (happened) signalled_ = false;
    return waitEnd(happened);
}

// --- pkCondBlock ---

void pkCondBlock::post() {
    {
        const pkMutexGuard hold(mutex_);
        posted_ = true;
    }
    changed_.notify_all();
}

Rc pkCondBlock::wait() {
    const InstrInterval timed(InstrCategory::threadWait);
    if (!mayWait(mutex_)) return rc::refused;
    WholeRelease release{mutex_};
    return waitEnd(changed_.wait(release, threadStopToken(), [this] { return posted_; }));
}

Rc pkCondBlock::timedWait(std::chrono::milliseconds limit) {
    const InstrInterval timed(InstrCategory::threadWait);
    if (!mayWait(mutex_)) return rc::refused;
    WholeRelease release{mutex_};
    return waitEnd(changed_.wait_for(release, threadStopToken(), limit, [this] { return posted_; }));
}

}  // namespace zar
