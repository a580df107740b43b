// Kept sets have a second record on the disk that they are of. Another machine that gets the disk, as the
// next node of a cluster does, finds them by it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/snapshots/set_record.h"

namespace zar {

// Disks are known by the directory where they are mounted.
DWORD noteOnDisk(const std::string& disk, const SetRecord& record);
// With the last of its copies a set's record goes, too.
DWORD forgetOnDisk(const std::string& disk, std::string_view id);

// The sets with copies of this maker. They were written where the disk was mounted then, and tell where it
// is now.
std::vector<SetRecord> notedOn(const MountedFileSystem& mount, std::string_view maker);

}  // namespace zar
