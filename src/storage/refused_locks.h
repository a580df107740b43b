// File systems that give no locks, as some network disks: backups can't lie there.
#pragma once

#include <string_view>

namespace zar {

// Told like a disk that fails (disk_failures.h).
void tellNoLocks(std::string_view folder);

}  // namespace zar
