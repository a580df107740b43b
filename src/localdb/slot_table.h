// Which part of the file belongs to which node: the slots by their subscripts,
// the free ones among them, and the end of the data. It only keeps the books;
// the nodes themselves are the node cache's.
//
// In the file, every subscript has a slot and the slots lie without gaps. In
// memory, a new node has no slot yet: it gets one when it is written, at its
// size by then.
#pragma once

#include <cstdint>
#include <set>
#include <utility>
#include <vector>

#include "localdb/db_disk.h"
#include "localdb/format.h"

namespace zar {

class Node;

class SlotTable {
public:
    struct Slot {
        std::uint64_t position = 0;  // 0: no place in the file yet
        std::uint32_t length = 0;
        std::uint32_t nodeSize = 0;  // 0: free, or never written
        Node* node = nullptr;        // in memory, owned by the node cache
    };

    // No slots; the first one will begin here.
    void clear(std::uint64_t begin);
    // Learns the slots of a file. dbCorrupt when they don't fill it exactly.
    Rc load(DbFile& file, const dbformat::ControlHeader& control, std::uint64_t begin);

    // Subscripts are below this.
    std::uint32_t limit() const { return static_cast<std::uint32_t>(slots_.size()); }
    std::uint64_t end() const { return end_; }
    // No node lies in the file.
    bool empty() const { return free_.size() + 1 == slots_.size(); }
    Slot& operator[](std::uint32_t subscript) { return slots_[subscript]; }

    // A subscript for a new node.
    std::uint32_t add();
    // The node is gone: its slot is free.
    void remove(std::uint32_t subscript);

    // What place() would append to the file at most.
    std::size_t growth(std::uint32_t subscript, std::size_t nodeSize, unsigned entries) const;
    // Gives a node a slot that holds it: its own, a free one, or a new one at
    // the end of the data.
    void place(std::uint32_t subscript, std::size_t nodeSize, unsigned entries);
    // Gives every subscript a slot, as the file needs them.
    void placeRest();

    // Free slots whose headers in the file are not yet what they should be.
    const std::vector<std::uint32_t>& unwritten() const { return unwritten_; }
    void written() { unwritten_.clear(); }
    static dbformat::SlotHeader freeHeader(const Slot& slot, std::uint32_t subscript);

    // Fills in what the control record says of the slots.
    void describe(dbformat::ControlHeader& control) const;
    // The last slot of a file that is being closed, so that the next opening
    // need not visit all others; empty where that is not worth it. It belongs
    // at end(), and control then names it as the last one.
    std::vector<std::uint8_t> list(dbformat::ControlHeader& control) const;

private:
    Rc loadList(DbFile& file, const dbformat::ControlHeader& control, std::uint64_t fileSize, bool& loaded);
    Rc visitAll(DbFile& file, const dbformat::ControlHeader& control, std::uint64_t fileSize);
    bool accept(std::uint32_t subscript, std::uint64_t position, std::uint64_t length, std::uint64_t nodeSize,
                bool isFree);
    void addFree(std::uint32_t subscript);

    std::vector<Slot> slots_;                                 // the first one is never used
    std::set<std::pair<std::uint32_t, std::uint32_t>> free_;  // length, subscript
    std::vector<std::uint32_t> spare_;                        // subscripts without a slot and a node
    std::vector<std::uint32_t> unwritten_;
    std::uint64_t begin_ = 0;
    std::uint64_t end_ = 0;
    std::uint64_t lastPosition_ = 0;
    std::uint32_t last_ = 0;
};

}  // namespace zar
