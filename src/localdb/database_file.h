// One open database file with the nodes of its tree: how it is created,
// opened, brought back after a process that did not close it, and closed.
//
// A cache's file is changed in place. While it is open its state says so, and a
// file found in that state is refused. A repository's file only changes at
// checkpoints, which its redo log makes whole or void.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "localdb/control_record.h"
#include "localdb/db_disk.h"
#include "localdb/node_cache.h"
#include "localdb/redo_log.h"

namespace zar {

enum class Keeping { cache, repository };

class DatabaseFile {
public:
    DatabaseFile(DbDisk& disk, std::uint16_t dataSize, Keeping keeping);

    // Creates a missing file. The results are those of bTree::openBtDb. What
    // redo gets for a repository is to be changed without being logged.
    Rc open(std::u16string_view name, bool createNew, bool readOnly,
            const std::function<Rc(const RedoLog::Change&)>& redo);
    // When this fails, a cache is marked as corrupt; a repository's log has all
    // changes, and the next opening brings them back.
    Rc close();
    // Leaves the file as it is on the disk.
    void discard();

    bool isOpen() const { return file_ != nullptr; }
    bool readOnly() const { return readOnly_; }
    // The file had another format and was put aside for a new one.
    bool wasReset() const { return wasReset_; }
    std::uint64_t size() const { return nodes_.end(); }

    NodeCache& nodes() { return nodes_; }
    std::uint32_t root() const { return control_.header.rootOffset; }
    void setRoot(std::uint32_t subscript) { control_.header.rootOffset = subscript; }
    // The last entry is gone: the file begins anew.
    void makeEmpty();

    // To be called when everything that a change needs was read. Afterwards the
    // change is kept, or this failed and it must not be made.
    Rc prepare(std::size_t depth, std::size_t entrySize);
    Rc log(const RedoLog::Change& change);

    const std::vector<std::uint8_t>& ownerArea() const { return control_.ownerArea; }
    void forgetOwnerArea() { control_.ownerArea.assign(control_.ownerArea.size(), 0); }
    // Reaches the file at once.
    Rc setOwnerArea(std::size_t offset, ByteView bytes);

    // A node was found that can't be right, or what an entry holds.
    Rc corrupt();
    bool isCorrupt() const { return corrupt_; }

private:
    Rc create(bool replace);
    Rc openExisting(bool& found);
    Rc readExisting();
    Rc readRoot();
    Rc putAside();
    Rc redoChanges(const std::function<Rc(const RedoLog::Change&)>& redo);
    Rc writeOwnerArea();
    Rc checkpoint(bool closing);
    Rc writeAll(const NodeCache::Write& write, DbState state, bool closing, std::uint64_t& end);
    Rc closeCache();
    Rc closeRepository();

    DbDisk& disk_;
    const std::uint16_t dataSize_;
    const Keeping keeping_;
    std::u16string name_;
    std::unique_ptr<DbFile> file_;
    std::unique_ptr<RedoLog> log_;  // of a repository
    ControlRecord control_;
    dbformat::ControlHeader inFile_;  // the header as the file has it
    NodeCache nodes_;
    bool readOnly_ = false;
    bool wasReset_ = false;
    bool touched_ = false;  // since it was opened
    bool corrupt_ = false;
    bool halfWritten_ = false;  // a checkpoint that only the log can finish
    bool redoing_ = false;
    bool ownerAreaDamaged_ = false;  // a write that only the log can finish
};

}  // namespace zar
