// One node of the tree in memory: up to ten entries in ascending key order and
// a branch beside each of them. It is kept as it lies in the file, so reading
// and writing one is a single copy.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "base/text/bytes.h"
#include "localdb/format.h"

namespace zar {

// Less than, equal to or greater than 0, by code units.
int compareKeys(std::u16string_view a, std::u16string_view b);

// An entry on its own: on its way into a node or from one to another.
class NodeEntry {
public:
    // The record's size was checked against the key's: see dbformat::maxEntrySize.
    NodeEntry(std::u16string_view key, ByteView record);
    explicit NodeEntry(ByteView bytes) : bytes_(bytes.begin(), bytes.end()) {}

    ByteView bytes() const { return bytes_; }

private:
    std::vector<std::uint8_t> bytes_;
};

class Node {
public:
    static constexpr std::uint32_t noChild = 0;

    explicit Node(std::uint32_t subscript) : subscript_(subscript) {}

    // The room for an image of this size, for the caller to fill; then accept()
    // says whether it is a sound node with this subscript. Branches lead to
    // subscripts below subscriptLimit. Files without checks are older.
    std::span<std::uint8_t> roomFor(std::size_t imageSize);
    bool accept(std::size_t imageSize, std::size_t dataSize, std::uint32_t subscriptLimit, bool checked);

    // The image to write. It is as long as size().
    ByteView image(std::uint64_t slotLength);
    // The same once more, while nothing has changed.
    ByteView lastImage() const { return {bytes(), size()}; }

    std::uint32_t subscript() const { return subscript_; }
    unsigned count() const { return base_.count; }
    bool full() const { return count() == dbformat::maxEntries; }
    bool leaf() const { return base_.branches[0] == noChild; }
    std::size_t size() const { return offsets_[count()]; }
    std::size_t memory() const { return sizeof *this + 2 * units_; }

    std::uint32_t branch(unsigned i) const { return base_.branches[i]; }
    void setBranch(unsigned i, std::uint32_t subscript) { base_.branches[i] = subscript; }

    std::u16string_view key(unsigned i) const;
    ByteView record(unsigned i) const;
    ByteView entry(unsigned i) const { return {bytes() + offsets_[i], offsets_[i + 1] - offsets_[i]}; }
    void overwriteRecord(unsigned i, ByteView record);

    struct Place {
        bool found;
        unsigned position;  // of the entry, or of the branch that leads to the key
    };
    Place find(std::u16string_view key) const;

    // Puts an entry at a position, and the branch behind it.
    void insert(unsigned position, ByteView entry, std::uint32_t rightBranch);
    // Takes an entry out with the branch behind it.
    void remove(unsigned position);
    // The same with the branch before it.
    void removeFirst();
    void insertFirst(std::uint32_t leftBranch, ByteView entry);
    void replace(unsigned position, ByteView entry);
    // Appends other's entries from one position on, with the branches behind them.
    void append(const Node& other, unsigned from);
    void cutFrom(unsigned position);

    // The node cache's notes.
    bool changed = false;       // since it was last written
    bool ready = false;         // image() was called since it last changed
    bool used = false;          // since the cache last looked for something to drop
    std::uint32_t lastUse = 0;  // the operation that used it last
    std::size_t place = 0;      // among the nodes in memory
    std::size_t counted = 0;    // bytes of memory
    std::size_t promised = 0;   // bytes that it will need at the end of the file

private:
    std::uint8_t* bytes() { return reinterpret_cast<std::uint8_t*>(image_.get()); }
    const std::uint8_t* bytes() const { return reinterpret_cast<const std::uint8_t*>(image_.get()); }
    void resizeRoom(std::size_t size);
    void insertBytes(unsigned position, ByteView entry);
    void removeBytes(unsigned position);

    std::uint32_t subscript_;
    dbformat::NodeBase base_;
    // Where each entry begins in the image, and behind the last one its end.
    std::array<std::uint32_t, dbformat::maxEntries + 1> offsets_{dbformat::nodeBaseSize};
    // Held as 16-bit units, for keys are read in place.
    std::unique_ptr<char16_t[]> image_;
    std::size_t units_ = 0;
};

}  // namespace zar
