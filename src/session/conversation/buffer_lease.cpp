#include "session/conversation/buffer_lease.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <new>

#include "base/threads/threads.h"

namespace zar {

using namespace std::chrono_literals;

struct VerbBuffer {
    std::atomic<unsigned> leases;
    std::shared_ptr<VerbBufferPool> pool;  // while it is lent
    std::uint8_t bytes[verbBufferSize];
};

BufferLease& BufferLease::operator=(BufferLease&& other) noexcept {
    if (this != &other) {
        giveBack();
        buffer_ = std::exchange(other.buffer_, nullptr);
        room_ = std::exchange(other.room_, {});
    }
    return *this;
}

void BufferLease::giveBack() {
    if (!buffer_) return;
    VerbBuffer* const buffer = std::exchange(buffer_, nullptr);
    room_ = {};
    if (buffer->leases.fetch_sub(1, std::memory_order_acq_rel) > 1) return;
    const std::shared_ptr<VerbBufferPool> pool = std::move(buffer->pool);  // may end with this lease
    pool->take(buffer);
}

BufferLease BufferLease::part(std::size_t start, std::size_t size) const {
    buffer_->leases.fetch_add(1, std::memory_order_relaxed);
    return BufferLease(buffer_, room_.subspan(start, size));
}

BufferLease BufferLease::whole() && {
    if (room_.empty() || room_.size() == verbBufferSize) return std::move(*this);
    BufferLease copy = buffer_->pool->borrow();
    if (copy) std::memcpy(copy.room().data(), room_.data(), room_.size());
    giveBack();
    return copy;
}

VerbBufferPool::VerbBufferPool(std::size_t most) : most_(most) {
    free_.reserve(most);
}

VerbBufferPool::~VerbBufferPool() = default;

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
        std::unique_ptr<VerbBuffer> made(new (std::nothrow) VerbBuffer);
        if (!made) return {};
        free_.push_back(made.get());
        all_.push_back(std::move(made));
    }
    VerbBuffer* const buffer = free_.back();
    free_.pop_back();
    buffer->leases.store(1, std::memory_order_relaxed);
    buffer->pool = shared_from_this();
    return BufferLease(buffer, buffer->bytes);
}

void VerbBufferPool::take(VerbBuffer* buffer) {
    bool worthACall;
    {
        const std::lock_guard lock(mutex_);
        free_.push_back(buffer);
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
