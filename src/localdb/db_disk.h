// What a database needs of the disk, and no more. Tests put a disk of their
// own in its place: one that is full, stops at a given write or damages bytes.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "base/codes.h"
#include "base/text/bytes.h"

namespace zar {

class DbFile {
public:
    virtual ~DbFile() = default;

    // All of the bytes or a failure; rc::finished when the file ends before them.
    virtual Rc read(std::uint64_t position, std::span<std::uint8_t> bytes) = 0;
    // dbDiskFull or dbIoError; a part of the bytes may have been written then.
    virtual Rc write(std::uint64_t position, ByteView bytes) = 0;
    virtual Rc size(std::uint64_t& bytes) = 0;
    virtual Rc resize(std::uint64_t bytes) = 0;
    // Takes disk space for the file to grow to this size, which it does not yet:
    // writes below it then don't meet a full disk. dbDiskFull when there is none.
    virtual Rc reserve(std::uint64_t bytes) = 0;
    // Returns when all writes so far would survive a loss of power.
    virtual Rc sync() = 0;
    // Keeps the file for this object until it is destroyed. dbLocked when
    // another has it, in this process or elsewhere, or when the file's name
    // leads to another file by now. It doesn't hinder reading or writing.
    virtual Rc lock() = 0;
};

class DbDisk {
public:
    virtual ~DbDisk() = default;

    // Names are whole paths. notFound, dbCannotOpen.
    enum class Open { existing, always };
    virtual Rc open(std::u16string_view name, Open how, std::unique_ptr<DbFile>& file) = 0;
    // A file that is not there counts as removed.
    virtual Rc remove(std::u16string_view name) = 0;
    // Replaces a file that has the new name. The file may be open.
    virtual Rc rename(std::u16string_view from, std::u16string_view to) = 0;
    // Creates the directory with its parents.
    virtual Rc makePath(std::u16string_view directory) = 0;
};

// The machine's own disk.
DbDisk& machineDisk();

}  // namespace zar
