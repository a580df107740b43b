#include "vserver/sets/volume_reader.h"

#include <algorithm>

namespace zar {

Rc QzcPvrObj::pvrMountVolume(const pvrOpenRequest& request) {
    block_.clear();
    taken_ = 0;
    if (request.isTape)
        device_ = std::make_unique<QzcPvrTapeObj>();
    else
        device_ = std::make_unique<QzcPvrFileObj>();
    return device_->devOpen(request);
}

Rc QzcPvrObj::pvrGoToHomePosition() {
    block_.clear();
    taken_ = 0;
    return device_->devGoToHomePosition();
}

Rc QzcPvrObj::nextBlock() {
    std::size_t size = 0;
    block_.resize(device_->blockSize());
    const Rc rc = device_->devRead(block_, size);
    block_.resize(rc.ok() ? size : 0);
    taken_ = 0;
    return rc;
}

Rc QzcPvrObj::pvrRead(std::span<std::uint8_t> room, std::size_t& got) {
    got = 0;
    while (got < room.size()) {
        if (taken_ == block_.size())
            if (const Rc rc = nextBlock(); rc.failed()) return rc;
        const std::size_t part = std::min(room.size() - got, block_.size() - taken_);
        std::copy_n(block_.begin() + static_cast<std::ptrdiff_t>(taken_), part,
                    room.begin() + static_cast<std::ptrdiff_t>(got));
        taken_ += part;
        got += part;
    }
    return {};
}

Rc QzcPvrObj::pvrSkip(std::uint64_t size, std::uint64_t& skipped) {
    skipped = 0;
    while (true) {
        const std::uint64_t part = std::min<std::uint64_t>(size - skipped, block_.size() - taken_);
        taken_ += static_cast<std::size_t>(part);
        skipped += part;
        if (skipped < size) skipped += device_->devSkip(size - skipped);
        if (skipped == size) return {};
        if (const Rc rc = nextBlock(); rc.failed()) return rc;
    }
}

}  // namespace zar
