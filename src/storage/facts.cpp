/*
 * Writes numbers and texts of facts as differences from the same field of an earlier fact, and
 * reads them back. Both sides carry their history along through last_ and field_, so the reader
 * has to take the same fields in the same order, leaving out none. Once a read fails, ok_ stays
 * false and later reads give nothing new.
 */
#include "storage/facts.h"

#include <algorithm>
#include <cstring>

namespace zar {
namespace {

// How many bytes are the same from here on.
std::size_t sameFrom(ByteView a, ByteView b, std::size_t at) {
    const std::size_t end = std::min(a.size(), b.size()), start = at;
    while (at + 8 <= end && std::memcmp(a.data() + at, b.data() + at, 8) == 0) at += 8;
    while (at < end && a[at] == b[at]) ++at;
    return at > start ? at - start : 0;
}

constexpr std::size_t worthSkipping = 4;

}  // namespace

// Seven bits to a byte, lowest first, with the top bit set while more follow: 300 becomes AC 02.
void putNumber(std::vector<std::uint8_t>& bytes, std::uint64_t value) {
    for (; value >= 0x80; value >>= 7) bytes.push_back(static_cast<std::uint8_t>(value | 0x80));
    bytes.push_back(static_cast<std::uint8_t>(value));
}

bool takeNumber(ByteView& bytes, std::uint64_t& value) {
    value = 0;
    for (unsigned shift = 0; shift < 64 && !bytes.empty(); shift += 7) {
        const std::uint8_t byte = bytes.front();
        bytes = bytes.subspan(1);
        value |= std::uint64_t{byte & 0x7Fu} << shift;
        if (byte < 0x80) return true;
    }
    // No last byte within ten, or the input ended: value is 0, but the bytes are used up.
    value = 0;
    return false;
}

void FactWriter::number(std::uint64_t value) {
    // The subtraction may wrap below zero; the addition in FactReader::number wraps back.
    std::uint64_t& before = last_->numbers[field_++];
    plain(folded(value - before));
    before = value;
}

// Its size, then by turns: how many bytes are as before, how many differ, and these.
void FactWriter::operator()(const ByteView& text) {
    std::vector<std::uint8_t>& before = last_->texts[field_++];
    plain(text.size());
    std::size_t at = 0;
    while (at < text.size()) {
        const std::size_t same = sameFrom(text, before, at);
        at += same;
        const std::size_t start = at;
        while (at < text.size()) {
            const std::size_t next =
                at < before.size() && text[at] == before[at] ? sameFrom(text, before, at) : 0;
            // After "abcdef", "abXdef" is written as 6, 2, 1, X, 3, 0. In "abXdeY" the equal "de"
            // is too short to pay for two more counts, which gives 6, 2, 4, XdeY.
            if (next >= worthSkipping || (next > 0 && at + next == text.size())) break;
            at += std::max<std::size_t>(next, 1);
        }
        plain(same);
        plain(at - start);
        bytes_.insert(bytes_.end(), text.begin() + static_cast<std::ptrdiff_t>(start),
                      text.begin() + static_cast<std::ptrdiff_t>(at));
    }
    before.assign(text.begin(), text.end());
}

std::uint8_t FactReader::begin() {
    if (bytes_.empty() || !ok_) return 0;
    const std::uint8_t kind = bytes_.front();
    bytes_ = bytes_.subspan(1);
    ok_ = kind > 0 && kind < kinds;
    if (!ok_) return 0;
    last_ = &history_[kind];
    field_ = 0;
    return kind;
}

std::uint64_t FactReader::plain() {
    std::uint64_t value = 0;
    ok_ = ok_ && takeNumber(bytes_, value);
    return value;
}

std::uint64_t FactReader::number() {
    std::uint64_t& before = last_->numbers[field_++];
    before += unfolded(plain());
    return before;
}

void FactReader::operator()(ByteView& text) {
    std::vector<std::uint8_t>& last = last_->texts[field_++];
    const std::uint64_t size = plain();
    // A text is never longer than what it was like and what is still to come.
    ok_ = ok_ && size <= last.size() + bytes_.size();
    std::size_t at = 0;
    const std::size_t known = last.size();
    if (ok_) last.resize(static_cast<std::size_t>(size));
    while (ok_ && at < size) {
        const std::uint64_t same = plain(), changed = plain();
        // Each turn must move on, or the loop would not end. Equal bytes may come only from the
        // old text, not from what resize added, and same is tested before it is subtracted.
        ok_ = ok_ && same + changed > 0 && same <= size - at && changed <= size - at - same &&
              (same == 0 || at + same <= known) && changed <= bytes_.size();
        if (!ok_) break;
        at += static_cast<std::size_t>(same);
        std::copy_n(bytes_.begin(), changed, last.begin() + static_cast<std::ptrdiff_t>(at));
        bytes_ = bytes_.subspan(static_cast<std::size_t>(changed));
        at += static_cast<std::size_t>(changed);
    }
    // Points into the history: valid until the next fact of this kind is read.
    text = ok_ ? ByteView(last) : ByteView();
}

}  // namespace zar
