#include "session/transport/stuck_lines.h"

namespace zar {

namespace {

constexpr std::uint64_t greeting = 64 * 1024;  // and what belongs to it

}  // namespace

void StuckLines::noteStuck(std::uint64_t confirmed) {
    if (confirmed >= greeting) return;
    const std::lock_guard lock(mutex_);
    const Clock::time_point now = Clock::now();
    // What went for so long was good, however little it was.
    if (first_ == Clock::time_point() || now - last_ >= std::chrono::hours(1)) first_ = now;
    last_ = now;
    ++count_;
}

void StuckLines::noteEnd(std::uint64_t confirmed) {
    const std::lock_guard lock(mutex_);
    if (confirmed >= greeting) first_ = last_ = {};
}

int StuckLines::largestSegment() const {
    constexpr int inTunnels = 1200, everywhere = 536;
    const std::lock_guard lock(mutex_);
    return count_ == 0 ? 0 : count_ == 1 ? inTunnels : everywhere;
}

std::chrono::steady_clock::duration StuckLines::lasting() const {
    const std::lock_guard lock(mutex_);
    return last_ - first_;
}

}  // namespace zar
