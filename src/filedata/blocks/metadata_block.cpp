/*
 * Collects a whole metadata block in memory, since its size has to be told before the first byte
 * goes out, and then copies it out in pieces. On the way back the pieces are joined until the
 * announced size is reached, and restore_ gets them in one call.
 */
#include <algorithm>
#include <cstring>

#include "filedata/blocks/mechanism.h"
#include "filedata/codes.h"

namespace zar {

Rc MetadataBlock::beginRead(std::uint64_t& size) {
    done_ = 0;
    block_.clear();
    const Rc rc = collect_(object_, block_);
    size = rc.ok() ? block_.size() : 0;
    return rc;
}

Rc MetadataBlock::read(std::span<std::uint8_t> room, std::size_t& count) {
    count = std::min(room.size(), block_.size() - done_);
    std::memcpy(room.data(), block_.data() + done_, count);
    done_ += count;
    return {};
}

Rc MetadataBlock::beginWrite(std::uint64_t size) {
    block_.clear();
    if (size > limit_) return rc::attributesUnreadable;
    expected_ = static_cast<std::size_t>(size);
    return size ? Rc() : restore_(object_, {});
}

Rc MetadataBlock::write(ByteView bytes) {
    // A block that comes whole is restored straight from the caller's buffer, without a copy.
    if (block_.empty() && bytes.size() == expected_) return restore_(object_, bytes);
    block_.insert(block_.end(), bytes.begin(), bytes.end());
    return block_.size() == expected_ ? restore_(object_, block_) : Rc();
}

}  // namespace zar
