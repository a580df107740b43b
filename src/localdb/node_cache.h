// The nodes of an open database: read when they are asked for, kept in memory
// up to a limit, written back late. An operation begins with begin(); what it
// uses from then on stays in memory until the next one begins.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "localdb/db_disk.h"
#include "localdb/node.h"
#include "localdb/slot_table.h"

namespace zar {

class NodeCache {
public:
    // In a database that keeps what it acknowledged, changed nodes wait in
    // memory for the next checkpoint; in any other they may be written at any time.
    enum class Writing { anyTime, atCheckpoints };

    NodeCache(std::size_t dataSize, Writing writing) : dataSize_(dataSize), writing_(writing) {}

    // No nodes; the first slot will begin here.
    void clear(DbFile& file, std::uint64_t begin);
    Rc load(DbFile& file, const dbformat::ControlHeader& control, std::uint64_t begin, bool checked);

    // The file is closed.
    void forget();

    void setLimit(std::size_t bytes) { limit_ = bytes; }
    std::size_t limit() const { return limit_; }
    std::size_t changedBytes() const { return changedBytes_; }
    SlotTable& slots() { return slots_; }
    // Where the file's data will end when everything is written, at most.
    std::uint64_t end() const { return slots_.end() + promised_; }

    void begin();
    // Counts the operations: what an earlier one got from fetch() may be gone.
    std::uint32_t operation() const { return operation_; }

    // dbCorrupt, readFailed. The node is never null after ok().
    Rc fetch(std::uint32_t subscript, Node*& node);
    void keep(Node& node) { node.lastUse = operation_; }
    Node& add();
    // To be called after each change of a node.
    void changed(Node& node);
    // A node that the tree lost.
    void remove(Node& node);

    // Brings the memory below its limit again. Nodes that can't be written now stay.
    void drop();
    // The same before a change, which must not begin when this fails. It also
    // makes sure that the disk has room for the change: later writes then don't
    // meet a full one.
    Rc prepare(std::size_t depth, std::size_t entrySize);

    // To write everything that the file lacks: settle() decides where it goes,
    // writeAll() hands it out, as often as it is called, until written().
    using Write = std::function<Rc(std::uint64_t position, ByteView bytes)>;
    void settle();
    Rc writeAll(const Write& write);
    void written();

private:
    Rc shrink();
    Node& own(std::unique_ptr<Node> node);
    void disown(Node& node);
    void count(Node& node);
    void uncount(Node& node);
    Rc write(Node& node);

    const std::size_t dataSize_;
    const Writing writing_;
    bool checked_ = true;
    DbFile* file_ = nullptr;
    SlotTable slots_;
    std::vector<std::unique_ptr<Node>> inMemory_;
    std::size_t limit_ = 32u << 20;
    std::size_t memory_ = 0;
    std::size_t changedBytes_ = 0;
    std::size_t hand_ = 0;  // where dropping goes on
    std::uint32_t operation_ = 0;
    std::uint64_t promised_ = 0;  // bytes that changed nodes will add to the file
    std::uint64_t reserved_ = 0;  // the file may grow to this without meeting a full disk
};

}  // namespace zar
