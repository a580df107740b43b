// What a file's log says that the file does not hold yet: its system went down before it was written
// where it belongs. Reads go over it; a file that is opened for writing takes it in first.
#pragma once

#include <cstdint>
#include <map>
#include <span>

#include "disks/vhdx/placed_file.h"
#include "disks/vhdx/vhdx_guid.h"

namespace zar {

class VhdxLog {
public:
    // rc::ioFailure for a log that promises more than the file holds, or whose entries cover each other. One
    // without a whole entry changes nothing.
    Rc read(const PlacedFile& file, std::uint64_t at, std::uint32_t length, const VhdxGuid& identity);

    bool empty() const { return changes_.empty(); }
    std::uint64_t fileSize() const { return fileSize_; }  // at least

    // Lays it over what was read from the file.
    Rc apply(const PlacedFile& file, std::uint64_t at, std::span<std::uint8_t> bytes) const;
    // Writes it where it belongs.
    Rc takeIn(PlacedFile& file) const;

private:
    struct Entry;
    struct Change {
        std::uint64_t end = 0;
        std::uint64_t source = 0;  // of the sector in the log; 0 for zeros
        std::uint64_t first = 0;   // the sector's first 8 bytes
        std::uint32_t last = 0;    // and its last 4
    };

    std::uint64_t place(std::uint64_t offset) const { return at_ + offset % length_; }
    // `room`: so many bytes may still be summed up.
    bool readEntry(const PlacedFile& file, std::uint64_t offset, const VhdxGuid& identity,
                   std::uint64_t& room, Entry& entry) const;
    Rc take(const PlacedFile& file, const Entry& entry);
    void change(std::uint64_t at, const Change& change);
    Rc sectorOf(const PlacedFile& file, const Change& change, std::span<std::uint8_t> sector) const;

    std::uint64_t at_ = 0;
    std::uint32_t length_ = 0;
    std::uint64_t fileSize_ = 0;
    std::map<std::uint64_t, Change> changes_;  // by offset in the file; none covers another
};

}  // namespace zar
