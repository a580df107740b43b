#include "session/conversation/verb_queue.h"

#include <chrono>
#include <thread>

#include "wire/header.h"

namespace zar {
namespace {

inline void relax() {
#if defined(__x86_64__)
    __builtin_ia32_pause();
#elif defined(__aarch64__)
    asm volatile("yield");
#endif
}

// The answer to a small question comes within this time; longer work is worth a sleep.
constexpr auto openEyes = std::chrono::microseconds(20);
constexpr unsigned triesAgain = 8;

constexpr std::size_t mostBytes = 2 * longestVerb;

bool changesSoon(const std::atomic<std::uint32_t>& counter, std::uint32_t seen) {
    static const bool alone = std::thread::hardware_concurrency() < 2;
    if (alone) return false;
    const auto until = std::chrono::steady_clock::now() + openEyes;
    do {
        for (int i = 0; i < 32; ++i) {
            if (counter.load(std::memory_order_acquire) != seen) return true;
            relax();
        }
    } while (std::chrono::steady_clock::now() < until);
    return false;
}

}  // namespace

// Returns as soon as the counter has another value.
void VerbQueue::Patience::wait(const std::atomic<std::uint32_t>& counter, std::uint32_t seen) {
    // On a busy machine open eyes only keep the other side from its work.
    if (pays_ || ++tries_ % triesAgain == 0) pays_ = changesSoon(counter, seen);
    if (pays_) return;
    std::unique_lock lock(mutex_);
    sleeps_ = true;
    changed_.wait(lock, [&] { return counter.load() != seen; });
    sleeps_ = false;
}

// Either this sees who sleeps, or that one sees the change before it does.
void VerbQueue::Patience::wake() {
    if (!sleeps_) return;
    { const std::lock_guard lock(mutex_); }
    changed_.notify_one();
}

bool VerbQueue::hasRoom(std::uint32_t taken, std::size_t size, bool last) const {
    const std::uint32_t inside = count(written_.load(std::memory_order_relaxed) - taken);
    if (inside == 0 || last) return inside < places;
    return inside < usedPlaces && bytes_.load(std::memory_order_relaxed) + size <= mostBytes;
}

VerbQueue::Outcome VerbQueue::put(BufferLease& buffer, std::size_t size, bool last) {
    std::uint32_t taken;
    while (true) {
        taken = taken_.load(std::memory_order_acquire);
        if (taken & aborted) return Outcome::aborted;
        if (taken & ended) return Outcome::ended;
        if (hasRoom(taken, size, last)) break;
        writer_.wait(taken_, taken);
    }
    const std::uint32_t at = count(written_.load(std::memory_order_relaxed));
    ring_[at % places] = {std::move(buffer), size};
    bytes_.fetch_add(size, std::memory_order_relaxed);
    written_.fetch_add(place);
    reader_.wake();
    return Outcome::done;
}

VerbQueue::Outcome VerbQueue::take(BufferLease& buffer, std::size_t& size) {
    const std::uint32_t at = count(taken_.load(std::memory_order_relaxed));
    while (true) {
        const std::uint32_t written = written_.load(std::memory_order_acquire);
        if (written & aborted) return Outcome::aborted;
        if (count(written) != at) break;
        if (written & ended) return Outcome::ended;
        reader_.wait(written_, written);
    }
    Place& from = ring_[at % places];
    buffer = std::move(from.buffer);
    size = from.size;
    bytes_.fetch_sub(size, std::memory_order_relaxed);
    taken_.fetch_add(place);
    writer_.wake();
    return Outcome::done;
}

void VerbQueue::tell(std::uint32_t what) {
    written_.fetch_or(what);
    reader_.wake();
    taken_.fetch_or(what);
    writer_.wake();
}

}  // namespace zar
