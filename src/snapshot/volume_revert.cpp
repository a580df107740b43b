/*
 * Takes a volume back to a kept snapshot, by the machine's own means or else by the storage
 * system's. run lets one request at a time through and remembers the result by directory;
 * bringBack does the work under that lock, and byStorage is its second way. Both ways need the
 * programs on the volume stopped first. What a provider said against it stays in refusal_ until
 * the next volume is tried.
 */
#include "snapshot/volume_revert.h"

#include <algorithm>
#include <vector>

#include "backup/local_snapshots.h"
#include "base/current.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "cluster/unwatched_disks.h"
#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/component_restore.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/remount.h"
#include "snapshot/codes.h"
#include "system/codes.h"

namespace zar {
namespace {

// rc::providerMissing is more than an error here: bringBack takes it as the sign to try the
// storage system.
Rc resultOf(DWORD error) {
    return error == ERROR_BUSY            ? rc::volumeLocked
           : error == ERROR_NOT_SUPPORTED ? rc::providerMissing
                                          : TransWin32Err(error);
}

// Empty when the directory is not the whole of one.
std::string deviceAt(const std::string& directory) {
    const std::vector<MountedFileSystem> mounts = mountsOf(directory);
    // Three things must hold: the mount is at this very directory, it shows its file system from
    // the root, and its source is a path. A source such as "tmpfs" gives an empty answer.
    const bool isWhole = !mounts.empty() && mounts.front().directory == directory &&
                         mounts.front().root.empty() && mounts.front().source.starts_with('/');
    return isWhole ? mounts.front().source : std::string();
}

bool isMounted(const std::string& directory) {
    const std::vector<MountedFileSystem> mounts = mountsOf(directory);
    return !mounts.empty() && mounts.front().directory == directory;
}

}  // namespace

// The lock is held for the whole revert, so a second request for the volume waits and then gets
// the first one's result, a failure included. The key is the text of the directory as given.
Rc VolumeRevert::run(const std::string& directory) {
    const std::lock_guard lock(mutex_);
    if (const auto known = results_.find(directory); known != results_.end()) return known->second;
    // The right side runs first, so no entry is left behind if bringBack throws.
    return results_[directory] = bringBack(directory);
}

SnapshotSet::Refusal VolumeRevert::refusal() const {
    const std::lock_guard lock(mutex_);
    return refusal_;
}

std::size_t VolumeRevert::volumes() const {
    const std::optional<SetRecord> set = SnapshotSet::find(snapshotSet_);
    // A snapshot that is not found counts as one volume.
    return set ? set->volumes.size() : 1;
}

std::size_t VolumeRevert::reverted() const {
    const std::lock_guard lock(mutex_);
    return static_cast<std::size_t>(
        std::ranges::count_if(results_, [](const auto& one) { return one.second.ok(); }));
}

// Its disks are not mounted meanwhile; a filer sees to that itself.
Rc VolumeRevert::byStorage(const std::string& directory) const {
    const std::string device = deviceAt(directory);
    if (device.empty() && !storage_->isShared()) return rc::providerMissing;
    // Asked while the volume is still mounted, so a refusal costs nothing.
    if (const Rc rc = storage_->prepare(directory); rc.failed()) return rc;
    if (storage_->isShared()) return storage_->revert();
    Rc refused;
    const DWORD error = whileUnmounted(device, [&]() -> DWORD {
        // The error number can say no more than that it failed, so the exact result is kept
        // outside. If revert did not fail, the number speaks for the unmounting and mounting
        // around it.
        refused = storage_->revert();
        return refused.ok() ? 0 : ERROR_GEN_FAILURE;
    });
    return refused.failed() ? refused : resultOf(error);
}

Rc VolumeRevert::bringBack(const std::string& directory) {
    const std::vector<SetRecord> kept = SnapshotSet::kept();
    const auto set = std::ranges::find(kept, snapshotSet_, &SetRecord::id);
    const bool canItself = set != kept.end() && !testFlag(TEST_DISABLERESYNCLUN);
    // Leaves before any program is stopped when neither way is open.
    if (!canItself && !storage_) return rc::providerMissing;
    // Who comes later stops the databases once they run again, and finds the volume mounted.
    const Machine* const machine = current<Machine>();
    const Descriptor turn = machine ? lockOf(machine->file("reverts")) : Descriptor();
    UnwatchedDisks unwatched("VolumeRevert", MaintenanceMode::normal);
    if (const Rc rc = unwatched.takeThoseOf(windowsPathOf(directory)); rc.failed()) return rc;
    // Made after turn and unwatched, hence gone before them: the next one's turn comes when this
    // is undone.
    const StoppedPrograms stopped(directory);  // its databases
    if (stopped.isAnyLeft()) return rc::volumeLocked;
    // Noted beforehand, so that a directory where nothing was mounted is not reported as lost at
    // the end.
    const bool wasMounted = isMounted(directory);
    refusal_ = {};
    Rc rc = canItself ? resultOf(SnapshotSet::bringBack(*set, directory, &refusal_)) : rc::providerMissing;
    // A provider that gave its name has tried and failed. The changed result also keeps the
    // storage system from being asked next.
    if (!refusal_.provider.empty()) rc = rc::copyProviderFailed;
    if (rc == rc::providerMissing && storage_) rc = byStorage(directory);
    if (LocalSnapshots* const versions = current<LocalSnapshots>(); rc.ok() && versions)
        (void)versions->lpmPostRestore();  // or the next reconcile sees what is lost
    // Files copied there now would lie on another one.
    return wasMounted && !isMounted(directory) ? rc::notUsable : rc;
}

}  // namespace zar
