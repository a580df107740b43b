// The B-tree in a database file: records of one size under unique wide keys,
// ordered by their code units. One thread at a time; cacheObject adds the lock.
//
// A change that can't be made whole is not begun: whatever it needs is read,
// and room for it found, before the first node changes.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

#include "localdb/database_file.h"

namespace zar {

class bTree {
public:
    using Callback = std::function<Rc(std::u16string_view key, ByteView record)>;

    bTree(DbDisk& disk, std::uint16_t dataSize, Keeping keeping)
        : dataSize_(dataSize), file_(disk, dataSize, keeping) {}

    // Creates a missing file. For a cache, a file of another format is renamed
    // aside and a new one begun; dbGetLastError() is dbDownlevel then. Else
    // dbDownlevel (a repository's), dbBadMagic, dbCorrupt, dbNotClosed (a
    // cache's), dbLocked (a repository that is open), dbCannotOpen, readFailed.
    Rc openBtDb(std::u16string_view fileName, bool createFromScratch, bool readOnly = false);
    // A failure means that changes may be lost, for a cache only.
    Rc closeBtDb() { return file_.close(); }
    // Closes without writing what is in memory.
    void discardBtDb() { file_.discard(); }
    bool isOpen() const { return file_.isOpen(); }

    // Reads the control record of a file that is not open: notFound,
    // dbBadMagic, dbCorrupt, dbDownlevel, readFailed.
    static Rc btDbReadCtrlRec(DbDisk& disk, std::u16string_view fileName, ControlRecord& record);

    Rc dbGetLastError() const { return lastError_; }
    std::uint64_t dbSize() const { return file_.size(); }
    DatabaseFile& file() { return file_; }

    // notFound leaves the record as it is.
    Rc Search(std::u16string_view key, std::span<std::uint8_t> record);
    // Replaces the record of a key that is there.
    Rc Insert(std::u16string_view key, ByteView record);
    // notFound when the key is not there.
    Rc Delete(std::u16string_view key);
    // In key order, beginning at the first key that is not less than startKey,
    // until the callback returns something else than 0. It may change the tree.
    Rc WalkTree(const Callback& callback) { return WalkSubTree({}, callback); }
    Rc WalkSubTree(std::u16string_view startKey, const Callback& callback);

private:
    // A node on the way down, and in it the entry that was found or the branch
    // that was taken.
    struct Step {
        Node* node = nullptr;
        unsigned position = 0;
        Node* sibling = nullptr;  // where a deletion takes an entry from or merges with
    };
    using Way = std::vector<Step>;
    static bool leadsOver(const Way& way, const Node* node);

    Rc fetch(std::uint32_t subscript, Way& way, Node*& node);
    Rc descend(std::u16string_view key, Way& way, bool& found);
    Rc seek(std::u16string_view key, bool after, Way& way);
    Rc next(Way& way);
    Rc noted(Rc rc);

    NodeEntry split(Node& node, unsigned position, ByteView entry, std::uint32_t rightBranch, Node& right);
    Rc findSiblings(Way& way);
    void rebalance(Way& way);
    void combine(Node& parent, unsigned position, Node& left, Node& right);

    const std::uint16_t dataSize_;
    DatabaseFile file_;
    Way way_;  // of the operation that runs; a walk has its own
    Rc lastError_;
};

}  // namespace zar
