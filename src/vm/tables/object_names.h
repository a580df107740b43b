// The names of what a disk's backup consists of, at the server and in local folders. Those of the groups that
// hold it are in vm/mover/server_groups.h.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "vm/tables/disk_units.h"

namespace zar {

std::u16string diskName(std::uint32_t disk);                              // "Hard Disk 1"
std::optional<std::uint32_t> VmGetDiskNumber(std::u16string_view label);  // 1 of it

std::u16string jobName(JobNumber job);  // "\JOB000001001"
// Behind "JOB" in the last component of a name.
std::optional<JobNumber> vmCommonParseJobNumber(std::u16string_view name);

// Megablocks have four digits in their names, or eight: a chain keeps what it began with.
enum class MegablockNames : std::uint32_t { fourDigits = 8, eightDigits = 12 };
// How many a chain can name.
constexpr std::uint64_t megablocksOf(MegablockNames names) {
    return names == MegablockNames::eightDigits ? 1ull << 32 : 1ull << 16;
}

inline constexpr std::u16string_view bitmapName = u"BITMAP.DAT";
std::u16string dataName(Megablock megablock, MegablockNames names);     // "MBLK002a.DAT"
std::u16string controlName(Megablock megablock, MegablockNames names);  // "MBLK002a.CTL"
// Behind "MBLK".
std::optional<Megablock> vmCommonParseMblkNumber(std::u16string_view name);

// What the server has of one disk in one backup: data, tables and the bitmap, each object with the job that
// sent it. Objects of earlier jobs belong to it as well, as long as the disk needs them.
struct JobObject {
    enum class Kind : std::uint8_t { bitmap, control, data };  // in their order within a megablock

    Kind kind = Kind::bitmap;
    Megablock megablock;
    JobNumber job;
    std::uint64_t id = 0;
};

class JobObjects {
public:
    // rc::pathNotFound for names that are none of a job's.
    Rc add(std::u16string_view highLevel, std::u16string_view lowLevel, std::uint64_t id);

    // By megablock.
    const std::vector<JobObject>& sorted();
    std::vector<JobObject>& all() { return objects_; }
    // Each job that sent data of a megablock sent its table, too. Else one is lost, and an older one tells
    // of older data.
    bool hasTablesForAllData() const;

private:
    std::vector<JobObject> objects_;
};

}  // namespace zar
