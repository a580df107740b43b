#include "vm/mount/local_mounts.h"

#include <algorithm>
#include <filesystem>
#include <optional>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "c2c/codes.h"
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
#include "vm/mount/mount_list.h"
#include "vm/mount/volume_mounting.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

// Nobody else's, and nothing that a link leads to.
void removeEmptyFolder(const std::string& folder) {
    const LinuxPath place(folder, Folder::Links::refuse);
    std::error_code ignored;
    if (!place.error() && fs::symlink_status(place.view(), ignored).type() == fs::file_type::directory)
        fs::remove(place.view(), ignored);
}

void RemoveDirsMountedVolumes(const vmFileLevelRestoreDataSet& dataSet) {
    if (dataSet.MountPoint.empty()) return;
    for (const vmFileLevelRestoreVolumeData& volume : dataSet.Volumes)
        if (!volume.OriginalMountPoint.starts_with('/')) removeEmptyFolder(volume.MountDir);
    std::error_code ignored;
    for (const std::string& name : namesIn(dataSet.MountPoint, ignored))
        if (name.starts_with("Volume")) removeEmptyFolder(dataSet.MountPoint + '/' + name);
    removeEmptyFolder(dataSet.MountPoint);
    for (const std::string& folder : foldersAbove(dataSet)) removeEmptyFolder(folder);
}

// Of other backups of the machine that are seen here.
std::vector<vmFileLevelRestoreVolumeData> otherVolumesOf(const vmFileLevelRestoreDataSet& dataSet) {
    std::vector<vmFileLevelRestoreVolumeData> volumes;
    vmFileLevelRestoreLocalData list;
    if (list.ReadData().failed()) return volumes;
    for (const vmFileLevelRestoreDataSet& other : list.dataSets())
        if (other.VMName == dataSet.VMName && other.MountID != dataSet.MountID)
            volumes.insert(volumes.end(), other.Volumes.begin(), other.Volumes.end());
    return volumes;
}

// Who may read it over the network does so with the rights of that account here.
FolderReader readerOf(const std::string& account) {
    const std::optional<Account> known = account.empty() ? std::nullopt : accountByName(toUtf16(account));
    FolderReader reader;
    if (known) {
        reader.user = uidOf(known->sid).value_or(0);
        reader.group = gidOf(known->sid).value_or(0);
    }
    return reader;
}

}  // namespace

Rc vmFileLevelRestoreLocalFunctions::CheckISCSIServiceStatus(std::string& state) {
    const Rc rc = mounter_.init();
    state = rc.ok() ? "Running" : "Stopped";
    return rc;
}

Rc vmFileLevelRestoreLocalFunctions::GetiSCSIInitiatorName(std::string& name) {
    name = toUtf8(optComputerName());
    return {};
}

Rc vmFileLevelRestoreLocalFunctions::checkFolder(const std::string& folder) {
    std::error_code error;
    return fs::exists(folder, error) && !fs::is_empty(folder, error) && !error ? rc::alreadyExists : Rc();
}

Rc vmFileLevelRestoreLocalFunctions::ConnectiSCSITargets(vmFileLevelRestoreDataSet& dataSet,
                                                         vmFileLevelRestoreParameter& parameter) {
    const vmFileLevelRestoreDiskData& target = dataSet.Disks.front();
    const Rc rc = mounter_.showDisks(
        {target, toUtf16(dataSet.VMName), dateOf(dataSet.SnapShot), parameter.settings}, errorText_);
    if (rc.failed()) return rc;
    volumes_ = readVolumes(target.WindowsPath);
    if (std::ranges::any_of(volumes_, [](const auto& volume) { return volume.facts.type == "dynamic"; }))
        MakeDiskOnline(target);
    for (const MountableVolume& volume : volumes_)
        parameter.m_vecBlockDevices.push_back({volume.name, volume.facts.type});
    return {};
}

void vmFileLevelRestoreLocalFunctions::MakeDiskOnline(const vmFileLevelRestoreDiskData& target) {
    WindowsVDSInterface disks(virtualDisks(), target.WindowsPath + '/');
    if (const Rc rc = disks.bringOnline(); rc.failed())
        ZAR_TRACE(TR_VMRESTFILE, "%s: %s, rc = %d\n", __func__, disks.objectName(), rc);
    else
        volumes_ = readVolumes(target.WindowsPath);
}

Rc vmFileLevelRestoreLocalFunctions::prepareFolder(vmFileLevelRestoreDataSet& dataSet) {
    const std::string folder = dataSet.MountPoint;
    std::string outermost;
    std::error_code error;
    DWORD why = makeFolders(folder, outermost);
    const Descriptor held = why ? Descriptor() : LinuxPath(folder, Folder::Links::refuse).openFolder();
    if (!why && !held.open()) why = whyNotReached();
    const bool isEmpty = !why && fs::is_empty(held.path(), error);
    if (isEmpty && !error) return {};
    dataSet.MountPoint.clear();  // nothing in it is ours to remove
    if (!why && !error) return rc::alreadyExists;
    errorText_ = folder + ": " + (why ? std::string(errorText(why)) : error.message());
    return rc::accessDenied;
}

Rc vmFileLevelRestoreLocalFunctions::MountAllDisks(vmFileLevelRestoreDataSet& dataSet,
                                                   const vmFileLevelRestoreParameter& parameter) {
    if (const Rc rc = prepareFolder(dataSet); rc.failed()) return rc;
    const bool isBackup = std::ranges::any_of(parameter.settings, [](const std::u16string& setting) {
        return setting.starts_with(toUtf16(asItIsNow));
    });
    dataSet.Volumes =
        mountVolumes(dataSet.Disks.front().WindowsPath, std::move(volumes_), dataSet.MountPoint,
                     readerOf(parameter.m_strExportParameter),
                     isBackup ? MountedFor::backup : MountedFor::people, otherVolumesOf(dataSet));
    const bool any = std::ranges::count(dataSet.Volumes, volumeStatus::mounted,
                                        &vmFileLevelRestoreVolumeData::VolumeMountStatus);
    return any ? Rc() : rc::noVolumes;
}

// Asked anew each time: others come and go meanwhile, and one may lie on another.
Rc vmFileLevelRestoreLocalFunctions::UnmountDisks(const vmFileLevelRestoreDataSet& dataSet) {
    for (const vmFileLevelRestoreDiskData& target : dataSet.Disks)
        for (std::vector<std::string> places = placesOfFilesIn(target.WindowsPath); !places.empty();
             places = placesOfFilesIn(target.WindowsPath))
            for (const std::string& place : places)
                if (const DWORD error = endMount(place)) {
                    ZAR_TRACE(TR_VMRESTFILE, "%s can't be unmounted: %u\n", place, error);
                    errorText_ = place;
                    return rc::mountedVolumeInUse;
                }
    RemoveDirsMountedVolumes(dataSet);
    return {};
}

Rc vmFileLevelRestoreLocalFunctions::DisconnectiSCSITargets(const vmFileLevelRestoreDataSet& dataSet) {
    if (const Rc rc = mounter_.init(); rc.failed()) return rc;
    for (const vmFileLevelRestoreDiskData& target : dataSet.Disks) {
        if (target.WindowsPath.empty()) continue;  // there was no folder to show it in
        if (const Rc rc = mounter_.hideDisks(dataSet.VMName, target, InUse::goes); rc.failed()) return rc;
        (void)WindowsVDSInterface(virtualDisks(), target.WindowsPath + '/').RemoveMissingDisks();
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
    if (const Rc rc = vmFileLevelRestoreLocalData().SaveData(dataSet); rc.failed()) return rc;
    DWORD error = NetShareAdd({}, share);
    if (error == NERR_DuplicateShare) {  // left over, for whoever could read what was here then
        error = NetShareDel({}, share.name);
        if (error == NERR_Success) error = NetShareAdd({}, share);
    }
    ZAR_TRACE(TR_VMRESTFILE, "%s: NetShareAdd for share \"%s\": %d\n", __func__, share.name, error);
    return error == NERR_Success ? Rc() : rc::noGuestShare;
}

Rc vmFileLevelRestoreLocalFunctions::RemoveShares(const vmFileLevelRestoreDataSet& dataSet) {
    if (dataSet.ExportDir.empty()) return {};
    const DWORD error = NetShareDel({}, toUtf16(dataSet.ExportDir));
    ZAR_TRACE(TR_VMRESTFILE, "%s: NetShareDel for share \"%s\": %d\n", __func__, dataSet.ExportDir, error);
    return error == NERR_Success || error == NERR_NetNameNotFound ? Rc() : rc::noGuestShare;
}

}  // namespace zar
