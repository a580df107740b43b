#include "vserver/sets/volume_reader.h"

#include <algorithm>

#include "platform/files.h"

namespace zar {

// Many verbs are small, and the system reads ahead by itself.
static constexpr std::size_t blockSize = 256 * 1024;

Rc QzcPvrObj::pvrMountVolume(std::u16string_view name) {
    constexpr Rc cannotOpen{112};
    Rc rc = psFileOpen(file_, name, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING, FILE_FLAG_SEQUENTIAL_SCAN);
    if (rc.ok()) rc = psFileSeekEx(file_, 0, SeekFrom::end, &size_);
    if (rc.ok()) rc = pvrGoToHomePosition();
    return rc.ok() ? rc : cannotOpen;
}

Rc QzcPvrObj::pvrGoToHomePosition() {
    block_.clear();
    taken_ = 0;
    next_ = 0;
    return psFileSeekEx(file_, 0);
}

Rc QzcPvrObj::pvrRead(std::span<std::uint8_t> room, std::size_t& got) {
    got = 0;
    while (got < room.size()) {
        if (taken_ == block_.size()) {
            std::size_t size = 0;
            block_.resize(blockSize);
            const Rc rc = psFileReadFull(file_, block_, size);
            block_.resize(rc.ok() ? size : 0);
            taken_ = 0;
            next_ += block_.size();
            if (rc.failed()) return rc;
            if (size == 0) return rc::finished;
        }
        const std::size_t part = std::min(room.size() - got, block_.size() - taken_);
        std::copy_n(block_.begin() + static_cast<std::ptrdiff_t>(taken_), part,
                    room.begin() + static_cast<std::ptrdiff_t>(got));
        taken_ += part;
        got += part;
    }
    return {};
}

Rc QzcPvrObj::pvrSkip(std::uint64_t size, std::uint64_t& skipped) {
    skipped = std::min<std::uint64_t>(size, block_.size() - taken_);
    taken_ += static_cast<std::size_t>(skipped);
    if (skipped == size) return {};
    const std::uint64_t jump = std::min(size - skipped, size_ - std::min(size_, next_));
    next_ += jump;
    skipped += jump;
    if (const Rc rc = psFileSeekEx(file_, static_cast<std::int64_t>(next_)); rc.failed()) return rc;
    return skipped == size ? rc::success : rc::finished;
}

}  // namespace zar
