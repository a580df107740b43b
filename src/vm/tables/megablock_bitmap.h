// Which job wrote the newest lookup table of each megablock of a disk. It travels with each job as
// BITMAP.DAT; numbers in it are little-endian:
//
//   0    11      "VESRION 1.1"
//   11   8208 r  records, each of 1024 megablocks:
//                0   4   the first of them
//                4   12  0
//                16  8   for each: 4 job, or 0 where no job has data; 4 reserved, 0
//
// Older files have no header, and a mark in place of each job: the one whose folder they lie in.
#pragma once

#include <array>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "vm/tables/disk_units.h"

namespace zar {

// The table of a megablock that a job wrote.
struct ControlFile {
    JobNumber job;
    Megablock megablock;
    friend bool operator==(const ControlFile&, const ControlFile&) = default;
};

class MegablockBitmap {
public:
    JobNumber getJobIdForMegablock(Megablock megablock) const;
    void mark(Megablock megablock, JobNumber job);

    // All that it names, in ascending order.
    std::vector<ControlFile> controlFiles() const;

    // `owner` is the job whose file it is. rc::tablesDamaged unless the file is whole.
    Rc read(std::u16string_view path, JobNumber owner);
    Rc take(ByteView file, JobNumber owner);
    Rc write(std::u16string_view path) const;

private:
    static constexpr std::size_t megablocksPerRecord = 1024;
    using Record = std::array<std::uint8_t, 16 + 8 * megablocksPerRecord>;

    std::vector<Record> records_;  // as they lie in the file: what is reserved goes back as it came
};

// The list for who has only the file.
Rc GetCtlListFromBitmap(std::u16string_view path, JobNumber owner, std::vector<ControlFile>& list);

}  // namespace zar
