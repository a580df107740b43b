#include "storage/catalogue/write_turns.h"

#include <algorithm>
#include <iterator>

namespace zar {
namespace {

thread_local std::int64_t workingFor = 0;

}  // namespace

void WriteTurns::workFor(std::int64_t node) {
    workingFor = node;
}

void WriteTurns::lock() {
    std::unique_lock lock(mutex_);
    const std::int64_t node = workingFor;
    // Who comes back has saved up nothing.
    Clock::duration& used = used_[node];
    used = std::max(used, reached_);
    if (taken_) {
        Waiting mine{node};
        waiting_.push_back(&mine);
        mine.woken.wait(lock, [&] { return mine.hasTurn; });
    }
    taken_ = true;
    node_ = node;
    reached_ = std::max(reached_, used_[node]);
    since_ = Clock::now();
}

void WriteTurns::unlock() {
    const std::lock_guard lock(mutex_);
    used_[node_] += Clock::now() - since_;
    if (waiting_.empty()) {
        taken_ = false;
        std::erase_if(used_, [&](const auto& each) { return each.second <= reached_; });
        return;
    }
    const auto next = std::ranges::min_element(waiting_, {}, [&](const Waiting* one) {
        return one->node == administrator ? Clock::duration::min() : used_[one->node];
    });
    Waiting* const chosen = *next;
    waiting_.erase(next);
    chosen->hasTurn = true;
    chosen->woken.notify_one();
}

}  // namespace zar
