#include "vm/mount/file_level_restore.h"

#include <algorithm>
#include <filesystem>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "platform/files/names_in.h"
#include "platform/text/text.h"
#include "platform/volumes/file_mount.h"
#include "vm/machine/iscsi_disks.h"
#include "vm/mount/codes.h"
#include "vm/mount/mount_place.h"
#include "vm/mount/mount_shares.h"
#include "vm/mount/volume_mounting.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

DateAndTime recorded(const dsDate& date) {
    return {formatNarrow("%.4d-%.2d-%.2d", date.year(), date.month, date.day),
            formatNarrow("%.2d:%.2d:%.2d", date.hour, date.minute, date.second)};
}

// Nobody else's, and nothing that a link leads to.
void removeEmptyFolder(const std::string& folder) {
    std::error_code ignored;
    if (fs::symlink_status(folder, ignored).type() == fs::file_type::directory) fs::remove(folder, ignored);
}

}  // namespace

std::string targetNameOf(std::u16string_view machineName, const dsDate& when, std::uint32_t id) {
    constexpr std::size_t longest = 64;
    const std::string machine = visdkMakeIscsiName(toUtf8(machineName)).substr(0, longest);
    const dsHostDate date = dateToHost(when);
    return formatNarrow("%s-%04u%02u%02u%02u%02u%02u-%u", machine, date.year, date.month, date.day, date.hour,
                        date.minute, date.second, id);
}

Rc vmFileLevelRestore::share(const std::string& account) {
    const Rc rc = CreateShares(dataSet_, account);
    return rc.ok() || rc == rc::alreadyShared ? vmFileLevelRestoreLocalData().SaveData(dataSet_) : rc;
}

vmFileLevelRestoreDataSet describeBackup(const BackupContents& backup) {
    vmFileLevelRestoreDataSet dataSet;
    dataSet.BackupID = backup.leader;
    dataSet.VMName = toUtf8(backup.vmName);
    dataSet.TimeStamp = recorded(dateGetCurrent());
    dataSet.SnapShot = recorded(backup.date);
    return dataSet;
}

dsDate shownSince(const vmFileLevelRestoreDataSet& dataSet) {
    constexpr std::size_t length = 14;
    const std::string digits =
        keepAllowedCharacters(dataSet.TimeStamp.Date + dataSet.TimeStamp.Time, "0123456789");
    return digits.size() == length ? dateFromWString(toUtf16(digits)) : dsDate();
}

Rc vmFileLevelRestore::startFileLevelRestore(const BackupContents& backup, const ExposedPlace& place) {
    // The folder is made when the list has it: nobody else would remove it.
    std::error_code error;
    if (fs::exists(place.folder, error) && !fs::is_empty(place.folder, error) && !error)
        return rc::alreadyExists;
    dataSet_ = describeBackup(backup);
    dataSet_.MountPoint = place.folder;
    dataSet_.MountTag = place.tag;
    const Rc rc = connect(backup, place.settings);
    return orNothing(rc.ok() ? mountAllDisks(place.folder) : rc);
}

Rc vmFileLevelRestore::connectTargets(const BackupContents& backup,
                                      const std::vector<std::u16string>& settings) {
    dataSet_ = describeBackup(backup);
    return orNothing(connect(backup, settings));
}

Rc vmFileLevelRestore::mountAllDisks(const std::string& folder) {
    if (const Rc rc = prepareFolder(folder); rc.failed()) return rc;
    vmFileLevelRestoreLocalData list;
    dataSet_.MountPoint = folder;
    if (const Rc rc = list.SaveData(dataSet_); rc.failed()) return orNothing(rc);
    dataSet_.Volumes = mountVolumes(dataSet_.Disks.front().WindowsPath, folder);
    const bool any = std::ranges::any_of(dataSet_.Volumes, [](const vmFileLevelRestoreVolumeData& volume) {
        return volume.VolumeMountStatus == volumeStatus::mounted;
    });
    return orNothing(any ? list.SaveData(dataSet_) : rc::noVolumes);
}

Rc vmFileLevelRestore::prepareFolder(const std::string& folder) {
    std::error_code error;
    fs::create_directories(folder, error);
    if (!error && !fs::is_empty(folder, error) && !error) return rc::alreadyExists;
    if (!error) return {};
    errorText_ = folder + ": " + error.message();
    return rc::accessDenied;
}

Rc vmFileLevelRestore::orNothing(Rc rc) {
    if (rc.ok()) return rc;
    const std::string why = errorText_;
    (void)startCleanup(dataSet_);  // else the list still has it
    errorText_ = why;
    return rc;
}

Rc vmFileLevelRestore::connect(const BackupContents& backup, const std::vector<std::u16string>& settings) {
    WardelforVEMounter agent;
    if (const Rc rc = agent.init(); rc.failed()) return rc;
    vmFileLevelRestoreLocalData list;
    if (const Rc rc = list.SaveData(dataSet_); rc.failed()) return rc;
    // The list has it before it is there: what breaks off can be ended.
    const std::string target = targetNameOf(backup.vmName, backup.date, dataSet_.MountID),
                      folder = folderOfTarget(target);
    dataSet_.Disks = {{target, target, folder}};
    if (const Rc rc = list.SaveData(dataSet_); rc.failed()) return rc;
    return agent.createiSCSITarget({target, backup.vmName, backup.date, settings}, errorText_);
}

Rc vmFileLevelRestore::startCleanup(const vmFileLevelRestoreDataSet& dataSet) {
    WardelforVEMounter agent;
    errorText_.clear();
    if (const Rc rc = RemoveShares(dataSet); rc.failed()) return rc;
    for (const vmFileLevelRestoreDiskData& target : dataSet.Disks) {
        // Asked anew each time: others come and go meanwhile, and one may lie on another.
        for (std::vector<std::string> places = placesOfFilesIn(target.WindowsPath); !places.empty();
             places = placesOfFilesIn(target.WindowsPath))
            for (const std::string& place : places)
                if (const DWORD error = endMount(place)) {
                    ZAR_TRACE(TR_VMRESTFILE, "%s can't be unmounted: %u\n", place, error);
                    errorText_ = place;
                    return rc::mountedVolumeInUse;
                }
        if (const Rc rc = agent.init(); rc.failed()) return rc;
        if (const Rc rc = agent.removeiSCSITarget(target.ShortName, InUse::goes); rc.failed()) return rc;
    }
    if (!dataSet.MountPoint.empty()) {
        for (const vmFileLevelRestoreVolumeData& volume : dataSet.Volumes)
            if (!volume.OriginalMountPoint.starts_with('/') ||
                volume.OriginalMountPoint.starts_with("/Volume"))
                removeEmptyFolder(volume.MountDir);
        std::error_code ignored;
        for (const std::string& name : namesIn(dataSet.MountPoint, ignored))
            if (name.starts_with("Volume")) removeEmptyFolder(dataSet.MountPoint + '/' + name);
        removeEmptyFolder(dataSet.MountPoint);
        for (const std::string& folder : foldersAbove(dataSet)) removeEmptyFolder(folder);
    }
    return dataSet.MountID ? vmFileLevelRestoreLocalData().RemoveDataSetByMountID(dataSet.MountID)
                           : rc::success;
}

}  // namespace zar
