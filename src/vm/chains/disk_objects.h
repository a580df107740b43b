// All objects of a disk in one backup, by megablock and job, with its newest bitmap.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <utility>

#include "base/rc.h"
#include "vm/mover/data_mover.h"
#include "vm/tables/disk_units.h"

namespace zar {

struct DiskObjects {
    using Part = std::pair<Megablock, JobNumber>;

    std::map<Part, std::uint64_t> data, tables;
    std::map<Part, std::uint64_t> lengths;  // of the data, in bytes
    std::uint64_t bitmap = 0;               // 0: there is none
    JobNumber bitmapJob;
};

// What has no name of a backup's is left out: a disk that needs it lacks it.
Rc vmListDiskObjects(vmAPISendData& api, const std::u16string& fs, std::span<const std::uint64_t> groups,
                     DiskObjects& objects);

}  // namespace zar
