// The log beside a database that keeps what it acknowledged. Each change is
// appended here before the tree in memory changes, so the end of the process
// loses nothing. At a checkpoint everything that the database file lacks is
// written here first, then into the file: whenever the process ends, either
// the file is whole as it was at the checkpoint before, or the log makes it
// whole as of this one.
//
//   header   magic, version, a number of its own for each use of the log
//   frames   length, check, kind, content; each check covers the one before
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "localdb/db_disk.h"

namespace zar {

class RedoLog {
public:
    RedoLog(DbDisk& disk, std::u16string name) : disk_(disk), name_(std::move(name)) {}

    enum class Kind : std::uint8_t { put = 1, erase, userData, image, whole };

    struct Change {
        Kind kind = Kind::put;  // put, erase or userData
        std::u16string_view key;
        ByteView bytes;  // the record or the data
    };

    // After a process that did not close the file. When it got as far as a
    // whole checkpoint, this writes that into the file, which needs nothing
    // else then. A missing log is an empty one.
    Rc recover(DbFile& file);
    // Then hands out the changes since the file was last whole.
    Rc redo(const std::function<Rc(const Change&)>& change);

    // Either appended or without any effect.
    Rc append(const Change& change);

    // A checkpoint: images of parts of the file, then whole() with the file's
    // size. After a failure, abandon().
    Rc image(std::uint64_t position, ByteView bytes);
    Rc whole(std::uint64_t fileSize);
    void abandon();

    // Everything has reached the file: the log begins anew.
    Rc clear();
    // The file was closed: no log is needed.
    Rc remove();

    std::uint64_t size() const { return end_; }

private:
    struct Frame;

    Rc begin();
    Rc next(std::uint64_t& position, std::uint64_t& check, Frame& frame);
    void add(Kind kind, std::uint64_t number, std::u16string_view key, ByteView bytes);
    Rc flush();

    DbDisk& disk_;
    const std::u16string name_;
    std::unique_ptr<DbFile> file_;
    std::uint64_t size_ = 0;         // of the file, when it is read
    std::uint64_t end_ = 0;          // of the frames that were written
    std::uint64_t check_ = 0;        // of the last frame
    std::vector<std::uint8_t> out_;  // frames that were not written yet
    struct {
        std::uint64_t end = 0, check = 0;
    } changes_;  // the frames before the checkpoint that is being written
};

}  // namespace zar
