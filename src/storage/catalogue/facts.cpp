/*
 * Writes and reads records as differences from the last record of the same kind. Writer and reader
 * build up the same history, so both must go through the same kinds and fields in the same order:
 * the bytes don't say which field they belong to. Each byte also has a place, made of kind, field
 * and part, by which it is coded when packed; the reader works out the same places as it goes.
 * Once the reader has failed it stays so, and ok() has to be asked before its fields are used.
 */
#include "storage/catalogue/facts.h"

#include <cstring>
#include <utility>

namespace zar {
namespace {

// How many bytes are the same from here on.
std::size_t sameFrom(ByteView a, ByteView b, std::size_t at) {
    // The start may lie behind the end of the shorter one: then neither loop runs and the result
    // is 0.
    const std::size_t end = std::min(a.size(), b.size()), start = at;
    while (at + 8 <= end && std::memcmp(a.data() + at, b.data() + at, 8) == 0) at += 8;
    while (at < end && a[at] == b[at]) ++at;
    return at > start ? at - start : 0;
}

// Every run costs at least two bytes for its numbers, so a shorter match inside a change is
// cheaper written as changed.
constexpr std::size_t worthSkipping = 4;
constexpr std::uint8_t packedMark = 0xFF;  // no kind

}  // namespace

void putNumber(std::vector<std::uint8_t>& bytes, std::uint64_t value) {
    // The lowest seven bits come first, and the top bit says that more follow: 300 becomes 0xAC
    // 0x02.
    for (; value >= 0x80; value >>= 7) bytes.push_back(static_cast<std::uint8_t>(value | 0x80));
    bytes.push_back(static_cast<std::uint8_t>(value));
}

bool takeNumber(ByteView& bytes, std::uint64_t& value) {
    value = 0;
    // Ten bytes at most, with shifts from 0 to 63. On failure the bytes that were read are gone
    // from the front all the same.
    for (unsigned shift = 0; shift < 64 && !bytes.empty(); shift += 7) {
        const std::uint8_t byte = bytes.front();
        bytes = bytes.subspan(1);
        value |= std::uint64_t{byte & 0x7Fu} << shift;
        if (byte < 0x80) return true;
    }
    value = 0;
    return false;
}

void FactWriter::plain(std::uint64_t value, Part part) {
    const std::size_t start = bytes_.size();
    putNumber(bytes_, value);
    places_.push_back(static_cast<std::uint16_t>(placeOf(part)));
    // One entry for each further byte of the number, so that places_ stays as long as bytes_.
    places_.resize(places_.size() + bytes_.size() - start - 1,
                   static_cast<std::uint16_t>(placeOf(Part::moreOfNumber)));
}

void FactWriter::number(std::uint64_t value) {
    std::uint64_t& before = last_->numbers[field_++];
    // The subtraction may wrap, and the reader's addition wraps back. From 10 to 7 the difference
    // is -3, which folds to 5 and takes one byte.
    plain(folded(value - before), Part::number);
    before = value;
}

// Its size, then by turns: how many bytes are as before, how many differ, and these.
void FactWriter::field(const ByteView& text) {
    // With "report1.txt" before, "report2.txt" becomes: size 11, 6 the same, 1 changed, "2", 4 the
    // same, 0 changed.
    std::vector<std::uint8_t>& before = last_->texts[field_++];
    plain(text.size(), Part::number);
    std::size_t at = 0;
    for (std::size_t run = 0; at < text.size(); ++run) {
        const std::size_t same = sameFrom(text, before, at);
        at += same;
        const std::size_t start = at;
        while (at < text.size()) {
            const std::size_t next =
                at < before.size() && text[at] == before[at] ? sameFrom(text, before, at) : 0;
            // A short match also ends the change when it reaches the end of the text, as no other
            // run has to follow it.
            if (next >= worthSkipping || (next > 0 && at + next == text.size())) break;
            at += std::max<std::size_t>(next, 1);
        }
        plain(same, ofRun(Part::same, run));
        plain(at - start, ofRun(Part::changed, run));
        for (const std::uint8_t byte : text.subspan(start, at - start)) put(byte, Part::text);
    }
    before.assign(text.begin(), text.end());
}

std::vector<std::uint8_t> FactWriter::packed() const {
    std::vector<std::uint8_t> packed{packedMark};
    putNumber(packed, bytes_.size());
    ByteEncoder encoder(places, packed);
    for (std::size_t i = 0; i < bytes_.size(); ++i) encoder.put(bytes_[i], places_[i]);
    encoder.finish();
    // Without a gain the plain bytes are given. The reader can tell them apart, because they begin
    // with a kind, which is below 8.
    return packed.size() < bytes_.size() ? packed : bytes_;
}

FactReader::FactReader(ByteView bytes) : bytes_(bytes), left_(bytes.size()) {
    if (bytes.empty() || bytes.front() != packedMark) return;
    bytes_ = bytes.subspan(1);
    constexpr std::size_t smallest = 4096;  // this many alike ones take more than a byte
    // Keeps a few bytes from claiming an enormous size: with 2 coded bytes left, 12288 or more is
    // refused.
    ok_ = takeNumber(bytes_, left_) && left_ / smallest <= bytes_.size();
    packed_.emplace(places, bytes_);
}

std::uint8_t FactReader::take(Part part) {
    ok_ = ok_ && left_ > 0;
    if (!ok_) return 0;
    --left_;
    if (packed_) return packed_->take(placeOf(part));
    const std::uint8_t byte = bytes_.front();
    bytes_ = bytes_.subspan(1);
    return byte;
}

std::uint8_t FactReader::begin() {
    if (left_ == 0 || !ok_) return 0;
    // Taken before enter(), so its place still belongs to the kind before. FactWriter::begin() has
    // the same order, and the two must agree.
    const std::uint8_t kind = take(Part::kind);
    ok_ = kind > 0 && kind < kinds;
    if (ok_) enter(kind);
    return ok_ ? kind : 0;
}

std::uint64_t FactReader::plain(Part part) {
    std::uint64_t value = 0;
    for (unsigned shift = 0; shift < 64; shift += 7) {
        // The first byte has the part that was asked for and the others are moreOfNumber, as the
        // writer has placed them.
        const std::uint8_t byte = take(std::exchange(part, Part::moreOfNumber));
        value |= std::uint64_t{byte & 0x7Fu} << shift;
        if (byte < 0x80) return ok_ ? value : 0;
    }
    ok_ = false;
    return 0;
}

std::uint64_t FactReader::number() {
    std::uint64_t& before = last_->numbers[field_++];
    before += unfolded(plain(Part::number));
    return before;
}

void FactReader::field(ByteView& text) {
    std::vector<std::uint8_t>& last = last_->texts[field_++];
    const std::uint64_t size = plain(Part::number);
    // A text is never longer than what it was like and what is still to come.
    ok_ = ok_ && size <= last.size() + left_;
    std::size_t at = 0;
    const std::size_t known = last.size();
    if (ok_) last.resize(static_cast<std::size_t>(size));
    for (std::size_t run = 0; ok_ && at < size; ++run) {
        const std::uint64_t same = plain(ofRun(Part::same, run)), changed = plain(ofRun(Part::changed, run));
        // A run of nothing would loop forever, so it is refused. Bytes that stay the same must lie
        // within the old text, as resize() has filled what is behind it with zeros.
        ok_ = ok_ && same + changed > 0 && same <= size - at && changed <= size - at - same &&
              (same == 0 || at + same <= known) && changed <= left_;
        if (!ok_) break;
        // The text is rebuilt in place: equal bytes already stand where they belong and are just
        // passed over.
        at += static_cast<std::size_t>(same);
        for (std::uint64_t i = 0; i < changed; ++i) last[at++] = take(Part::text);
    }
    text = ok_ ? ByteView(last) : ByteView();
}

}  // namespace zar
