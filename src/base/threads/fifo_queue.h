// The engine's queue between threads that produce and threads that consume.
// It holds values or owning pointers, makes producers wait while it is full and
// consumers while it is empty, and keeps a balance of both waits, by which the
// backup controller decides whether it needs more of the one or the other.
//
// Consumers are ended by stop entries, one for each:
//
//     QueueEntry<Work> entry;
//     while (true) {
//         if (Rc rc = queue.get(entry); rc.failed()) return rc;
//         if (entry.isStop()) return {};
//         handle(*entry);
//     }
//
// Every wait and every take ends with rc::abortedByUser once the calling thread
// is asked to stop.
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <new>
#include <utility>
#include <variant>

#include "base/codes.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"

namespace zar {

struct StopEntry {};

// What a take gives: a value, a stop entry, or nothing when the queue was empty.
template <class T>
class QueueEntry {
public:
    QueueEntry() = default;
    explicit QueueEntry(T&& value) : content_(std::in_place_type<T>, std::move(value)) {}
    explicit QueueEntry(StopEntry stop) : content_(stop) {}

    bool isNone() const { return std::holds_alternative<std::monostate>(content_); }
    bool isStop() const { return std::holds_alternative<StopEntry>(content_); }
    bool hasValue() const { return std::holds_alternative<T>(content_); }
    // There is a value.
    T& operator*() { return *std::get_if<T>(&content_); }
    T* operator->() { return std::get_if<T>(&content_); }

private:
    std::variant<std::monostate, StopEntry, T> content_;
};

template <class T, class Allocator = std::allocator<QueueEntry<T>>>
class FifoQueue : NoCopy {
public:
    static constexpr std::uint32_t defaultMaxEntries = 100000;

    // The entry in front, without taking it. The number changes whenever
    // another entry comes to the front.
    struct Head {
        enum class Kind { none, value, stop } kind = Kind::none;
        std::uint64_t number = 0;
    };

    // A consumer's turn: between the wait for an entry and the take, in which
    // it may get ready or give up; other consumers wait for its end.
    class Turn : NoCopy {
    public:
        ~Turn() { release(); }

        bool held() const { return queue_ != nullptr; }
        // Ends the turn with the front entry, or with none when the queue is empty.
        QueueEntry<T> take() {
            FifoQueue* queue = std::exchange(queue_, nullptr);
            return queue ? queue->takeInTurn() : QueueEntry<T>();
        }
        // Ends the turn without taking anything.
        void release() {
            if (FifoQueue* queue = std::exchange(queue_, nullptr)) queue->endTurn();
        }

    private:
        friend class FifoQueue;
        FifoQueue* queue_ = nullptr;
    };

    enum class WakeFor { entry, post };  // post: also when postAvailable was called for an empty queue

    // Adds at the end, waiting while there are more entries than the maximum.
    // When any of these fails (rc::noMemory), the value stays the caller's.
    Rc insert(T&& value) {
        while (true) {
            {
                const Lock arriving(arriving_);
                if (hasRoom()) return add([&] { back_.emplace_back(std::move(value)); });
            }
            ZAR_TRACE(TR_FIFO, "fifoQinsert(%p): Producer is waiting on consumer", this);
            const Rc rc = sleepUntil(producers_, -1, [this] { return hasRoom(); });
            ZAR_TRACE(TR_FIFO, "fifoQinsert(%p): Producer is done waiting, rc is %d", this, rc);
            if (rc.failed()) return rc;
        }
    }
    // Adds in front of the first stop entry, which goes to the end; never waits.
    Rc insertB4DT(T&& value) {
        const Lock taking(taking_);
        const Lock arriving(arriving_);
        return add([&] {
            back_.emplace_back(std::move(value));
            if (stops_ == 0) return;
            const auto isStop = [](const QueueEntry<T>& entry) { return entry.isStop(); };
            auto stop = std::find_if(front_.begin(), front_.end(), isStop);
            if (stop == front_.end()) stop = std::find_if(back_.begin(), back_.end(), isStop);
            std::swap(*stop, back_.back());
            ++headNumber_;  // it may have been the head
        });
    }
    // Adds in front of all others; never waits.
    Rc push(T&& value) {
        const Lock taking(taking_);
        const Lock arriving(arriving_);
        return add([&] {
            front_.emplace_front(std::move(value));
            ++headNumber_;
        });
    }
    // Ends the one consumer that takes it. Never waits.
    Rc insertStop() {
        const Lock arriving(arriving_);
        return add([&] {
            back_.emplace_back(StopEntry{});
            ++stops_;
        });
    }

    // Waits for the next entry and takes it.
    Rc get(QueueEntry<T>& entry) {
        return consume(WakeFor::entry, 1, [&] { takeFront(entry); });
    }
    // The two steps of a take apart from each other. The second form leaves the
    // wait balance alone.
    Rc wait(Turn& turn, WakeFor wake = WakeFor::entry) { return startTurn(turn, wake, 1); }
    Rc waitNoTS(Turn& turn, WakeFor wake = WakeFor::entry) { return startTurn(turn, wake, 0); }
    // The next entry if there is one; also for threads that are asked to stop.
    QueueEntry<T> flushing() {
        const Lock taking(taking_);
        QueueEntry<T> entry;
        if (refill()) takeFront(entry);
        return entry;
    }

    // Ends one wait for a post, also while the queue is empty. Nobody needs a
    // call to notice entries or room.
    void postAvailable() {
        const Lock arriving(arriving_);
        posted_ = true;
        consumers_.changed.notify_all();
    }

    Head peek() {
        const Lock taking(taking_);
        if (!refill()) return {};
        return {front_.front().isStop() ? Head::Kind::stop : Head::Kind::value, headNumber_};
    }
    std::size_t count() const { return count_; }

    std::uint32_t getMaxEntries() const { return maxEntries_; }
    void changeMaxEntries(std::int32_t change) {
        const Lock arriving(arriving_);
        const std::int64_t changed = std::int64_t{maxEntries_} + change;
        maxEntries_ = static_cast<std::uint32_t>(std::clamp<std::int64_t>(changed, 0, UINT32_MAX));
        producers_.changed.notify_all();
    }

    // Milliseconds that consumers waited for entries less those that producers
    // waited for room.
    std::int32_t getWaitTime() const { return waitTime_; }
    void changeWaitTime(std::int32_t milliseconds) {
        ZAR_TRACE(TR_FIFO, "fifoQchangeWaitTime(%p): wait time %d, change %d", this, getWaitTime(),
                  milliseconds);
        waitTime_ += milliseconds;
    }

private:
    using Lock = std::lock_guard<std::mutex>;

    // Threads that sleep for the same reason. One that was called but has not
    // come yet is not called again.
    struct Sleepers {
        std::condition_variable changed;
        std::atomic<std::size_t> count{0};
        std::size_t called = 0;
    };

    bool hasRoom() const { return count_ <= maxEntries_; }

    // Called without a lock. The reason to wake up is looked for under the one
    // for arriving entries, so none is missed.
    Rc sleepUntil(Sleepers& sleepers, int waitSign, auto reason) {
        const std::stop_token& stop = threadStopToken();
        const auto start = std::chrono::steady_clock::now();
        const std::stop_callback onStop(stop, [&] {
            { const Lock arriving(arriving_); }
            sleepers.changed.notify_all();
        });
        {
            std::unique_lock arriving(arriving_);
            ++sleepers.count;
            while (!reason() && !stop.stop_requested()) {
                sleepers.changed.wait(arriving);
                if (sleepers.called > 0) --sleepers.called;
            }
            --sleepers.count;
            // The call may have been meant for another one.
            if (stop.stop_requested()) sleepers.changed.notify_all();
        }
        using std::chrono::milliseconds;
        const auto slept = std::chrono::duration_cast<milliseconds>(std::chrono::steady_clock::now() - start);
        if (waitSign != 0 && slept.count() > 0)
            changeWaitTime(waitSign * static_cast<std::int32_t>(slept.count()));
        return stop.stop_requested() ? rc::abortedByUser : Rc();
    }

    // Calls one sleeper, unless enough are on their way for what there is to do.
    static void callOne(Sleepers& sleepers, std::size_t toDo) {
        if (sleepers.called >= sleepers.count || sleepers.called >= toDo) return;
        ++sleepers.called;
        sleepers.changed.notify_one();
    }

    // Under the lock for arriving entries. When memory is refused, nothing has changed.
    Rc add(auto change) {
        try {
            change();
        } catch (const std::bad_alloc&) {
            return rc::noMemory;
        }
        callOne(consumers_, ++count_);
        return {};
    }

    // The rest is done by the consumer that holds the lock for taking. It fetches
    // all that has arrived at once, and so seldom gets in the producers' way.
    bool refill() {
        if (front_.empty() && count_ > 0) {
            const Lock arriving(arriving_);
            front_.swap(back_);
        }
        return !front_.empty();
    }

    void takeFront(QueueEntry<T>& entry) {
        entry = std::move(front_.front());
        front_.pop_front();
        ++headNumber_;
        if (entry.isStop()) --stops_;
        --count_;
        if (producers_.count > 0) {
            const Lock arriving(arriving_);
            if (hasRoom()) callOne(producers_, maxEntries_ + std::size_t{1} - count_);
        }
    }

    bool takePost() {
        const Lock arriving(arriving_);
        return std::exchange(posted_, false);
    }

    Rc consume(WakeFor wake, int waitSign, auto work) {
        while (!threadStopRequested()) {
            {
                const Lock taking(taking_);
                if (!turnTaken_ && (refill() || (wake == WakeFor::post && takePost()))) {
                    work();
                    return {};
                }
            }
            const Rc rc = sleepUntil(consumers_, waitSign, [&] {
                return !turnTaken_ && (count_ > 0 || (wake == WakeFor::post && posted_));
            });
            if (rc.failed()) return rc;
        }
        return rc::abortedByUser;
    }
    Rc startTurn(Turn& turn, WakeFor wake, int waitSign) {
        turn.release();
        return consume(wake, waitSign, [&] {
            turnTaken_ = true;
            turn.queue_ = this;
        });
    }
    QueueEntry<T> takeInTurn() {
        QueueEntry<T> entry = flushing();
        endTurn();
        return entry;
    }
    void endTurn() {
        const Lock arriving(arriving_);
        turnTaken_ = false;
        consumers_.changed.notify_all();
    }

    // Consumers and producers have an end and a lock each; who needs both takes
    // the consumers' first.
    alignas(64) std::mutex taking_;
    std::deque<QueueEntry<T>, Allocator> front_;
    std::uint64_t headNumber_ = 0;
    std::atomic<bool> turnTaken_{false};

    alignas(64) std::mutex arriving_;
    std::deque<QueueEntry<T>, Allocator> back_;
    bool posted_ = false;
    Sleepers consumers_;
    Sleepers producers_;

    alignas(64) std::atomic<std::size_t> count_{0};
    std::atomic<std::size_t> stops_{0};  // stop entries among them
    std::atomic<std::uint32_t> maxEntries_{defaultMaxEntries};
    std::atomic<std::int32_t> waitTime_{0};
};

}  // namespace zar
