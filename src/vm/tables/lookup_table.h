// Where the blocks of one megablock lie: for each the job whose data object has its newest content, and the
// place in that object. Each job that changes the megablock writes the whole table anew, so one table is
// enough to read it. As a file, MBLK002a.CTL, with little-endian numbers:
//
//   0    8    0
//   8    4    the megablock
//   12   8    0
//   20   9 n  for each block: 4 the sector in the object, 4 the job, 1 zero; nine times 0xFF where no job has
//   it
//             zeros, up to a multiple of 512
//
// Another maker's table may have a file of signatures beside it, MBLK002a.SIG, which nothing here interprets.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "vm/tables/disk_units.h"

namespace zar {

struct BlockPlace {
    std::uint32_t sector = 0;  // in the data object that the job sent for the megablock
    JobNumber job;
    friend bool operator==(const BlockPlace&, const BlockPlace&) = default;
};

class LookupTable {
public:
    LookupTable(Megablock megablock, const DiskGeometry& geometry);

    // By the block's number in the megablock. None: the disk had nothing there, it reads as zeros.
    std::optional<BlockPlace> at(std::uint32_t block) const;
    // How much of a disk of this size some job has here, in bytes.
    std::uint64_t covered(std::uint64_t capacity) const;
    void set(std::uint32_t block, const BlockPlace& place);
    void clear();
    // What is left of the job before in the header of its table.
    void beginNewJob();

    // With the file of signatures, where there is one; only then it is written, too. rc::tablesDamaged when
    // the file is no whole table of this megablock.
    Rc read(std::u16string_view path);
    Rc take(std::vector<std::uint8_t> file);
    Rc write(std::u16string_view path) const;

    std::size_t size() const { return bytes_.size(); }

private:
    Megablock megablock_;
    DiskGeometry geometry_;
    std::vector<std::uint8_t> bytes_, signatures_;  // as in the files
};

}  // namespace zar
