#include "filedata/file_copy.h"

#include <array>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <new>

#include "base/thread_manager.h"

namespace zar {
namespace {

constexpr std::size_t blockSize = 0x40000, blocks = 4;

// The reader owns a block until it is full, the writer until it is written.
class Blocks {
public:
    Blocks() : memory_(std::make_unique_for_overwrite<std::uint8_t[]>(blocks * blockSize)) {}

    void read(fioHandle& source);
    Rc write(const std::function<Rc(ByteView)>& write);
    void endReader();

private:
    std::span<std::uint8_t> room(std::size_t block) {
        return {memory_.get() + block % blocks * blockSize, blockSize};
    }

    const std::unique_ptr<std::uint8_t[]> memory_;
    std::array<std::size_t, blocks> sizes_{};
    std::mutex mutex_;  // guards the rest
    std::condition_variable changed_;
    std::size_t full_ = 0, written_ = 0;  // blocks since the beginning
    Rc readRc_;                           // rc::finished behind the last block
    bool writerEnded_ = false;
};

void Blocks::read(fioHandle& source) {
    std::unique_lock lock(mutex_);
    while (readRc_.ok()) {
        changed_.wait(lock, [this] { return full_ - written_ < blocks || writerEnded_; });
        if (writerEnded_) return;
        lock.unlock();
        std::size_t& size = sizes_[full_ % blocks];
        const Rc rc = fioRead(source, room(full_), size);
        lock.lock();
        full_ += rc.ok();
        readRc_ = rc;
        changed_.notify_all();
    }
}

Rc Blocks::write(const std::function<Rc(ByteView)>& write) {
    std::unique_lock lock(mutex_);
    Rc rc;
    while (rc.ok()) {
        changed_.wait(lock, [this] { return full_ > written_ || readRc_.failed(); });
        if (full_ == written_) break;
        lock.unlock();
        rc = write(room(written_).first(sizes_[written_ % blocks]));
        lock.lock();
        ++written_;
        changed_.notify_all();
    }
    return rc.failed() || readRc_ == rc::finished ? rc : readRc_;
}

void Blocks::endReader() {
    const std::lock_guard lock(mutex_);
    writerEnded_ = true;
    changed_.notify_all();
}

}  // namespace

Rc FileBackupCopy(fioHandle& source, const std::function<Rc(ByteView)>& write) try {
    Blocks shared;
    ManagedThread reader;  // ends before what it uses
    const auto read = [&] { shared.read(source); };
    if (BeginNamedThread(reader, u"Local Copy Reader", read, ThreadLimit::helps).ok()) {
        const struct AtEnd {
            Blocks& blocks;
            ~AtEnd() { blocks.endReader(); }
        } whateverHappens{shared};
        return shared.write(write);
    }
    const auto room = std::make_unique_for_overwrite<std::uint8_t[]>(blockSize);
    std::size_t count = 0;
    Rc rc;
    while ((rc = fioRead(source, {room.get(), blockSize}, count)).ok())
        if (const Rc written = write({room.get(), count}); written.failed()) return written;
    return rc == rc::finished ? rc::success : rc;
} catch (const std::bad_alloc&) {
    return rc::noMemory;
}

}  // namespace zar
