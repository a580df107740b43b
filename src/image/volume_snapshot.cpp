/*
 * Finds something to read for a mounted device that holds still: a snapshot, or the device itself
 * when it is mounted read-only. The first command, the snapshot and the second command run in this
 * order, and a failed command is told to the caller. The result shares the set that made the
 * snapshot, and through it can lend the copy to another machine.
 */
#include "image/volume_snapshot.h"

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "platform/errors.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/lent_snapshot.h"
#include "platform/snapshots/snapshot_set.h"
#include "platform/volumes/disks/raw_volume.h"
#include "snapshot/codes.h"
#include "snapshot/quiet_time.h"
#include "system/codes.h"
#include "system/machine/commands.h"

namespace zar {
namespace {

Rc run(const std::u16string& command, Rc whenFailed) {
    if (command.empty()) return {};
    ProgramResult result;
    const Rc rc = psCmdExecute(command, result);
    return rc.ok() && result.status == 0 ? rc::success : whenFailed;
}

}  // namespace

Rc whileQuiet(const SnapshotCommands& commands, const std::function<Rc()>& work) {
    QuietTime quiet;
    if (!commands.before.empty()) quiet.begin(commands.after);
    Rc rc = run(commands.before, rc::commandBeforeFailed);
    if (rc.ok()) rc = work();
    const Rc after = run(commands.after, rc::commandAfterFailed);
    quiet.end();
    // A failure of the first command or of the work hides one of the second command.
    return rc.failed() ? rc : after;
}

Rc VolumeSnapshot::lend(std::string& text) const {
    return lendDevice(set_->id(), device_, text) == 0 ? rc::success : rc::providerMissing;
}

Rc VolumeSnapshot::take(const std::string& device, const SnapshotCommands& commands,
                        std::shared_ptr<VolumeSnapshot>& snapshot) {
    // Only a sharing violation shows that somebody uses the device; success and other errors alike
    // end here without a snapshot. The temporary is gone before the next open.
    if (RawVolume().open(device, RawVolume::Access::readAlone) != ERROR_SHARING_VIOLATION) return {};
    RawVolume volume;
    const DWORD opened = volume.open(device, RawVolume::Access::read);
    const std::optional<MountedFileSystem> mount = opened ? std::nullopt : volume.mount();
    if (!mount) return {};
    const auto taken = std::make_shared<VolumeSnapshot>();
    taken->set_ = std::make_shared<SnapshotSet>();
    if (mount->readOnly) {  // it stays as it is
        taken->volume_ = pathMap().toWindows(device);
        snapshot = taken;
        return whileQuiet(commands, [] { return Rc(); });
    }
    const std::string folder = mount->directory.empty() ? "/" : mount->directory;
    const std::u16string drive = pathMap().toWindows(folder).substr(0, 2);
    if (taken->set_->add(drive, {mount->directory}, SnapshotSet::Of::devices) != 0)
        return rc::providerMissing;
    // Kept apart from the work's answer, which is a success in any case, so that a failed command
    // and a failed snapshot can be told apart below.
    DWORD error = 0;
    const Rc rc = whileQuiet(commands, [&] {
        error = taken->set_->take();
        return Rc();
    });
    const std::string copy = error ? std::string() : taken->set_->deviceOf(mount->source);
    ZAR_TRACE(TR_IMAGE, "the snapshot of '%s' is '%s', error %u", device, copy, error);
    if (rc.failed()) return rc;
    // Empty after a failed take() as well as when the set has no copy of this source.
    if (copy.empty()) {
        for (const MissingSnapshot& one : taken->set_->missing(0))
            nlPrintf(28320, one.directory.empty() ? "/" : one.directory, one.why);
        return rc::providerMissing;
    }
    taken->volume_ = pathMap().toWindows(copy);
    taken->device_ = mount->source;
    snapshot = taken;
    return {};
}

}  // namespace zar
