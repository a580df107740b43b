// Verb buffers and who owns them. A buffer holds one verb of up to 1 MiB; it is
// borrowed from its connection's pool, filled or read in place, and goes back by
// itself. A buffer that was sent belongs to the other end. Small verbs may arrive
// several in one buffer: then each has a lease of its own part.
#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "options/codes.h"
#include "wire/header.h"
#include "wire/verb_reader.h"

namespace zar {

class VerbBufferPool;
struct VerbBuffer;

// A borrowed buffer. Empty when there was none to be had: the connection has ended.
class BufferLease {
public:
    BufferLease() = default;
    BufferLease(BufferLease&& other) noexcept
        : buffer_(std::exchange(other.buffer_, nullptr)), room_(std::exchange(other.room_, {})) {}
    BufferLease& operator=(BufferLease&& other) noexcept;
    ~BufferLease() { giveBack(); }

    explicit operator bool() const { return buffer_ != nullptr; }
    std::span<std::uint8_t> room() const { return room_; }
    void giveBack();

    // One more lease of the same buffer. It goes back with the last of them.
    BufferLease part(std::size_t start, std::size_t size) const;
    // With all of the room: this one, or a copy when it is only a part.
    BufferLease whole() &&;

private:
    friend class VerbBufferPool;
    BufferLease(VerbBuffer* buffer, std::span<std::uint8_t> room) : buffer_(buffer), room_(room) {}

    VerbBuffer* buffer_ = nullptr;
    std::span<std::uint8_t> room_;
};

// The buffers of one connection. They are made when they are first needed, and
// the one that came back last is lent first, while the caches still know it.
// Any thread may borrow and give back.
class VerbBufferPool : public std::enable_shared_from_this<VerbBufferPool> {
public:
    static constexpr std::size_t standardSize = 17;

    static std::shared_ptr<VerbBufferPool> make(std::size_t most = standardSize);
    VerbBufferPool(const VerbBufferPool&) = delete;
    VerbBufferPool& operator=(const VerbBufferPool&) = delete;
    ~VerbBufferPool();

    // Waits while every buffer is lent. Empty once the pool is closed, the
    // calling thread is asked to stop, or memory is refused.
    BufferLease borrow();
    // Ends every wait, now and later. Buffers that are lent stay valid.
    void close();

    std::size_t lent() const;

private:
    friend class BufferLease;
    explicit VerbBufferPool(std::size_t most);
    void take(VerbBuffer* buffer);

    mutable std::mutex mutex_;
    std::condition_variable_any returned_;
    std::vector<std::unique_ptr<VerbBuffer>> all_;
    std::vector<VerbBuffer*> free_;
    const std::size_t most_;
    bool closed_ = false;
};

// A verb as it came from the other end, with the buffer it lies in. Texts and
// bytes read out of it live as long as it does. Receiving into it again gives
// the old buffer back first.
class ReceivedVerb {
public:
    bool empty() const { return !view_; }
    // There is a verb.
    const VerbView& view() const { return *view_; }
    std::uint32_t code() const { return view_->code(); }
    template <class Verb>
    bool is() const {
        return view_ && view_->is<Verb>();
    }
    // rc::outOfSequence for another verb, or one with a field outside itself.
    Rc read(auto& verb) const { return view_ ? readVerb(*view_, verb) : rc::outOfSequence; }

    // The buffer, to pass it on unchanged or to answer in it.
    BufferLease take() {
        view_.reset();
        return std::move(buffer_).whole();
    }
    void clear() {
        view_.reset();
        buffer_.giveBack();
    }
    // Takes the buffer over; false when no sound verb stands at its start.
    bool hold(BufferLease& buffer);

private:
    BufferLease buffer_;
    std::optional<VerbView> view_;
};

}  // namespace zar
