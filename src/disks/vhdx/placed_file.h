// A file that is read and written at places, as virtual disks are: all bytes of a call or a failure.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "base/files/files.h"
#include "base/rc.h"

namespace zar {

class PlacedFile {
public:
    enum class Use { read, write, create };
    // A share's name of this computer's own file will do. `create` refuses a file that is there.
    Rc open(std::u16string_view path, Use use = Use::read);
    Rc close() { return file_.close(); }
    HANDLE handle() const { return file_.get(); }

    std::uint64_t size() const { return size_; }
    Rc resize(std::uint64_t size);   // what is added reads as zeros and takes no room
    Rc reserve(std::uint64_t size);  // room on the disk, where the file system gives it ahead

    Rc read(std::uint64_t at, std::span<std::uint8_t> room) const;
    Rc write(std::uint64_t at, std::span<const std::uint8_t> bytes);
    Rc sync() { return psFileSync(file_); }

    // Nothing when the file does not hold all of it. Sizes that a file names are refused above a
    // megabyte: no header is that large.
    std::vector<std::uint8_t> part(std::uint64_t at, std::uint64_t count) const;

private:
    FileHandle file_;
    std::uint64_t size_ = 0;
    std::uint64_t written_ = 0;  // bytes
};

}  // namespace zar
