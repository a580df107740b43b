// A device that is mounted, as it was at one moment: by a text that says how snapshots of the device are
// taken (LVM). The snapshot goes with its last owner.
#pragma once

#include <memory>
#include <string>

#include "base/rc.h"
#include "settings/current_options.h"

namespace zar {

class VolumeSnapshot {
public:
    virtual ~VolumeSnapshot() = default;
    const std::u16string& volume() const { return volume_; }
    // How another machine reads it, where it reaches the disk: platform/snapshots/lent_snapshot.h
    virtual Rc lend(std::string& text) const = 0;

    // Null, without a failure, when nobody uses the device, or nobody can take its snapshot. People's
    // commands before and after it are run, or fail: rc::commandBeforeFailed, rc::commandAfterFailed.
    static Rc take(const std::string& device, const clientOptions& options,
                   std::shared_ptr<VolumeSnapshot>& snapshot);

protected:
    std::u16string volume_;
};

}  // namespace zar
