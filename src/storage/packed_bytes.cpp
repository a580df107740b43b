/*
 * Writes bytes as plain stretches and copies, where a copy comes from a fixed sample or from
 * earlier bytes of the same input. The packing functions choose a mark for the front, and
 * unpackBytes chooses the way back by it; bytes without a mark are taken as they are. putCopies
 * and takeCopies are mirror images: both set the sample before the data and carry along the same
 * expected place, so a change in one needs the same change in the other. Attributes use a
 * shortened sample and have two of their three times stored apart, as differences to the third.
 */
#include "storage/packed_bytes.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "base/crc32.h"
#include "storage/facts.h"

namespace zar {
namespace {

// The marks are the highest byte values without a gap, since isMarked asks only for 0xFD or more.
// A further mark below them would change the meaning of stored plain bytes that begin with it.
constexpr std::uint8_t packedMark = 0xFF, attributesMark = 0xFE, checkedMark = 0xFD;

// The stream of a file beside its chunks, up to the digest, and the attributes of the same file. Stored
// bytes refer to it: it never changes.
constexpr std::uint8_t sample[] = {
    0x00, 0x00, 0x08, 0xa5, 0x00, 0x00, 0x04, 0x00, 0x00, 0x00, 0x00, 0x0d, 0x01, 0x00, 0x0f, 0x07, 0xa5,
    0x80, 0x05, 0x00, 0x00, 0x2c, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0xaf, 0x07, 0xa5, 0x05, 0x29,
    0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x98, 0x01, 0x00, 0x04, 0x80, 0x14, 0x00, 0x00, 0x00, 0x24,
    0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x34, 0x00, 0x00, 0x00, 0x01, 0x02, 0x00, 0x00, 0x00, 0x00,
    0x00, 0x16, 0x01, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x01, 0x02, 0x00, 0x00, 0x00, 0x00, 0x00,
    0x16, 0x02, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x02, 0x00, 0x64, 0x00, 0x04, 0x00, 0x00, 0x00,
    0x00, 0x00, 0x18, 0x00, 0x00, 0x00, 0x00, 0x00, 0x01, 0x02, 0x00, 0x00, 0x00, 0x00, 0x00, 0x16, 0x03,
    0x00, 0x00, 0x00, 0xa4, 0x01, 0x00, 0x00, 0x00, 0x00, 0x18, 0x00, 0x9f, 0x01, 0x12, 0x00, 0x01, 0x02,
    0x00, 0x00, 0x00, 0x00, 0x00, 0x16, 0x01, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x18,
    0x00, 0x89, 0x00, 0x12, 0x00, 0x01, 0x02, 0x00, 0x00, 0x00, 0x00, 0x00, 0x16, 0x02, 0x00, 0x00, 0x00,
    0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x14, 0x00, 0x89, 0x00, 0x12, 0x00, 0x01, 0x01, 0x00, 0x00, 0x00,
    0x00, 0x00, 0x01, 0x00, 0x00, 0x00, 0x00, 0x63, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00,
    0x00, 0x08, 0xa5, 0x00, 0x00, 0x04, 0x00, 0x00, 0x00, 0x00, 0x0d, 0x02, 0x00, 0x19, 0x07, 0xa5, 0x80,
    0x05, 0x00, 0x00, 0x2c, 0x00, 0x00, 0x00, 0x00, 0x00, 0x01, 0x05, 0x02, 0x00, 0x00, 0x00, 0x00, 0x00,
    0x00, 0x10, 0x00, 0x00, 0x00, 0x08, 0xa5, 0x00, 0x00, 0x06, 0x00, 0x00, 0x00, 0x00, 0x0c, 0x00, 0x00,
    0x08, 0xa5, 0x00, 0x00, 0x07, 0x00, 0x00, 0x00, 0x00, 0x27, 0x02, 0x00, 0x17, 0x00, 0x00, 0x00, 0x10,
    0x00, 0x00, 0x00, 0x00, 0x0b, 0x09, 0x16, 0x00, 0xa9, 0x16, 0x1b, 0x01, 0x00, 0x00, 0x00, 0x00, 0x00,
    0x00, 0x10, 0x00, 0x02, 0x49, 0x40, 0x10, 0x2c, 0x00, 0x0a, 0x76, 0x9f, 0xd2, 0x88, 0x00, 0x00, 0x00,
    0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x98,
    0x00, 0x00, 0x00, 0x80, 0x01, 0xdd, 0x93, 0x13, 0x54, 0x24, 0xd3, 0x6c, 0x01, 0xdd, 0x93, 0x13, 0x54,
    0x23, 0xe2, 0x23, 0x01, 0xdd, 0x93, 0x13, 0x54, 0x24, 0xd3, 0x6c, 0x9b, 0x26, 0x5d, 0x97, 0x00, 0x00,
    0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00,
    0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00,
    0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00,
    0x00, 0x00, 0x00, 0x00, 0x01, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00,
    0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x43, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00,
    0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00,
    0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00,
};

// Four is also the number of bytes by which Places looks, so no shorter match is found there. A
// copy from elsewhere must be longer, because its distance takes room too.
constexpr std::size_t shortestCopy = 4, shortestFarCopy = 8;

bool isMarked(ByteView bytes) {
    return !bytes.empty() && bytes[0] >= checkedMark;
}

// Of a file's attributes: three times, high byte first, which lie close to each other.
constexpr std::size_t attributesInSample = 276, timesAt = 51, timeSize = 8;

struct Sample {
    // Only a view: the bytes must outlive the Sample, as both static arrays here do.
    ByteView bytes;
    std::size_t expected;  // what will mostly be found first
};
constexpr Sample wholeSample{sample, 0};

// Leaves out the first two times, 16 bytes, and keeps the third. There must be at least 67 bytes
// from attributesAt on; packAttributes makes sure of it before it calls.
std::vector<std::uint8_t> withoutFirstTimes(ByteView bytes, std::size_t attributesAt) {
    const auto times = bytes.begin() + static_cast<std::ptrdiff_t>(attributesAt + timesAt);
    std::vector<std::uint8_t> others(bytes.begin(), times);
    others.insert(others.end(), times + 2 * timeSize, bytes.end());
    return others;
}

// Made once, at the first use. The bytes taken out lie behind the beginning of the attributes, so
// 276 is still where these begin.
const Sample& attributesSample() {
    static const std::vector<std::uint8_t> bytes = withoutFirstTimes(sample, attributesInSample);
    static const Sample made{bytes, attributesInSample};
    return made;
}

// The number goes from 0 to 2, and the caller must know that the bytes reach that far.
std::uint64_t timeOf(ByteView attributes, std::size_t number) {
    return ByteReader(attributes.subspan(timesAt + number * timeSize)).u64();
}

// Places in the sample and the bytes behind it, by the four bytes that stand there.
class Places {
public:
    explicit Places(ByteView all) : all_(all) { last_.fill(nowhere); }

    void note(std::size_t at) {
        if (at + shortestCopy <= all_.size()) last_[slotOf(at)] = static_cast<std::uint32_t>(at);
    }
    // Reads four bytes at this place without a check; the caller makes sure that they are there.
    std::size_t find(std::size_t at) const { return last_[slotOf(at)]; }
    static constexpr std::uint32_t nowhere = ~std::uint32_t{0};

private:
    std::size_t slotOf(std::size_t at) const {
        std::uint32_t four = 0;
        std::memcpy(&four, all_.data() + at, sizeof four);
        // The product is taken modulo 2^32, and its upper 11 bits give a slot from 0 to 2047. The
        // shift and the size of the array belong together.
        return four * 2654435761U >> 21;
    }
    const ByteView all_;
    std::array<std::uint32_t, 2048> last_;
};

// Needs from < at, so checking the end for the later place is enough. The two stretches may
// overlap: in a row of zeros, from = at - 1 matches up to its end.
std::size_t sameBytes(ByteView all, std::size_t from, std::size_t at) {
    std::size_t size = 0;
    while (at + size < all.size() && all[from + size] == all[at + size]) ++size;
    return size;
}

}  // namespace

namespace {

// Appends behind what is in packed already. Sample and input are joined, so one kind of position
// serves for both.
void putCopies(ByteView bytes, const Sample& known, std::vector<std::uint8_t>& packed) {
    std::vector<std::uint8_t> all(known.bytes.begin(), known.bytes.end());
    all.insert(all.end(), bytes.begin(), bytes.end());
    Places places(all);
    for (std::size_t i = 0; i < known.bytes.size(); ++i) places.note(i);

    // Bytes from `plain` on are not written yet.
    std::size_t plain = known.bytes.size(), expected = known.expected;
    for (std::size_t at = plain; at < all.size();) {
        std::size_t from = expected + (at - plain);  // as if nothing had been inserted or left out
        std::size_t size = from < at ? sameBytes(all, from, at) : 0;
        // The last three bytes have no four to look up and can only continue the expected copy.
        if (at + shortestCopy <= all.size()) {
            const std::size_t other = places.find(at);
            const std::size_t itsSize = other < at ? sameBytes(all, other, at) : 0;
            // The expected place costs a distance of 0, so another must win clearly: with 6
            // matching bytes there it needs 10, with none it needs 8.
            if (itsSize >= std::max(shortestFarCopy, size + shortestCopy)) from = other, size = itsSize;
        }
        const bool copies = size >= shortestCopy;
        const std::size_t next = at + (copies ? size : 1);
        if (copies) {
            putNumber(packed, at - plain);
            packed.insert(packed.end(), all.begin() + static_cast<std::ptrdiff_t>(plain),
                          all.begin() + static_cast<std::ptrdiff_t>(at));
            putNumber(packed, size);
            // Taken before expected moves on. An earlier place gives a difference that wraps
            // around; unfolded and the same wrapping addition bring it back.
            putNumber(packed, folded(from - (expected + (at - plain))));
            expected = from + size;
            plain = next;
        }
        // Places inside a copy are noted too, so that later copies can begin in its middle.
        for (; at < next; ++at) places.note(at);
    }
    // The last plain bytes have no copy behind them; takeCopies knows the end by having nothing
    // left to read.
    if (plain < all.size()) putNumber(packed, all.size() - plain);
    packed.insert(packed.end(), all.begin() + static_cast<std::ptrdiff_t>(plain), all.end());
}

bool takeCopies(ByteView packed, const Sample& known, std::vector<std::uint8_t>& bytes, std::size_t most) {
    bytes.assign(known.bytes.begin(), known.bytes.end());
    // The sample stands in front until the end and must not count against the limit. As bytes
    // never grows beyond this sum, the subtractions below cannot wrap.
    most += known.bytes.size();
    std::uint64_t expected = known.expected;
    while (!packed.empty()) {
        std::uint64_t plain = 0, size = 0, distance = 0;
        if (!takeNumber(packed, plain) || plain > packed.size() || plain > most - bytes.size()) return false;
        const ByteView some = packed.first(static_cast<std::size_t>(plain));
        bytes.insert(bytes.end(), some.begin(), some.end());
        packed = packed.subspan(some.size());
        if (packed.empty()) break;
        if (!takeNumber(packed, size) || !takeNumber(packed, distance)) return false;
        const std::uint64_t from = expected + plain + unfolded(distance);
        // A damaged distance may wrap to any value, but it must point at a byte that is there
        // already. The end of the copy may lie beyond the present end: from the last byte, a size
        // of 5 repeats it five times.
        if (from >= bytes.size() || size > most - bytes.size()) return false;
        // It may go on into what it makes.
        for (std::uint64_t i = 0; i < size; ++i) bytes.push_back(bytes[static_cast<std::size_t>(from + i)]);
        expected = from + size;
    }
    bytes.erase(bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(known.bytes.size()));
    return true;
}

bool unpackAttributes(ByteView packed, std::vector<std::uint8_t>& bytes, std::size_t most) {
    std::uint64_t created = 0, accessed = 0;
    if (!takeNumber(packed, created) || !takeNumber(packed, accessed)) return false;
    // The one time that was kept must be there to count from, and the two put back need 16 bytes
    // more within the limit.
    if (!takeCopies(packed, attributesSample(), bytes, most) || bytes.size() < timesAt + timeSize ||
        bytes.size() + 2 * timeSize > most)
        return false;
    const std::uint64_t modified = timeOf(bytes, 0);
    std::array<std::uint8_t, 2 * timeSize> others;
    ByteWriter writer(others);
    writer.u64(modified + unfolded(created));
    writer.u64(modified + unfolded(accessed));
    // Put before the kept time, which thereby moves from 51 back to 67.
    bytes.insert(bytes.begin() + timesAt, others.begin(), others.end());
    return true;
}

}  // namespace

// The input must not lie in packed, which is overwritten first. Input that begins like a mark
// stays packed even when that is longer, or it would be misread later; empty input gives empty
// output.
void packBytes(ByteView bytes, std::vector<std::uint8_t>& packed) {
    packed.assign(1, packedMark);
    putCopies(bytes, wholeSample, packed);
    if (packed.size() >= bytes.size() && !isMarked(bytes)) packed.assign(bytes.begin(), bytes.end());
}

// Below 75 bytes the three times are not all there, and packBytes does the work. It also does
// where this way saves nothing.
void packAttributes(ByteView bytes, std::vector<std::uint8_t>& packed) {
    constexpr std::size_t behindTimes = timesAt + 3 * timeSize;
    if (bytes.size() < behindTimes) return packBytes(bytes, packed);
    const std::uint64_t modified = timeOf(bytes, 2);
    packed.assign(1, attributesMark);
    putNumber(packed, folded(timeOf(bytes, 0) - modified));
    putNumber(packed, folded(timeOf(bytes, 1) - modified));
    putCopies(withoutFirstTimes(bytes, 0), attributesSample(), packed);
    if (packed.size() >= bytes.size()) packBytes(bytes, packed);
}

void packChecked(ByteView bytes, std::vector<std::uint8_t>& packed) {
    packBytes(bytes, packed);
    packed.insert(packed.begin(), checkedMark);
    // The sum covers the mark as well and is appended low byte first.
    const std::uint32_t sum = crc32c(packed, 0);
    for (int shift = 0; shift < 32; shift += 8) packed.push_back(static_cast<std::uint8_t>(sum >> shift));
}

bool unpackBytes(ByteView packed, std::vector<std::uint8_t>& bytes, std::size_t most) {
    constexpr std::size_t added = 1 + sizeof(std::uint32_t);
    if (packed.size() > added && packed[0] == checkedMark)
        return unpackBytes(packed.subspan(1, packed.size() - added), bytes, most);
    // Bytes without a mark are handed over whole, and the limit holds for them too.
    if (!isMarked(packed)) {
        bytes.assign(packed.begin(), packed.end());
        return bytes.size() <= most;
    }
    return packed[0] == attributesMark ? unpackAttributes(packed.subspan(1), bytes, most)
                                       : takeCopies(packed.subspan(1), wholeSample, bytes, most);
}

}  // namespace zar
