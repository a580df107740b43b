#include "session/buffer_lease.h"

#include <algorithm>
#include <chrono>
#include <new>

#include "base/threads.h"

namespace zar {

using namespace std::chrono_literals;

BufferLease& BufferLease::operator=(BufferLease&& other) noexcept {
    if (this != &other) {
        giveBack();
        pool_ = std::move(other.pool_);
        memory_ = std::exchange(other.memory_, nullptr);
    }
    return *this;
}

void BufferLease::giveBack() {
    if (!memory_) return;
    pool_->take(std::exchange(memory_, nullptr));
    pool_.reset();
}

std::shared_ptr<VerbBufferPool> VerbBufferPool::make(std::size_t most) {
    return std::shared_ptr<VerbBufferPool>(new VerbBufferPool(most));
}

BufferLease VerbBufferPool::borrow() {
    std::unique_lock lock(mutex_);
    const std::stop_token& stop = threadStopToken();
    // Being called for each buffer costs more than the small verbs in them. Several together
    // are worth a call; fewer are found by looking again.
    for (auto nap = 1ms; free_.empty() && all_.size() == most_ && !closed_ && !stop.stop_requested();
         nap = std::min(2 * nap, 64ms))
        returned_.wait_for(lock, stop, nap, [&] { return !free_.empty() || closed_; });
    if (closed_) return {};
    if (free_.empty()) {
        if (all_.size() == most_) return {};  // asked to stop
        std::unique_ptr<std::uint8_t[]> memory(new (std::nothrow) std::uint8_t[verbBufferSize]);
        if (!memory) return {};
        free_.push_back(memory.get());
        all_.push_back(std::move(memory));
    }
    std::uint8_t* memory = free_.back();
    free_.pop_back();
    return BufferLease(shared_from_this(), memory);
}

void VerbBufferPool::take(std::uint8_t* memory) {
    bool worthACall;
    {
        const std::lock_guard lock(mutex_);
        free_.push_back(memory);
        worthACall = free_.size() == std::max<std::size_t>(1, most_ / 2);
    }
    if (worthACall) returned_.notify_all();
}

void VerbBufferPool::close() {
    {
        const std::lock_guard lock(mutex_);
        closed_ = true;
    }
    returned_.notify_all();
}

std::size_t VerbBufferPool::lent() const {
    const std::lock_guard lock(mutex_);
    return all_.size() - free_.size();
}

bool ReceivedVerb::hold(BufferLease& buffer) {
    view_ = VerbView::of(buffer.room());
    if (view_) buffer_ = std::move(buffer);
    return view_.has_value();
}

}  // namespace zar
