/*
 * Builds a verb in the caller's buffer. The constructor zeroes the fixed part, the put methods
 * append content at end_, with offset and length recorded in the slot of a field that has one, and
 * finish writes the header last, when the length is known. A failure is kept in rc_ and handed out
 * by finish.
 */
#include "wire/verb_writer.h"

#include <algorithm>

#include "base/codes.h"

namespace zar {

VerbWriter::VerbWriter(std::span<std::uint8_t> room, std::uint32_t code, std::size_t fixedPart,
                       const TextRules& rules)
    : room_(room),
      rules_(rules),
      code_(code),
      at_(verbHeaderSize(code)),
      fixedEnd_(fixedPart),
      area_(fixedPart),
      end_(fixedPart) {
    if (fixedPart > room.size()) {
        fail(rc::invalidParameter);
        // With no room and the marks at zero, later calls find nothing to write into.
        room_ = {};
        at_ = fixedEnd_ = area_ = end_ = 0;
        return;
    }
    // A slot that is not filled keeps length zero, which a reader takes as empty.
    std::memset(room.data(), 0, fixedPart);
}

void VerbWriter::variableArea(std::size_t start) {
    if (rc_.failed()) return;
    if (start > room_.size()) return fail(rc::invalidParameter);
    // Zeros up to the longer of the two: an older version may keep the length of the newer one.
    if (start > fixedEnd_) {
        std::memset(room_.data() + fixedEnd_, 0, start - fixedEnd_);
        fixedEnd_ = start;
    }
    // end_ goes back to the start of the area, so this must come before any content is placed.
    area_ = end_ = start;
}

void VerbWriter::placed(std::size_t slot, std::size_t length) {
    if (rc_.failed() || length == 0) return;
    // The content already stands at end_. With area_ 20 and end_ 32, five bytes get offset 12 and
    // length 5, and end_ becomes 37.
    const std::size_t offset = end_ - area_;
    if (offset > longestField || length > longestField) return fail(rc::invalidParameter);
    storeAt(room_.data() + slot, static_cast<std::uint16_t>(offset));
    storeAt(room_.data() + slot + 2, static_cast<std::uint16_t>(length));
    end_ += length;
}

void VerbWriter::putBytes(std::size_t slot, ByteView bytes) {
    if (bytes.size() > freeRoom().size()) return fail(rc::invalidParameter);
    if (!bytes.empty()) std::memcpy(freeRoom().data(), bytes.data(), bytes.size());
    placed(slot, bytes.size());
}

void VerbWriter::putText(std::size_t slot, const TextValue& text, FieldKind kind, std::size_t most) {
    if (text.empty() || rc_.failed()) return;
    std::size_t length = 0;
    const Rc rc = text.write(kind, freeRoom(), length, rules_);
    if (rc.failed()) return fail(rc);
    if (length > most) return fail(rc::nameTooLong);
    placed(slot, length);
}

void VerbWriter::putCounted(const TextValue& text, FieldKind kind) {
    if (rc_.failed()) return;
    if (freeRoom().size() < 2) return fail(rc::invalidParameter);
    std::size_t length = 0;
    const Rc rc = text.write(kind, freeRoom().subspan(2), length, rules_);
    if (rc.failed()) return fail(rc);
    if (length > longestField) return fail(rc::nameTooLong);
    storeAt(freeRoom().data(), static_cast<std::uint16_t>(length));
    end_ += 2 + length;
}

void VerbWriter::place() {
    for (std::size_t i = 0; i < postponedCount_; ++i)
        postponed_[i].put(*this, postponed_[i].slot, postponed_[i].value);
    // Cleared so that finish, which calls this again, places nothing twice.
    postponedCount_ = 0;
}

void VerbWriter::rest(const char*, ByteView data) {
    if (data.size() > freeRoom().size()) return fail(rc::invalidParameter);
    // A sender of file data reads it into place; then nothing moves.
    if (!data.empty() && data.data() != freeRoom().data())
        std::memmove(freeRoom().data(), data.data(), data.size());
    end_ += data.size();
}

Rc VerbWriter::finish(std::size_t spareBytes) {
    // Postponed fields can still fail, so they go before the check.
    place();
    if (rc_.failed()) return rc_;
    if (spareBytes > freeRoom().size()) return rc::invalidParameter;
    if (spareBytes > 0) std::memset(freeRoom().data(), 0, spareBytes);
    end_ += spareBytes;
    // The area may begin inside the fixed part: with end_ 30 and fixedEnd_ 40 the length is still
    // 40.
    return putVerbHeader(room_, code_, std::max(end_, fixedEnd_)) ? rc::success : rc::invalidParameter;
}

}  // namespace zar
