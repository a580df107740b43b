#include <algorithm>
#include <bit>
#include <cstring>
#include <span>
#include <utility>
#include <vector>

#include "base/files/files.h"
#include "base/files/whole_file.h"
#include "base/trace/trace.h"
#include "platform/files/files.h"
#include "reduction/codes.h"
#include "reduction/subfile/delta_file.h"
#include "reduction/subfile/differencing.h"

namespace zar {
namespace {

using Bytes = std::vector<std::uint8_t>;

Rc readWhole(std::u16string_view path, Bytes& bytes) {
    const Rc rc = psReadWholeFile(path, bytes, largestByteDifferenced);
    return rc == rc::limitReached ? rc::subfileTooLarge : rc;
}

constexpr std::size_t window = 16;  // bytes that must agree before it is worth looking further

// Of a window that moves over the bytes.
class RollingHash {
public:
    explicit RollingHash(const std::uint8_t* bytes) {
        for (std::size_t i = 0; i < window; ++i) hash_ = hash_ * factor + bytes[i];
    }
    void roll(std::uint8_t out, std::uint8_t in) { hash_ = (hash_ - out * highest) * factor + in; }
    // The upper bits depend on all bytes of the window.
    std::uint32_t slot(unsigned bits) const { return hash_ * 0x9E3779B1U >> (32 - bits); }

private:
    static constexpr std::uint32_t factor = 0x08088405;
    static constexpr std::uint32_t highest = [] {
        std::uint32_t power = 1;
        for (std::size_t i = 1; i < window; ++i) power *= factor;
        return power;
    }();
    std::uint32_t hash_ = 0;
};

// Where windows stand in the base, by their hashes.
class BaseIndex {
public:
    explicit BaseIndex(ByteView base)
        : slotBits_(static_cast<unsigned>(std::clamp<int>(std::bit_width(base.size()), 10, 20))),
          ends_(std::size_t{1} << slotBits_),
          places_(base.size() < window ? 0 : base.size() - window + 1) {
        forEach(base, [this](std::uint32_t slot, std::uint32_t) { ++ends_[slot]; });
        std::uint32_t begin = 0;
        for (std::uint32_t& end : ends_) begin += std::exchange(end, begin);
        forEach(base, [this](std::uint32_t slot, std::uint32_t place) { places_[ends_[slot]++] = place; });
    }

    // In ascending order.
    std::span<const std::uint32_t> placesOf(const RollingHash& hash) const {
        const std::uint32_t slot = hash.slot(slotBits_);
        const std::uint32_t begin = slot == 0 ? 0 : ends_[slot - 1];
        return std::span(places_).subspan(begin, ends_[slot] - begin);
    }

private:
    void forEach(ByteView base, const auto& take) const {
        if (places_.empty()) return;
        RollingHash hash(base.data());
        for (std::uint32_t place = 0;; ++place) {
            take(hash.slot(slotBits_), place);
            if (place + 1 == places_.size()) break;
            hash.roll(base[place], base[place + window]);
        }
    }

    const unsigned slotBits_;
    std::vector<std::uint32_t> ends_;  // of each slot's part of the places
    std::vector<std::uint32_t> places_;
};

std::size_t commonLength(ByteView a, ByteView b) {
    const std::size_t most = std::min(a.size(), b.size());
    std::size_t length = 0;
    for (std::uint64_t x, y; most - length >= sizeof x; length += sizeof x) {
        std::memcpy(&x, a.data() + length, sizeof x);
        std::memcpy(&y, b.data() + length, sizeof y);
        if (x != y) break;
    }
    while (length < most && a[length] == b[length]) ++length;
    return length;
}

// A part of the new file that stands in the base, too.
struct Copy {
    std::size_t at = 0;  // in the new file
    std::size_t offset = 0, length = 0;
    std::size_t end() const { return at + length; }
};

class Differences {
public:
    Differences(ByteView base, ByteView file) : base_(base), file_(file), index_(base) {}

    void find();
    void write(DeltaWriter& delta) const;

private:
    Copy longestAt(std::size_t at, const RollingHash& hash) const;
    void take(Copy copy);

    const ByteView base_, file_;
    const BaseIndex index_;
    std::vector<Copy> copies_;  // what lies between them is new
    std::size_t drift_ = 0;     // from a place in the file to that in the base; it wraps around
};

void Differences::find() {
    if (file_.size() < window || base_.size() < window) return;
    const std::size_t last = file_.size() - window;
    RollingHash hash(file_.data());
    for (std::size_t at = 0; at <= last;) {
        const Copy found = longestAt(at, hash);
        if (found.length >= window) {
            take(found);
            at = found.end();
            if (at <= last) hash = RollingHash(file_.data() + at);
        } else {
            if (at < last) hash.roll(file_[at], file_[at + window]);
            ++at;
        }
    }
}

// Of text that repeats itself only some places are looked at: those near the one where the base
// would go on, had nothing changed.
Copy Differences::longestAt(std::size_t at, const RollingHash& hash) const {
    constexpr std::ptrdiff_t mostPlaces = 16;  // on either side
    constexpr std::size_t longEnough = 1024;
    const std::span<const std::uint32_t> places = index_.placesOf(hash);
    Copy best{at, 0, 0};
    if (places.empty()) return best;
    const auto look = [&](std::size_t offset) {
        const std::size_t length = commonLength(base_.subspan(offset), file_.subspan(at));
        if (length > best.length) best = {at, offset, length};
    };
    const std::size_t expected = std::min(at + drift_, base_.size());
    look(expected);
    const auto middle = std::ranges::lower_bound(places, expected);
    const auto first = middle - std::min(middle - places.begin(), mostPlaces);
    const auto last = middle + std::min(places.end() - middle, mostPlaces);
    for (auto place = middle; place != last && best.length < longEnough; ++place) look(*place);
    for (auto place = middle; place != first && best.length < longEnough;) look(*--place);
    if (best.length < longEnough) look(places.front());  // what repeats itself goes on longest from there
    return best;
}

// It may begin before the place where it was found: repeating text leads to short copies from
// elsewhere, which are not needed then.
void Differences::take(Copy copy) {
    constexpr std::size_t worthKeeping = 256, provesDrift = 4096;
    std::size_t back = 0;
    while (back < copy.offset && back < copy.at) {
        const std::size_t at = copy.at - back;
        const bool inCopy = !copies_.empty() && at <= copies_.back().end();
        if (!inCopy) {
            if (base_[copy.offset - back - 1] != file_[at - 1]) break;
            ++back;
            continue;
        }
        const std::size_t length = copies_.back().length;
        if (length > worthKeeping || length > copy.offset - back) break;
        if (std::memcmp(&base_[copy.offset - back - length], &file_[at - length], length) != 0) break;
        back += length;
        copies_.pop_back();
    }
    copies_.push_back({copy.at - back, copy.offset - back, copy.length + back});
    if (copies_.back().length > provesDrift) drift_ = copy.offset - copy.at;
}

void Differences::write(DeltaWriter& delta) const {
    std::size_t done = 0;
    for (const Copy& copy : copies_) {
        delta.dcEmitAdd(file_.subspan(done, copy.at - done));
        delta.dcEmitCopy(copy.offset, static_cast<std::uint32_t>(copy.length));
        done = copy.end();
    }
    delta.dcEmitAdd(file_.subspan(done));
}

}  // namespace

Rc dcHPCPDiff(std::u16string_view basePath, std::u16string_view path, std::u16string_view deltaPath,
              std::uint64_t& deltaSize) {
    Bytes base, file;
    Rc rc = readWhole(basePath, base);
    if (rc.ok()) rc = readWhole(path, file);
    DeltaWriter delta;
    if (rc.ok()) rc = delta.create(deltaPath);
    if (rc.ok()) {
        Differences differences(base, file);
        differences.find();
        differences.write(delta);
        rc = delta.finish(deltaSize);
    }
    ZAR_TRACE(TR_DELTA, "dcHPCPDiff: Exiting with rc = %d\n", rc);
    return rc;
}

}  // namespace zar
