// What the server has of one disk in one backup: data, tables and the bitmap, each object with the job that
// sent it. Objects of earlier jobs belong to it as well, as long as the disk needs them.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "vm/tables/disk_units.h"

namespace zar {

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
