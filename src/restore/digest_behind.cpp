/*
 * Computes an MD5 on a crew's threads while the caller goes on. add() fills block_ and queues each
 * full block, and one work() at a time empties the queue in order; mutex_ guards the queue, the
 * spare blocks and working_. begin() and finish() call drain() first, after which no work()
 * touches md5_ or rc_ and the caller may use them without the lock.
 */
#include "restore/digest_behind.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace zar {
namespace {

constexpr std::size_t blockSize = 1 << 20, mostBlocks = 8;

}  // namespace

Rc DigestBehind::begin() {
    drain();
    block_.clear();
    return rc_ = md5_.DigestInit();
}

void DigestBehind::add(ByteView bytes) {
    while (!bytes.empty()) {
        const ByteView some = bytes.first(std::min(bytes.size(), blockSize - block_.size()));
        block_.insert(block_.end(), some.begin(), some.end());
        bytes = bytes.subspan(some.size());
        // A full block leaves at once, so the next round has room for at least one byte.
        if (block_.size() == blockSize) send();
    }
}

Rc DigestBehind::finish(Md5Value& value) {
    drain();
    if (rc_.ok()) rc_ = md5_.DigestData(block_);
    return rc_.ok() ? md5_.DigestFinal(value) : rc_;
}

void DigestBehind::send() {
    Lock lock(mutex_);
    waitUntil(lock, [this] { return full_.size() < mostBlocks; });
    full_.push_back(std::move(block_));
    block_.clear();
    if (!idle_.empty()) {
        block_ = std::move(idle_.back());
        idle_.pop_back();
    }
    // A second work() could digest blocks out of order; the running one finds this block itself.
    if (std::exchange(working_, true)) return;
    lock.unlock();
    crew_.run([this] { work(); });
}

void DigestBehind::drain() {
    Lock lock(mutex_);
    waitUntil(lock, [this] { return !working_; });
}

// The crew does this better than who has to write; but its threads may have ended.
template <class Done>
void DigestBehind::waitUntil(Lock& lock, Done&& done) {
    constexpr auto patience = std::chrono::milliseconds(50);
    while (!changed_.wait_for(lock, patience, done)) {
        // The job run here may be work(), which needs the lock.
        lock.unlock();
        crew_.lendHand();
        lock.lock();
    }
}

void DigestBehind::work() {
    Lock lock(mutex_);
    while (!full_.empty()) {
        Block block = std::move(full_.front());
        full_.pop_front();
        lock.unlock();
        const Rc rc = md5_.DigestData(block);
        block.clear();
        lock.lock();
        if (rc.failed()) rc_ = rc;
        idle_.push_back(std::move(block));
        changed_.notify_all();
    }
    // Cleared under the lock that saw full_ empty, so send() can't queue a block that nobody
    // takes.
    working_ = false;
    changed_.notify_all();
}

}  // namespace zar
