#include "vm/files_back/remote_mount.h"

#include "base/text/dates.h"
#include "platform/text/text.h"
#include "vm/mount/file_level_restore.h"
#include "vm/mount/mount_list.h"

namespace zar {

Rc RemoteMount::ask(const MountRequest& request, MountAnswer& answer) {
    const Rc rc = askMounts(line_, request, answer);
    errorText_ = answer.error;
    return rc;
}

Rc RemoteMount::mount(const BackupContents& backup, const std::string& computer, const std::string& folder,
                      const std::string& reader) {
    dataSet_ = describeBackup(backup);
    dataSet_.HostName = dataSet_.MountDatamoverHost = computer;
    dataSet_.MountPoint = folder;
    vmFileLevelRestoreLocalData list;
    if (const Rc rc = list.SaveData(dataSet_); rc.failed()) return rc;

    const std::string target = targetNameOf(backup.vmName, backup.date, dataSet_.MountID);
    MountAnswer answer;
    Rc rc =
        ask({.action = MountAction::connectTargets, .targetPortal = computer, .targets = {{target}}}, answer);
    if (rc.ok()) {
        dataSet_.Disks = {{target, target, {}}};
        const std::vector<MountDevice> devices = std::move(answer.devices);
        rc = ask({.action = MountAction::mountDevices,
                  .prefix = folder,
                  .exportParameter = reader,
                  .devices = devices},
                 answer);
    }
    if (rc.failed()) {
        // What it has refused is not there; what is unknown stays in the list.
        if (answer.rc.failed()) (void)list.RemoveDataSetByMountID(dataSet_.MountID);
        return rc;
    }
    exportFailure_ = Rc(answer.exportRC);
    for (const MountedVolume& volume : answer.volumes) {
        vmFileLevelRestoreVolumeData& record = dataSet_.Volumes.emplace_back();
        record.MountDir = volume.name.empty() ? folder : folder + '/' + volume.name;
        record.OriginalMountPoint = volume.originalMountPoint;
        record.DeviceName = volume.device;
        record.FileSystemType = volume.type;
        record.VolumeMountStatus = volume.status;
        record.mountErrorText = volume.error;
    }
    return list.SaveData(dataSet_);
}

Rc RemoteMount::unmount(const vmFileLevelRestoreDataSet& dataSet) {
    MountRequest request{.action = MountAction::unmount, .prefix = dataSet.MountPoint};
    for (const vmFileLevelRestoreDiskData& disk : dataSet.Disks) request.targets.push_back({disk.ShortName});
    MountAnswer answer;
    const Rc rc = ask(request, answer);
    return rc.ok() ? vmFileLevelRestoreLocalData().RemoveDataSetByMountID(dataSet.MountID) : rc;
}

}  // namespace zar
