/*
 * Keeps one tree node in memory in the form it has in its slot of the file: header, base with the
 * branches, then the entries back to back in key order. offsets_ holds the start of each entry
 * and, behind the last, the end of the image. A node that is read goes through roomFor(), which
 * gives the buffer to fill, and then accept(), which checks it and sets the offsets. Changes move
 * the entry bytes at once, but the header, base and checks in the buffer are brought up to date
 * only by image(), which has to run before the node is written.
 */
#include "localdb/node.h"

#include <algorithm>
#include <bit>

namespace zar {

using namespace dbformat;

static_assert(std::endian::native == std::endian::little, "keys are read in place");

namespace {

constexpr std::size_t checkSize = 2;  // in the padding that ends each entry

std::uint16_t load16(const std::uint8_t* at) {
    return static_cast<std::uint16_t>(at[0] | at[1] << 8);
}
void store16(std::uint8_t* at, std::uint64_t value) {
    at[0] = static_cast<std::uint8_t>(value);
    at[1] = static_cast<std::uint8_t>(value >> 8);
}

// The chain of checks starts from the subscript and the base, so an entry's check also depends on
// its slot and on the entries before it. The slot header is left out.
std::uint64_t checkOfBase(std::uint32_t subscript, const std::uint8_t* image) {
    return check(subscript, {image + slotHeaderSize, nodeBaseSize - slotHeaderSize});
}

// The key part counts its own two bytes, the key and the closing zero unit. A key of 3 units gives
// 2 * 3 + 4 = 10: the key starts at byte 4, the zero unit at 10 and the record at 2 + 10 = 12. The
// zeros at the end include the place of the check, which image() fills. The whole size has to fit
// in 16 bits.
void writeEntry(std::span<std::uint8_t> out, std::u16string_view key, ByteView record) {
    std::uint8_t* at = out.data();
    store16(at, out.size());
    store16(at + 2, 2 * key.size() + 4);
    at += entryKeyOffset;
    std::memcpy(at, key.data(), 2 * key.size());
    at += 2 * key.size();
    store16(at, 0);
    at += 2;
    if (!record.empty()) std::memcpy(at, record.data(), record.size());
    at += record.size();
    std::fill(at, out.data() + out.size(), std::uint8_t{0});
}

}  // namespace

// Orders by the value of the UTF-16 units, and a key before its own extensions. Stored nodes are
// sorted this way, so with another order accept() would refuse them and find() would miss keys.
int compareKeys(std::u16string_view a, std::u16string_view b) {
    const std::size_t common = std::min(a.size(), b.size());
    std::size_t i = 0;
    // Paths begin alike: look for the difference in steps of four units.
    for (; i + 4 <= common; i += 4) {
        std::uint64_t left, right;
        std::memcpy(&left, a.data() + i, sizeof left);
        std::memcpy(&right, b.data() + i, sizeof right);
        if (left != right) {
            // In little-endian order the first unit lies in the lowest bits. If units 0 and 1
            // agree and unit 2 differs, the lowest set bit is between 32 and 47, and divided by 16
            // that gives 2.
            i += static_cast<std::size_t>(std::countr_zero(left ^ right)) / 16;
            return a[i] < b[i] ? -1 : 1;
        }
    }
    for (; i < common; ++i)
        if (a[i] != b[i]) return a[i] < b[i] ? -1 : 1;
    return a.size() < b.size() ? -1 : a.size() > b.size() ? 1 : 0;
}

NodeEntry::NodeEntry(std::u16string_view key, ByteView record)
    : bytes_(entrySize(key.size(), record.size())) {
    writeEntry(bytes_, key, record);
}

void Node::resizeRoom(std::size_t size) {
    // Rounds up to 64 bytes, counted in units of two: 100 bytes become 2 * 32 = 64 units, or 128
    // bytes. Views of keys and records taken before point into the old buffer.
    const std::size_t units = (size + 63) / 64 * 32;
    auto image = std::make_unique_for_overwrite<char16_t[]>(units);
    if (image_) std::memcpy(image.get(), image_.get(), offsets_[count()]);
    image_ = std::move(image);
    units_ = units;
}

std::span<std::uint8_t> Node::roomFor(std::size_t imageSize) {
    if (imageSize > 2 * units_) resizeRoom(imageSize);
    return {bytes(), imageSize};
}

bool Node::accept(std::size_t imageSize, std::size_t dataSize, std::uint32_t subscriptLimit, bool checked) {
    ByteReader in({bytes(), imageSize}, ByteOrder::little);
    SlotHeader header;
    header.fields(RecordReader(in));
    base_.fields(RecordReader(in));
    const unsigned entries = base_.count;
    // Stays 0 until the entries have been walked, so a refusal on the way leaves a node without
    // entries.
    base_.count = 0;
    if (!in.ok() || header.slotMagic != magic || header.state == freeSlot ||
        header.ixaSubscript != subscript_ || header.nodeSize != imageSize || entries > maxEntries)
        return false;

    // A node has a child beside each entry or none at all.
    for (unsigned i = 0; i <= entries; ++i)
        if ((base_.branches[i] == noChild) != leaf() || base_.branches[i] >= subscriptLimit) return false;
    // Clears whatever the file had behind the branches in use. The check below still covers the
    // bytes as they were read.
    std::fill(base_.branches.begin() + entries + 1, base_.branches.end(), noChild);

    std::size_t at = nodeBaseSize;
    std::uint64_t running = checkOfBase(subscript_, bytes());
    for (unsigned i = 0; i < entries; ++i) {
        if (imageSize - at < entryKeyOffset) return false;
        const std::size_t size = load16(bytes() + at);
        const std::size_t keyPart = load16(bytes() + at + 2);
        // The order matters: the size is tied to the key part and then to the bytes that remain,
        // and only after that is the closing zero unit read. A key part below 6 would be an empty
        // key.
        if (keyPart < 6 || keyPart % 2 != 0 || size != entrySize((keyPart - 4) / 2, dataSize) ||
            size > imageSize - at || load16(bytes() + at + keyPart) != 0)
            return false;
        if (checked) {
            // The full 64-bit value runs on into the next entry, though just its low 16 bits are
            // stored.
            running = check(running, {bytes() + at, size - checkSize});
            if (load16(bytes() + at + size - checkSize) != static_cast<std::uint16_t>(running)) return false;
        }
        offsets_[i] = static_cast<std::uint32_t>(at);
        // Equal keys are refused as well, as the binary search in find() needs strictly rising
        // ones.
        if (i > 0 && compareKeys(key(i - 1), key(i)) >= 0) return false;
        at += size;
    }
    offsets_[entries] = static_cast<std::uint32_t>(at);
    base_.count = static_cast<std::uint16_t>(entries);
    return at == imageSize;
}

ByteView Node::image(std::uint64_t slotLength) {
    if (!image_) resizeRoom(size());
    ByteWriter out({bytes(), nodeBaseSize}, ByteOrder::little);
    SlotHeader header{
        .nodeSize = static_cast<std::uint32_t>(size()), .slotLength = slotLength, .ixaSubscript = subscript_};
    header.fields(RecordWriter(out));
    base_.fields(RecordWriter(out));
    std::uint64_t running = checkOfBase(subscript_, bytes());
    for (unsigned i = 0; i < count(); ++i) {
        std::uint8_t* const end = bytes() + offsets_[i + 1];
        running = check(running, {bytes() + offsets_[i], end - checkSize});
        store16(end - checkSize, running);
    }
    return {bytes(), size()};
}

// Gives a view into the buffer, good until the node changes. Entry sizes have to be even, so that
// each key starts on a whole unit.
std::u16string_view Node::key(unsigned i) const {
    const std::size_t at = offsets_[i];
    return {image_.get() + (at + entryKeyOffset) / 2, (load16(bytes() + at + 2) - 4u) / 2};
}

ByteView Node::record(unsigned i) const {
    const std::size_t at = offsets_[i] + 2u + load16(bytes() + offsets_[i] + 2);
    // Behind the record lie the check and, to make the size even, at most one byte more.
    return {bytes() + at, offsets_[i + 1] - checkSize - at};
}

// The new record has to be as long as the old one, as neither size nor offsets change. The entry's
// check is out of date until image() runs.
void Node::overwriteRecord(unsigned i, ByteView record) {
    if (!record.empty())
        std::memcpy(bytes() + offsets_[i] + 2 + load16(bytes() + offsets_[i] + 2), record.data(),
                    record.size());
}

// When the key is missing, the position is both where it would be inserted and the branch to
// follow. With keys b, d, f, looking for e gives 2, the branch between d and f.
Node::Place Node::find(std::u16string_view wanted) const {
    unsigned low = 0, high = count();
    while (low < high) {
        const unsigned middle = (low + high) / 2;
        const int order = compareKeys(wanted, key(middle));
        if (order == 0) return {true, middle};
        if (order < 0)
            high = middle;
        else
            low = middle + 1;
    }
    return {false, low};
}

// The entry must not point into this node's own buffer, which may be replaced or shifted before
// the entry is copied. Callers keep count() below maxEntries.
void Node::insertBytes(unsigned position, ByteView entry) {
    // When it grows, it gets room for all the entries that may still come.
    if (size() + entry.size() > 2 * units_) resizeRoom(size() + (maxEntries - count()) * entry.size());
    std::uint8_t* const at = bytes() + offsets_[position];
    std::memmove(at + entry.size(), at, size() - offsets_[position]);
    std::memcpy(at, entry.data(), entry.size());
    // Runs downward, as each offset comes from the one before it. With 100, 120, 140, inserting 30
    // bytes at 1 gives 100, 120, 150, 170.
    for (unsigned i = count() + 1; i > position; --i)
        offsets_[i] = offsets_[i - 1] + static_cast<std::uint32_t>(entry.size());
    ++base_.count;
}

void Node::removeBytes(unsigned position) {
    const std::uint32_t gone = offsets_[position + 1] - offsets_[position];
    std::memmove(bytes() + offsets_[position], bytes() + offsets_[position + 1],
                 size() - offsets_[position + 1]);
    for (unsigned i = position; i < count(); ++i) offsets_[i] = offsets_[i + 1] - gone;
    --base_.count;
}

void Node::insert(unsigned position, ByteView entry, std::uint32_t rightBranch) {
    insertBytes(position, entry);
    auto& branches = base_.branches;
    // count() already includes the new entry here. Branches A B C with R inserted at position 1
    // become A B R C: the branch on the left of the new entry stays.
    std::copy_backward(branches.begin() + position + 1, branches.begin() + count(),
                       branches.begin() + count() + 1);
    branches[position + 1] = rightBranch;
}

// Drops the entry with the branch on its right: from A B R C, position 1 leaves A B C. The
// branches go first because removeBytes() lowers count().
void Node::remove(unsigned position) {
    auto& branches = base_.branches;
    std::copy(branches.begin() + position + 2, branches.begin() + count() + 1,
              branches.begin() + position + 1);
    branches[count()] = noChild;
    removeBytes(position);
}

// insert() can place a branch only to the right of an entry, so the old first branch goes there
// and the new one then takes its place at the front.
void Node::insertFirst(std::uint32_t leftBranch, ByteView entry) {
    const std::uint32_t first = base_.branches[0];
    insert(0, entry, first);
    base_.branches[0] = leftBranch;
}

// Drops the leftmost branch, where remove(0) alone would drop the one behind the first entry.
void Node::removeFirst() {
    base_.branches[0] = base_.branches[1];
    remove(0);
}

// The branches stay as they are, and the new entry may have another length.
void Node::replace(unsigned position, ByteView entry) {
    removeBytes(position);
    insertBytes(position, entry);
}

// Takes each entry with the branch on its right. The branch to the left of the first one taken is
// not copied, so the caller has to place it.
void Node::append(const Node& other, unsigned from) {
    for (unsigned i = from; i < other.count(); ++i) insert(count(), other.entry(i), other.branch(i + 1));
}

// Keeps the entries before the position and the branch that follows them. The bytes behind stay in
// the buffer, but offsets_[position] is now the end.
void Node::cutFrom(unsigned position) {
    std::fill(base_.branches.begin() + position + 1, base_.branches.end(), noChild);
    base_.count = static_cast<std::uint16_t>(position);
}

}  // namespace zar
