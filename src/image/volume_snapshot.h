// A device that is mounted, as it was at one moment: by a text that says how snapshots of the device are
// taken (LVM). The snapshot goes with its last owner.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/rc.h"

namespace zar {

class SnapshotSet;

// What people want to have run before and after it.
struct SnapshotCommands {
    std::u16string before, after;
};
// `work` between them. The second one runs also when the first has failed, and after a program that was
// killed. rc::commandBeforeFailed, rc::commandAfterFailed, or what `work` answers.
Rc whileQuiet(const SnapshotCommands& commands, const std::function<Rc()>& work);

class VolumeSnapshot {
public:
    const std::u16string& volume() const { return volume_; }
    // How another machine reads it, where it reaches the disk: platform/snapshots/lent_snapshot.h
    Rc lend(std::string& text) const;

    // Null, without a failure, when nobody uses the device; rc::providerMissing when nobody can take its
    // snapshot. People's commands may fail: rc::commandBeforeFailed, rc::commandAfterFailed.
    static Rc take(const std::string& device, const SnapshotCommands& commands,
                   std::shared_ptr<VolumeSnapshot>& snapshot);

private:
    std::shared_ptr<SnapshotSet> set_;
    std::string device_;  // that was copied
    std::u16string volume_;
};

}  // namespace zar
