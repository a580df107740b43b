/*
 * Mounts a machine's volumes through run_, lists them as drives in its MountedVolumes and
 * remembers which folders were seen. Start first takes a turn, a lock file beside the mount
 * folder, then mounts and compares the folders with those of earlier runs. What is gone goes to
 * missing_ and into this computer's mounts until End takes it back, unmounts and gives up the
 * turn. endLeft() tells abandoned mounts from running ones by the same turn.
 */
#include "vm/mount/offloaded_volumes.h"

#include <algorithm>
#include <utility>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/win32_rc.h"
#include "options/statements/domain_names.h"
#include "platform/current.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/processes/process.h"
#include "platform/volumes/mounts.h"
#include "settings/step_news.h"
#include "system/paths/file_removal.h"
#include "vm/backup/offload_mount.h"
#include "vm/machine/work_folders.h"
#include "vm/mount/mount_list.h"

namespace zar {
namespace {

// A machine with one root is one drive here, as this computer is. Others are known by their letters, or by
// what the file systems are.
void listVolumes(const vmFileLevelRestoreDataSet& seen, vmEntry& machine) {
    MountedVolumes& mounted = machine.extras.get<MountedVolumes>();
    const auto add = [&](std::u16string drive, const std::string& place) {
        // Drive C of node VM1 becomes \\vm1\c$, in the same lower-case form in both lists.
        std::u16string name = formatText(u"\\\\%s\\%s$", machine.krvNodeName, drive);
        StrLwr(name);
        const std::u16string access = windowsPathOf(place);
        optAddUniqueName(mounted.vmDomainList, name);
        mounted.vmFSListP.push_back({std::move(drive), access, std::move(name)});
    };
    const auto isRoot = [](const vmFileLevelRestoreVolumeData& volume) {
        return volume.VolumeMountStatus == volumeStatus::mounted && volume.OriginalMountPoint == "/";
    };
    // One mounted root makes the whole mount folder drive C, and the other volumes get no entry of
    // their own.
    if (std::ranges::any_of(seen.Volumes, isRoot)) return add(u"C", seen.MountPoint);
    unsigned number = 0;
    for (const vmFileLevelRestoreVolumeData& volume : seen.Volumes) {
        const bool hasLetter = volume.OriginalMountPoint.size() == 1;
        if (volume.VolumeMountStatus == volumeStatus::mounted)
            add(hasLetter                           ? toUtf16(volume.OriginalMountPoint)
                : volume.VolumeSerialNumber.empty() ? formatText(u"%u", number)
                                                    : formatText(u"volume-%s", volume.VolumeSerialNumber),
                volume.MountDir);
        // Volumes that are not mounted count too: of three without letters or serial numbers, the
        // second not mounted, the others are named 0 and 2.
        ++number;
    }
}

}  // namespace

const std::string OffloadedVolumes::inUse = "Another command is just backing them up.";

bool OffloadedVolumes::takeTurn(const std::string& mountPoint, psLockFile::Wait wait) {
    const std::u16string file = windowsPathOf(mountPoint) + u"%lock";  // no machine's folder is called so
    if (psFileCreateDir(file.substr(0, file.rfind(u'\\'))).failed()) return true;  // nothing is mounted then
    // Somebody may have waited for a file that its holder has removed since. That lock would keep
    // nobody out, as the next one opens a new file at the same path, so the loop starts over.
    do {  // who ends takes the file away
        turn_.close();
        if (turn_.open(file).failed()) return true;
        if (turn_.lock(wait).failed()) return false;
    } while (!turn_.isAt(file));
    turnFile_ = file;
    return true;
}
// Removes the file while its lock is still held. The exchange empties turnFile_, so a second call,
// as from the destructor after vmVddkEndOffloadMount(), can't remove the file of a later holder.
void OffloadedVolumes::endTurn() {
    if (!turnFile_.empty()) (void)psFileRemove(std::exchange(turnFile_, {}));
    turn_.close();
}

void OffloadedVolumes::endLeft(const clientOptions& options) {
    vmFileLevelRestoreLocalData list;
    if (list.ReadData().failed()) return;
    // The slash at the end keeps out a neighbour such as filelevel2.
    const std::string ours = typedPathOf(vmWorkingFolder(options) + u"\\filelevel") + '/';
    for (const vmFileLevelRestoreDataSet& left : list.dataSets()) {
        OffloadedVolumes volumes;
        // A turn that is taken belongs to a running backup, whose mounts must stay. The destructor
        // of volumes gives the turn back after the cleanup.
        if (left.MountPoint.starts_with(ours) && volumes.takeTurn(left.MountPoint, psLockFile::Wait::no))
            (void)volumes.run_.startCleanup(left);
    }
}

Rc OffloadedVolumes::vmVddkStartOffloadMount(vmEntry& machine, std::vector<std::u16string> settings) {
    MountMemory seen(fileOfSeen());
    if (seen.error()) return TransWin32Err(seen.error());  // nobody could tell what is missing
    tellStep(2082, machine.vi.vmName.view());
    tellStep(12087, machine.vi.vmName.view());
    // Whoever only ends what a killed one has left there is soon done.
    isInUse_ = !takeTurn(typedPathOf(machine.vmMountpointDirString), psLockFile::Wait::tenSeconds);
    if (isInUse_) return rc::alreadyExists;
    settings.push_back(toUtf16(asItIsNow) + std::u16string(machine.vi.uuid.view()));
    settings.insert(settings.end(), {u"-asker", toUtf16(std::to_string(GetCurrentProcessId()))});
    BackupContents now;
    now.vmName = machine.vi.vmName.view();
    now.date = dateGetCurrent();
    const Rc rc = run_.startFileLevelRestore(
        now,
        {.m_strMountPoint = typedPathOf(machine.vmMountpointDirString), .settings = std::move(settings)});
    // After a failure the turn stays taken until vmVddkEndOffloadMount() or the destructor ends
    // it.
    if (rc.failed()) return rc;
    listVolumes(run_.dataSet(), machine);
    for (const vmFSEntry& each : machine.extras.get<MountedVolumes>().vmFSListP)
        tellStep(12090, each.fsKrvFS, typedPathOf(each.fsAccess));
    people_.emplace(run_.dataSet().MountPoint, People::ofSystem(run_.dataSet().MountPoint));
    noteMissing(toUtf8(machine.krvNodeName), seen);
    return {};
}

// The folder of a volume that was seen before and can't be shown now would look as if all in it had been
// deleted. Until the end it counts as a file system of this computer that is not mounted.
void OffloadedVolumes::noteMissing(std::string_view machine, MountMemory& seen) {
    Machine* const here = current<Machine>();
    if (!here) return;
    const std::string& top = run_.dataSet().MountPoint;
    const std::string own = "/" + std::string(machine);
    // Has to come before keep(), which enters this run's missing folders below the same top.
    for (const std::string& left : here->mounts().allBelow(top))
        here->mounts().forget(left);  // by a killed run
    std::vector<std::string> shown;
    // A volume mounted at top itself has no folder of its own to compare, and one known by a drive
    // letter is not tracked.
    const auto hasPlace = [&](const vmFileLevelRestoreVolumeData& volume) {
        return volume.VolumeMountStatus == volumeStatus::mounted && volume.MountDir.size() > top.size() &&
               (volume.OriginalMountPoint.empty() || volume.OriginalMountPoint.starts_with('/'));
    };
    // The machine's own table may name a volume by now that it did not name before.
    const auto isElsewhere = [&](const std::string& place) {
        // If /vm1/Volume-AB12 was seen before and the volume with serial number AB12 now has a
        // place in another folder, it has moved and is not missing.
        return std::ranges::any_of(run_.dataSet().Volumes, [&](const vmFileLevelRestoreVolumeData& volume) {
            return hasPlace(volume) && !volume.VolumeSerialNumber.empty() &&
                   place.starts_with(own + "/Volume-" + volume.VolumeSerialNumber);
        });
    };
    for (const vmFileLevelRestoreVolumeData& volume : run_.dataSet().Volumes)
        if (hasPlace(volume)) shown.push_back(own + volume.MountDir.substr(top.size()));
    // A missing folder stays in seen, so the next run asks for it again. With own as /vm1, the
    // place /vm1/Volume1 goes to keep() as /Volume1.
    for (const std::string& place : seen.allBelow(own))
        if (std::ranges::find(shown, place) != shown.end()) {
            continue;
        } else if (isElsewhere(place)) {
            seen.forget(place);
        } else {
            keep(place.substr(own.size()));
        }
    for (const std::string& place : shown) seen.remember(place);
}

void OffloadedVolumes::keep(const std::string& place) {
    missing_.push_back(place);
    if (Machine* const here = current<Machine>()) here->mounts().remember(run_.dataSet().MountPoint + place);
}

std::string OffloadedVolumes::fileOfSeen() {
    const Machine* const here = current<Machine>();
    return here ? here->file("mounts-of-guests") : std::string();
}

// Takes back what keep() entered, then unmounts. The turn ends last, even if the cleanup failed,
// so that nobody mounts in this folder while it is being cleaned up.
Rc OffloadedVolumes::vmVddkEndOffloadMount() {
    if (Machine* const here = current<Machine>())
        for (const std::string& place : missing_) here->mounts().forget(run_.dataSet().MountPoint + place);
    missing_.clear();
    people_.reset();
    tellStep(12091, run_.dataSet().VMName);
    const Rc rc = run_.startCleanup(run_.dataSet());
    endTurn();
    return rc;
}

}  // namespace zar
