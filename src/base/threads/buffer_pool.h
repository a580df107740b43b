// Large buffers of one size, for data movers. They are made in batches when none is free, come back by
// themselves and are kept until the pool's end.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <new>
#include <span>

namespace zar {

class BufferManagerObject {
public:
    using Buffer = std::span<std::uint8_t>;
    struct GiveBack {
        BufferManagerObject* pool;
        void operator()(Buffer* buffer) const { pool->returnBuffer(buffer); }
    };
    // Ends before the pool does.
    using Lease = std::unique_ptr<Buffer, GiveBack>;

    BufferManagerObject(std::size_t bufferSize, std::size_t refill)
        : size_(std::max(bufferSize, smallestBuffer)), refill_(std::max(refill, smallestRefill)) {}

    // The one that has been free for longest, zeroed when it is new. Null without memory.
    Lease getBuffer() {
        const std::lock_guard lock(mutex_);
        if (free_.empty() && !allocateBuffersOnQueue()) return {nullptr, {this}};
        Buffer* const buffer = free_.front();
        free_.pop_front();
        return {buffer, {this}};
    }
    std::size_t queueSize() {
        const std::lock_guard lock(mutex_);
        return free_.size();
    }

private:
    static constexpr std::size_t smallestBuffer = 262'144, smallestRefill = 10;

    struct Entry {
        std::unique_ptr<std::uint8_t[]> bytes;
        Buffer buffer;
    };

    void returnBuffer(Buffer* buffer) {
        const std::lock_guard lock(mutex_);
        free_.push_back(buffer);
    }
    // Some are better than none.
    bool allocateBuffersOnQueue() try {
        for (std::size_t i = 0; i < refill_; ++i) {
            auto bytes = std::make_unique<std::uint8_t[]>(size_);
            const Buffer buffer(bytes.get(), size_);
            free_.push_back(&all_.emplace_back(Entry{std::move(bytes), buffer}).buffer);
        }
        return true;
    } catch (const std::bad_alloc&) {
        return !free_.empty();
    }

    const std::size_t size_, refill_;
    std::mutex mutex_;
    std::deque<Entry> all_;
    std::deque<Buffer*> free_;
};

}  // namespace zar
