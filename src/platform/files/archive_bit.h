// The mark by which Windows tells what was changed since a backup, on its own disks, where ntfs-3g shows it.
#pragma once

#include <string_view>

#include "platform/types.h"

namespace zar {

// The file was backed up. `isThere`: it lies on such a disk; else nothing was done.
DWORD resetArchiveBit(std::u16string_view name, bool& isThere);

}  // namespace zar
