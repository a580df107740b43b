#include "base/threads/crew.h"

#include <stop_token>

#include "base/trace/instrumentation.h"

namespace zar {

namespace {
constexpr std::size_t openJobsPerThread = 16;
}

Crew::Crew(std::u16string_view name, std::size_t size) : name_(name), size_(size) {
    resting_.reserve(size);
    threads_.reserve(size);
}

Crew::~Crew() {
    wait();
    {
        const Lock lock(mutex_);
        ending_ = true;
        while (callOne()) {
        }
    }
    for (ManagedThread& thread : threads_) thread.join();
}

void Crew::give(Job job) {
    Lock lock(mutex_);
    jobs_.push_back(std::move(job));
    if (!callOne() && threads_.size() + starting_ < size_) addThread(lock);
    while (jobs_.size() > threads_.size() * openJobsPerThread) doNext(lock);
}

bool Crew::lendHand() {
    Lock lock(mutex_);
    if (jobs_.empty()) return false;
    doNext(lock);
    return true;
}

void Crew::wait() {
    Lock lock(mutex_);
    while (!jobs_.empty() || underWay_ > 0)
        if (jobs_.empty())
            workEnded_.wait(lock);
        else  // perhaps one that a job gave, and whose thread was asked to stop
            doNext(lock);
}

void Crew::addThread(Lock& lock) {
    ManagedThread thread;
    ++starting_;
    lock.unlock();
    Rc rc;
    try {
        rc = BeginNamedThread(
            thread, name_, [this] { work(); }, ThreadLimit::helps);
    } catch (const std::bad_alloc&) {
        rc = rc::noMemory;
    }
    lock.lock();
    --starting_;
    if (rc.ok()) threads_.push_back(std::move(thread));
}

// A thread that is asked to stop leaves the rest to the owner.
void Crew::work() {
    const std::stop_callback onStop(threadStopToken(), [this] {
        const Lock lock(mutex_);
        while (callOne()) {
        }
    });
    Lock lock(mutex_);
    while (!threadStopRequested()) {
        if (!jobs_.empty()) {
            doNext(lock);
        } else if (ending_) {
            return;
        } else {
            const InstrInterval timed(InstrCategory::threadWait);
            Resting me;
            resting_.push_back(&me);
            me.called.wait(lock, [&] { return me.isCalled; });
        }
    }
}

// With the lock held. False when nobody rests.
bool Crew::callOne() {
    if (resting_.empty()) return false;
    resting_.back()->isCalled = true;
    resting_.back()->called.notify_one();
    resting_.pop_back();
    return true;
}

// With the lock held and a job there.
void Crew::doNext(Lock& lock) {
    Job job = std::move(jobs_.front());
    jobs_.pop_front();
    ++underWay_;
    lock.unlock();
    job();
    job = nullptr;  // what it holds is gone before the owner learns that it is done
    lock.lock();
    if (--underWay_ == 0) workEnded_.notify_all();
}

}  // namespace zar
