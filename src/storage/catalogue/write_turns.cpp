#include "storage/catalogue/write_turns.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "platform/files/files.h"
#include "storage/processor_share.h"

namespace zar {
namespace {

// Who comes next stands in the door, so that nobody who has just written passes him.
constexpr OVERLAPPED door{0, 2}, room{0, 3};

bool take(HANDLE file, OVERLAPPED place) {
    return LockFileEx(file, LOCKFILE_EXCLUSIVE_LOCK | LOCKFILE_FAIL_IMMEDIATELY, 0, 1, 0, &place);
}

void leave(HANDLE file, OVERLAPPED place) {
    (void)UnlockFileEx(file, 0, 1, 0, &place);
}

thread_local std::int64_t workingFor = 0;

}  // namespace

void WriteTurns::workFor(std::int64_t node) {
    workingFor = node;
}

void WriteTurns::lock() {
    hurry(true);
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
    lock.unlock();
    if (file_) waitForProcesses();
}

// One that was stopped in the middle is left to the database, which says so in the end.
void WriteTurns::waitForProcesses() {
    const Clock::time_point end = Clock::now() + std::chrono::seconds(10);
    const auto get = [&](OVERLAPPED place) {
        bool has = take(file_, place);
        // Where the file system has no locks, nobody else gets one either.
        while (!has && GetLastError() == ERROR_LOCK_VIOLATION && Clock::now() < end) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            has = take(file_, place);
        }
        return has;
    };
    if (!get(door)) return;
    isLocked_ = get(room);
    leave(file_, door);
}

void WriteTurns::letProcessesIn() {
    if (std::exchange(isLocked_, false)) leave(file_, room);
}

void WriteTurns::unlock() {
    letProcessesIn();
    hurry(false);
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
