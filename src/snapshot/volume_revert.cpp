#include "snapshot/volume_revert.h"

#include <algorithm>

#include "base/win32_rc.h"
#include "cluster/unwatched_disks.h"
#include "platform/errors.h"
#include "platform/path_map.h"
#include "platform/snapshots/snapshot_set.h"

namespace zar {

Rc VolumeRevert::run(const std::string& directory) {
    constexpr Rc volumeBusy{164}, volumeUnfit{665};
    const std::lock_guard lock(mutex_);
    if (const auto known = results_.find(directory); known != results_.end()) return known->second;
    const std::vector<SetRecord> kept = SnapshotSet::kept();
    const auto set = std::ranges::find(kept, snapshotSet_, &SetRecord::id);
    UnwatchedDisks unwatched("VolumeRevert", MaintenanceMode::normal);
    if (const Rc rc = unwatched.takeThoseOf(windowsPathOf(directory)); rc.failed())
        return results_[directory] = rc;
    const DWORD error = set == kept.end() ? ERROR_NOT_SUPPORTED : SnapshotSet::bringBack(*set, directory);
    return results_[directory] = error == ERROR_BUSY            ? volumeBusy
                                 : error == ERROR_NOT_SUPPORTED ? volumeUnfit
                                                                : TransWin32Err(error);
}

}  // namespace zar
