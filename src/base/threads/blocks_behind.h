// Blocks of data that a crew works through in their order, one at a time, while their owner fills the
// next ones. Their memory is used again.
//
//     BlocksBehind<Block> behind(crew, [this](const Block& block) noexcept { digest(block); });
//     behind.put(block);      leaves an empty one; waits when the crew is far behind
//     behind.wait();          until all are done
//
// A block has clear().
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <deque>
#include <functional>
#include <mutex>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/threads/crew.h"

namespace zar {

template <class Block>
class BlocksBehind : NoCopy {
public:
    template <class Work>
    requires std::is_nothrow_invocable_v<Work&, const Block&> BlocksBehind(Crew& crew, Work work)
        : crew_(crew), work_(std::move(work)) {
        idle_.reserve(mostBlocks + 1);
    }
    ~BlocksBehind() { wait(); }

    void put(Block& block) {
        Lock lock(mutex_);
        waitUntil(lock, [this] { return full_.size() < mostBlocks; });
        std::swap(full_.emplace_back(), block);
        if (!idle_.empty()) {
            block = std::move(idle_.back());
            idle_.pop_back();
        }
        if (std::exchange(working_, true)) return;
        lock.unlock();
        crew_.run([this]() noexcept { work(); });
    }

    void wait() {
        Lock lock(mutex_);
        waitUntil(lock, [this] { return !working_; });
    }

private:
    using Lock = std::unique_lock<std::mutex>;
    static constexpr std::size_t mostBlocks = 8;

    // The crew does this better than its owner; but its threads may have ended.
    void waitUntil(Lock& lock, auto&& done) {
        constexpr auto patience = std::chrono::milliseconds(50);
        while (!changed_.wait_for(lock, patience, done)) {
            lock.unlock();
            crew_.lendHand();
            lock.lock();
        }
    }

    void work() {
        Lock lock(mutex_);
        while (!full_.empty()) {
            Block block = std::move(full_.front());
            full_.pop_front();
            lock.unlock();
            work_(block);
            block.clear();
            lock.lock();
            if (idle_.size() < idle_.capacity()) idle_.push_back(std::move(block));
            changed_.notify_all();
        }
        working_ = false;
        changed_.notify_all();
    }

    Crew& crew_;
    const std::function<void(const Block&)> work_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Block> full_;
    std::vector<Block> idle_;
    bool working_ = false;
};

}  // namespace zar
