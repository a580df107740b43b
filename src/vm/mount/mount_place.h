// Where a machine's backup is seen when nobody names a folder for it: in one of its own below MOUNTPOINT,
// "/mnt/machines/audit/web/2026-12-20-18_30_00" with the tag "audit".
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "vm/mount/mount_parameters.h"
#include "vm/mount/mount_records.h"

namespace zar {

// `tag`: letters, digits and "_" of it count; it may be empty.
std::string mountPlace(std::string_view top, std::string_view tag, std::u16string_view machine,
                       const dsDate& date);
// As which others read a folder over the network.
std::string shareNameOf(std::string_view folder);
// Those between MOUNTPOINT and the folder of a mount, innermost first. None where somebody has named one.
std::vector<std::string> foldersAbove(const vmFileLevelRestoreDataSet& dataSet);

}  // namespace zar
