// One disk in one backup, as its tables know it: where its local files lie and how the disk is cut.
#pragma once

#include <string>
#include <string_view>

#include "vm/tables/disk_units.h"
#include "vm/tables/object_names.h"

namespace zar {

struct vmVolCtlHandle {
    std::u16string directory;  // of the disk; a folder for each of its jobs lies below
    JobNumber job;
    DiskGeometry geometry;
    MegablockNames names = MegablockNames::fourDigits;

    std::u16string folderOf(JobNumber other) const { return directory + jobName(other); }
    std::u16string file(JobNumber other, std::u16string_view name) const {
        return folderOf(other).append(1, u'\\').append(name);
    }
};

}  // namespace zar
