#include "snapshot/volume_revert.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "base/win32_rc.h"
#include "cluster/unwatched_disks.h"
#include "platform/errors.h"
#include "platform/path_map.h"
#include "platform/snapshots/snapshot_set.h"
#include "platform/snapshots/writer.h"

namespace zar {
namespace {

// The databases that work in a volume, for as long as it is taken away from them.
class StoppedPrograms {
public:
    explicit StoppedPrograms(const std::string& directory) {
        Wanted wanted;
        wanted.folders = {directory};
        for (const auto& writer : writers_)
            for (Component& component : writer->components(wanted))
                // Whoever can't be stopped keeps the volume busy.
                if (writer->stop(component) == 0) stopped_.emplace_back(writer.get(), std::move(component));
    }
    ~StoppedPrograms() {
        for (const auto& [writer, component] : stopped_) (void)writer->start(component);
    }
    StoppedPrograms(const StoppedPrograms&) = delete;
    StoppedPrograms& operator=(const StoppedPrograms&) = delete;

private:
    const std::vector<std::unique_ptr<Writer>> writers_ = machineWriters();
    std::vector<std::pair<Writer*, Component>> stopped_;
};

}  // namespace

Rc VolumeRevert::run(const std::string& directory) {
    constexpr Rc volumeBusy{164}, volumeUnfit{665};
    const std::lock_guard lock(mutex_);
    if (const auto known = results_.find(directory); known != results_.end()) return known->second;
    const std::vector<SetRecord> kept = SnapshotSet::kept();
    const auto set = std::ranges::find(kept, snapshotSet_, &SetRecord::id);
    UnwatchedDisks unwatched("VolumeRevert", MaintenanceMode::normal);
    if (const Rc rc = unwatched.takeThoseOf(windowsPathOf(directory)); rc.failed())
        return results_[directory] = rc;
    DWORD error = ERROR_NOT_SUPPORTED;
    if (set != kept.end()) {
        const StoppedPrograms stopped(directory);
        error = SnapshotSet::bringBack(*set, directory);
    }
    return results_[directory] = error == ERROR_BUSY            ? volumeBusy
                                 : error == ERROR_NOT_SUPPORTED ? volumeUnfit
                                                                : TransWin32Err(error);
}

}  // namespace zar
