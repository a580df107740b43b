#include "vserver/sets/volume_reader.h"

#include <algorithm>
#include <utility>

namespace zar {

Rc QzcPvrObj::pvrMountVolume(const pvrOpenRequest& request) {
    constexpr std::size_t usual = 3, least = 2, most = 64;
    resetBuffers();
    buffers_ = request.buffers == 0 ? usual : std::clamp(request.buffers, least, most);
    // One more may wait, and another is being filled.
    const auto waiting = static_cast<std::int32_t>(buffers_ - 2);
    fullBuffs_.changeMaxEntries(waiting - static_cast<std::int32_t>(fullBuffs_.getMaxEntries()));
    device_ = new_PvrDevice(request.isTape);
    return device_->devOpen(request);
}

Rc QzcPvrObj::pvrGoToHomePosition() {
    resetBuffers();
    return device_->devGoToHomePosition();
}

// --- Reading ahead ---

QzcPvrObj::Block QzcPvrObj::readBlock() {
    QueueEntry<Block> used = freeBuffs_.flushing();
    Block block = used.hasValue() ? std::move(*used) : Block();
    std::size_t size = 0;
    block.bytes.resize(device_->blockSize());
    block.end = device_->devRead(block.bytes, size);
    block.bytes.resize(block.end.ok() ? size : 0);
    return block;
}

void QzcPvrObj::pvrReadThread() {
    while (!threadStopRequested()) {
        Block block = readBlock();
        const bool isLast = block.end.failed();
        // Who is stopped while there is no room still leaves what the device has given.
        if (fullBuffs_.insert(std::move(block)).failed()) (void)fullBuffs_.insertB4DT(std::move(block));
        if (isLast) return;
    }
}

void QzcPvrObj::stopReading() {
    reader_.requestStop();
    reader_.join();
}

void QzcPvrObj::resetBuffers() {
    stopReading();
    while (fullBuffs_.flushing().hasValue()) {
    }
    current_ = {};
    taken_ = 0;
    readsOn_ = false;
}

// --- The consumer's side ---

Rc QzcPvrObj::nextBlock() {
    if (current_.end.failed()) return current_.end;
    const bool readsOn = std::exchange(readsOn_, true);
    (void)freeBuffs_.insertB4DT(std::exchange(current_, {}));
    taken_ = 0;
    QueueEntry<Block> next;
    if (!reader_.running())
        next = fullBuffs_.flushing();
    else if (const Rc rc = fullBuffs_.get(next); rc.failed())
        return rc;
    if (next.hasValue()) {
        current_ = std::move(*next);
    } else {
        current_ = readBlock();
        // Without a thread it goes on like this.
        if (readsOn && current_.end.ok())
            (void)BeginNamedThread(
                reader_, u"volume reader", [this] { pvrReadThread(); }, ThreadLimit::helps);
    }
    return current_.end;
}

Rc QzcPvrObj::pvrRead(std::span<std::uint8_t> room, std::size_t& got) {
    got = 0;
    while (got < room.size()) {
        if (taken_ == current_.bytes.size())
            if (const Rc rc = nextBlock(); rc.failed()) return rc;
        const std::size_t part = std::min(room.size() - got, current_.bytes.size() - taken_);
        std::copy_n(current_.bytes.begin() + static_cast<std::ptrdiff_t>(taken_), part,
                    room.begin() + static_cast<std::ptrdiff_t>(got));
        taken_ += part;
        got += part;
    }
    return {};
}

Rc QzcPvrObj::pvrSkip(std::uint64_t size, std::uint64_t& skipped) {
    skipped = 0;
    while (true) {
        const std::uint64_t part = std::min<std::uint64_t>(size - skipped, current_.bytes.size() - taken_);
        taken_ += static_cast<std::size_t>(part);
        skipped += part;
        if (skipped == size) return {};
        // What was read ahead comes first.
        if (size - skipped > buffers_ * device_->blockSize()) stopReading();
        if (!reader_.running() && fullBuffs_.count() == 0 && current_.end.ok()) {
            const std::uint64_t jumped = device_->devSkip(size - skipped);
            skipped += jumped;
            readsOn_ &= jumped == 0;
            if (skipped == size) return {};
        }
        if (const Rc rc = nextBlock(); rc.failed()) return rc;
    }
}

}  // namespace zar
