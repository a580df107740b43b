/*
 * Shows the disks of a backup on this computer, mounts their volumes below one folder, shares that
 * folder if asked, and takes it all down again. ConnectiSCSITargets fills volumes_, MakeDiskOnline
 * may read them anew, and MountAllDisks uses them up, so these run in that order. UnmountDisks
 * ends the mounts and removes their empty folders, and DisconnectiSCSITargets then hides the
 * disks. The data set carries paths and states from step to step, while objectName_ and errorText_
 * say what a failed step was about.
 */
#include "vm/mount/local_mounts.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <optional>
#include <utility>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "c2c/codes.h"
#include "disks/codes.h"
#include "disks/dynamic_disks.h"
#include "options/node_name.h"
#include "platform/files/names_in.h"
#include "platform/names/fences.h"
#include "platform/names/path_map.h"
#include "platform/network/network.h"
#include "platform/security/access_list.h"
#include "platform/security/accounts.h"
#include "platform/text/error_texts.h"
#include "platform/text/text.h"
#include "platform/volumes/file_mount.h"
#include "vm/mount/codes.h"
#include "vm/mount/disk_volumes.h"
#include "vm/mount/mount_list.h"
#include "vm/mount/volume_mounting.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

// Nobody else's, and nothing that a link leads to.
void removeEmptyFolder(const std::string& folder) {
    // fs::remove takes a directory only when it is empty, but it would take a file or a link as
    // well, hence the test of the type. Failures are ignored: a folder that can't go just stays.
    const LinuxPath place(folder, Folder::Links::refuse);
    std::error_code ignored;
    if (!place.error() && fs::symlink_status(place.view(), ignored).type() == fs::file_type::directory)
        fs::remove(place.view(), ignored);
}

// Works from the inside out, because a folder can go only after those in it. An empty MountPoint
// means that no folder is ours, which is how prepareFolder leaves it when it fails.
void RemoveDirsMountedVolumes(const vmFileLevelRestoreDataSet& dataSet) {
    if (dataSet.MountPoint.empty()) return;
    for (const vmFileLevelRestoreVolumeData& volume : dataSet.Volumes)
        if (!volume.OriginalMountPoint.starts_with('/')) removeEmptyFolder(volume.MountDir);
    std::error_code ignored;
    // Finds folders by their names too, so that one without an entry in Volumes doesn't keep the
    // mount point from being empty.
    for (const std::string& name : namesIn(dataSet.MountPoint, ignored))
        if (name.starts_with("Volume")) removeEmptyFolder(dataSet.MountPoint + '/' + name);
    removeEmptyFolder(dataSet.MountPoint);
    for (const std::string& folder : foldersAbove(dataSet)) removeEmptyFolder(folder);
}

// Connecting and disconnecting both build their request here, so what is let go is described just
// as it was when it was shown.
MountTarget wantedOf(const vmFileLevelRestoreDataSet& dataSet, const vmFileLevelRestoreDiskData& target,
                     const vmFileLevelRestoreParameter& parameter) {
    return {.target = target,
            .machine = toUtf16(dataSet.VMName),
            .date = dateOf(dataSet.SnapShot),
            .settings = parameter.settings,
            .isOnReplica = parameter.isOnReplica};
}

// Of other backups of the machine that are seen here.
std::vector<vmFileLevelRestoreVolumeData> otherVolumesOf(const vmFileLevelRestoreDataSet& dataSet) {
    std::vector<vmFileLevelRestoreVolumeData> volumes;
    vmFileLevelRestoreLocalData list;
    // A list that can't be read counts as one without other backups, and mounting goes on.
    if (list.ReadData().failed()) return volumes;
    for (const vmFileLevelRestoreDataSet& other : list.dataSets())
        if (other.VMName == dataSet.VMName && other.MountID != dataSet.MountID)
            volumes.insert(volumes.end(), other.Volumes.begin(), other.Volumes.end());
    return volumes;
}

// Who may read it over the network does so with the rights of that account here.
FolderReader readerOf(const std::string& account) {
    // An empty or unknown account isn't an error here: the reader then keeps the defaults of
    // FolderReader.
    const std::optional<Account> known = account.empty() ? std::nullopt : accountByName(toUtf16(account));
    FolderReader reader;
    if (known) {
        reader.user = uidOf(known->sid).value_or(0);
        reader.group = gidOf(known->sid).value_or(0);
    }
    return reader;
}

}  // namespace

// The state is just the outcome of preparing the mounter: "Running" when init succeeds, otherwise
// "Stopped" along with its error.
Rc vmFileLevelRestoreLocalFunctions::CheckISCSIServiceStatus(std::string& state) {
    const Rc rc = mounter_.init();
    state = rc.ok() ? "Running" : "Stopped";
    return rc;
}

// The computer's own name stands for the initiator here, and this can't fail.
Rc vmFileLevelRestoreLocalFunctions::GetiSCSIInitiatorName(std::string& name) {
    name = toUtf8(optComputerName());
    return {};
}

// Objects only to a folder that surely has something in it. One that is missing, empty or
// unreadable passes; prepareFolder looks again before mounting and reports what it can't reach.
Rc vmFileLevelRestoreLocalFunctions::checkFolder(const std::string& folder) {
    std::error_code error;
    return fs::exists(folder, error) && !fs::is_empty(folder, error) && !error ? rc::alreadyExists : Rc();
}

// The first target that fails ends the loop and is named in objectName_. Those before it stay
// shown and are marked as connected, and volumes_ isn't read then.
Rc vmFileLevelRestoreLocalFunctions::ConnectiSCSITargets(vmFileLevelRestoreDataSet& dataSet,
                                                         vmFileLevelRestoreParameter& parameter) {
    for (vmFileLevelRestoreDiskData& target : dataSet.Disks) {
        if (const Rc rc = mounter_.showDisks(wantedOf(dataSet, target, parameter), errorText_); rc.failed()) {
            objectName_ = target.ShortName;
            return rc;
        }
        // A target can succeed and still leave a text. It is taken out as it is told, so that it
        // isn't told again for the next target or taken for the text of a later error.
        if (!errorText_.empty()) tellWarning(toUtf16(std::exchange(errorText_, {})));  // of single disks
        target.connectionStatus = targetStatus::connected;
    }
    readAllVolumes(dataSet);
    return {};
}

void vmFileLevelRestoreLocalFunctions::readAllVolumes(const vmFileLevelRestoreDataSet& dataSet) {
    // Starts from nothing, as MakeDiskOnline calls this a second time and each volume would be
    // there twice.
    volumes_.clear();
    for (const vmFileLevelRestoreDiskData& target : dataSet.Disks)
        std::ranges::move(readVolumes(target.WindowsPath), std::back_inserter(volumes_));
}

// Volumes on other disks don't need it.
void vmFileLevelRestoreLocalFunctions::MakeDiskOnline(vmFileLevelRestoreDataSet& dataSet,
                                                      vmFileLevelRestoreParameter& parameter) {
    const auto isDynamic = [](const MountableVolume& volume) {
        return volume.facts.type == volumeKind::dynamic;
    };
    // Without a dynamic volume no disk is touched, and only the list of block devices is filled
    // below.
    if (std::ranges::any_of(volumes_, isDynamic)) {
        dataSet.IsMultipleMountsAllowed = 0;  // two disks of one identity can't be online
        for (const vmFileLevelRestoreDiskData& target : dataSet.Disks) {
            WindowsVDSInterface disks(virtualDisks(), target.WindowsPath + '/');
            // A failure is only a warning, so one bad disk doesn't keep the volumes of the others
            // from being mounted.
            const Rc rc = disks.bringOnline();
            // Keeps what follows the last slash. Without a slash, rfind gives npos, and adding 1
            // makes that 0, so the whole name stays.
            const std::string disk = disks.objectName().substr(disks.objectName().rfind('/') + 1);
            if (rc == rc::duplicateDisk)
                tellWarning(nlMsgTextW(3111, disk));
            else if (rc == rc::raidVolume)
                tellWarning(nlMsgTextW(3113, dataSet.VMName));
            else if (rc.failed())
                tellWarning(nlMsgTextW(3142, disk));
        }
        // Disks that are online now may show volumes that the first reading couldn't find.
        readAllVolumes(dataSet);
    }
    for (const MountableVolume& volume : volumes_)
        parameter.m_vecBlockDevices.push_back({volume.name, volume.facts.type});
}

// Succeeds only for a folder that exists or could be made, is reached without a link, and is
// empty. Whatever is mounted or removed later relies on this, since it takes the folder for its
// own.
Rc vmFileLevelRestoreLocalFunctions::prepareFolder(vmFileLevelRestoreDataSet& dataSet) {
    const std::string folder = dataSet.MountPoint;
    std::string outermost;
    std::error_code error;
    DWORD why = makeFolders(folder, outermost);
    // The folder is held open and asked through that handle whether it is empty, so the answer is
    // about the very folder that was opened without following links.
    const Descriptor held = why ? Descriptor() : LinuxPath(folder, Folder::Links::refuse).openFolder();
    if (!why && !held.open()) why = whyNotReached();
    const bool isEmpty = !why && fs::is_empty(held.path(), error);
    if (isEmpty && !error) return {};
    dataSet.MountPoint.clear();  // nothing in it is ours to remove
    // With neither error set, the folder was read and has something in it. Any other failure is
    // told with its reason: that of making or opening first, then that of reading.
    if (!why && !error) return rc::alreadyExists;
    objectName_ = folder;
    errorText_ = why ? std::string(errorText(why)) : error.message();
    return rc::mountFolderFailed;
}

// Needs at least one disk in the data set, as the path of the first is used. The folder is
// prepared before anything else, so a refusal leaves volumes_ untouched for another try.
Rc vmFileLevelRestoreLocalFunctions::MountAllDisks(vmFileLevelRestoreDataSet& dataSet,
                                                   const vmFileLevelRestoreParameter& parameter) {
    if (const Rc rc = prepareFolder(dataSet); rc.failed()) return rc;
    const bool isBackup = std::ranges::any_of(parameter.settings, [](const std::u16string& setting) {
        return setting.starts_with(toUtf16(asItIsNow));
    });
    // volumes_ is moved away here. Mounting again takes a new ConnectiSCSITargets, which reads
    // them anew.
    dataSet.Volumes =
        mountVolumes(dataSet.Disks.front().WindowsPath, std::move(volumes_), dataSet.MountPoint,
                     readerOf(parameter.m_strExportParameter),
                     isBackup ? MountedFor::backup : MountedFor::people, otherVolumesOf(dataSet));
    // One mounted volume is enough for success. The others keep their own states in
    // dataSet.Volumes, where the caller can see them.
    const bool any = std::ranges::count(dataSet.Volumes, volumeStatus::mounted,
                                        &vmFileLevelRestoreVolumeData::VolumeMountStatus);
    return any ? Rc() : rc::noVolumes;
}

// Asked anew each time: others come and go meanwhile, and one may lie on another. What nobody uses ends.
Rc vmFileLevelRestoreLocalFunctions::UnmountDisks(vmFileLevelRestoreDataSet& dataSet) {
    std::vector<std::string> used;
    for (const vmFileLevelRestoreDiskData& target : dataSet.Disks) {
        std::vector<std::string> left;
        bool goesOn = true;
        // A mount that carries another can't end before it. With "/m" listed before "/m/home", the
        // first round ends only the inner one, the second ends "/m", and the third finds nothing
        // and stops. A round that ends no mount stops as well, and what it listed is in use.
        while (goesOn) {
            left = placesOfFilesIn(target.WindowsPath);
            goesOn = false;
            for (const std::string& place : left)
                if (endMount(place) == 0) goesOn = true;
        }
        used.insert(used.end(), left.begin(), left.end());
    }
    for (vmFileLevelRestoreVolumeData& volume : dataSet.Volumes) {
        // Volumes that were never mounted keep their state and error text.
        if (volume.VolumeMountStatus != volumeStatus::mounted) continue;
        const bool isUsed = std::ranges::find(used, volume.MountDir) != used.end();
        volume.VolumeMountStatus = isUsed ? volumeStatus::inUse : volumeStatus::unmounted;
        volume.mountErrorText = isUsed ? "somebody uses it" : "";
    }
    // Folders go only when no mount of any target is left. Otherwise all of them stay, and the
    // call can be repeated once the user is gone; the first mount still in use is named.
    if (used.empty()) {
        RemoveDirsMountedVolumes(dataSet);
        return {};
    }
    ZAR_TRACE(TR_VMRESTFILE, "%s can't be unmounted\n", used.front());
    objectName_ = used.front();
    errorText_ = "Somebody uses " + objectName_ + '.';
    return rc::mountedVolumeInUse;
}

Rc vmFileLevelRestoreLocalFunctions::DisconnectiSCSITargets(vmFileLevelRestoreDataSet& dataSet,
                                                            const vmFileLevelRestoreParameter& parameter) {
    if (const Rc rc = mounter_.init(); rc.failed()) return rc;
    for (vmFileLevelRestoreDiskData& target : dataSet.Disks) {
        if (target.WindowsPath.empty()) continue;  // there was no folder to show it in
        std::error_code error;
        // Asked before the disks are hidden, because the folder may be gone afterwards.
        const bool isServed = fs::exists(target.WindowsPath + "/volumes", error);
        // A target that can't be hidden ends the loop, and those after it keep their state.
        // Calling again goes through all of them once more.
        if (const Rc rc = mounter_.hideDisks(dataSet.VMName, target, InUse::goes); rc.failed()) {
            target.connectionStatus = targetStatus::inUse;
            return rc;
        }
        target.connectionStatus = targetStatus::disconnected;
        // Who was killed has not told the server, which keeps the backup for him.
        std::string ignored;
        if (!isServed && dataSet.BackupID != 0)
            (void)mounter_.letGo(wantedOf(dataSet, target, parameter), ignored);
    }
    return {};
}

// Only this account may read it. The list has its name before it is there, so that whatever happens meanwhile
// it ends with the mount.
Rc vmFileLevelRestoreLocalFunctions::CreateShares(vmFileLevelRestoreDataSet& dataSet,
                                                  const vmFileLevelRestoreParameter& parameter) {
    const std::string& account = parameter.m_strExportParameter;
    constexpr DWORD readAndExecute = 0x80000020, mayRead = 1;
    const std::optional<Account> reader = accountByName(toUtf16(account));
    // Set before the test, so that an unknown account is named in the error.
    objectName_ = account;
    if (!reader) return rc::noSuchAccount;
    const AccessEntry entry{.mask = readAndExecute, .sid = reader->sid, .rest = {}};
    const std::vector<BYTE> list = makeAccessList({&entry, 1});
    const std::string& path = dataSet.MountPoint;
    Share share;
    share.name = toUtf16(shareNameOf(path));
    share.path = windowsPathOf(path);
    share.security = makeSecurityDescriptor({.owner = {}, .group = {}, .dacl = list, .sacl = {}});
    share.permissions = mayRead;
    dataSet.ExportDir = toUtf8(share.name);
    dataSet.ExportParameter = account;
    // When the list can't be saved, no share is made, as nothing would remember its name.
    if (const Rc rc = vmFileLevelRestoreLocalData().SaveData(dataSet); rc.failed()) return rc;
    DWORD error = NetShareAdd({}, share);
    // The old share is replaced, not taken over, since it has its own access list. If it can't be
    // deleted, that error stays in place, nothing is added, and the call fails with it.
    if (error == NERR_DuplicateShare) {  // left over, for whoever could read what was here then
        error = NetShareDel({}, share.name);
        if (error == NERR_Success) error = NetShareAdd({}, share);
    }
    ZAR_TRACE(TR_VMRESTFILE, "%s: NetShareAdd for share \"%s\": %d\n", __func__, share.name, error);
    if (error == NERR_Success) return {};
    errorText_ = "That takes Samba, and a right to 'net usershare'.";
    return rc::noGuestShare;
}

Rc vmFileLevelRestoreLocalFunctions::RemoveShares(const vmFileLevelRestoreDataSet& dataSet) {
    // No name in the data set means that no share was ever begun for it.
    if (dataSet.ExportDir.empty()) return {};
    const DWORD error = NetShareDel({}, toUtf16(dataSet.ExportDir));
    ZAR_TRACE(TR_VMRESTFILE, "%s: NetShareDel for share \"%s\": %d\n", __func__, dataSet.ExportDir, error);
    // A share that isn't there counts as removed. CreateShares saves the name before the share
    // exists, so a name without a share is an ordinary case, as is a second call.
    return error == NERR_Success || error == NERR_NetNameNotFound ? Rc() : rc::noGuestShare;
}

}  // namespace zar
