#include "vm/files_back/remote_mount.h"

#include "platform/text/text.h"
#include "session/transport/tcp_connect.h"
#include "vm/mount/mount_place.h"

namespace zar {

namespace {

std::string nameBelow(const std::string& path, const std::string& folder) {
    return path.size() > folder.size() ? path.substr(folder.size() + 1) : "";
}

}  // namespace

Rc vmFileLevelRestoreRemoteLinuxFunctions::ask(const MountRequest& request, MountAnswer& answer) {
    const Rc rc = askMounts(line_, request, answer);
    errorText_ = answer.error;
    wasRefused_ = answer.rc.failed();
    return rc;
}

Rc vmFileLevelRestoreRemoteLinuxFunctions::CheckISCSIServiceStatus(std::string& state) {
    MountAnswer answer;
    const Rc rc = ask({.action = MountAction::serviceStatus}, answer);
    state = answer.serviceStatus;
    return rc;
}

Rc vmFileLevelRestoreRemoteLinuxFunctions::GetiSCSIInitiatorName(std::string& name) {
    MountAnswer answer;
    const Rc rc = ask({.action = MountAction::initiatorName}, answer);
    name = answer.initiatorName;
    return rc;
}

Rc vmFileLevelRestoreRemoteLinuxFunctions::ConnectiSCSITargets(vmFileLevelRestoreDataSet& dataSet,
                                                               vmFileLevelRestoreParameter& parameter) {
    dataSet.HostIP = toUtf8(hostAddress(toUtf16(computer_), CommMethod::tcpip));
    MountRequest request{.action = MountAction::connectTargets, .targetPortal = computer_};
    for (vmFileLevelRestoreDiskData& disk : dataSet.Disks) {
        disk.WindowsPath.clear();  // the other computer's
        request.targets.push_back({disk.ShortName});
    }
    MountAnswer answer;
    if (askMounts(line_, {}, answer).ok()) dataSet.RemoteErrorLog = answer.errorLog;
    const Rc rc = ask(request, answer);
    for (MountDevice& device : answer.devices)
        parameter.m_vecBlockDevices.push_back({std::move(device.name), std::move(device.type)});
    return rc;
}

Rc vmFileLevelRestoreRemoteLinuxFunctions::MountAllDisks(vmFileLevelRestoreDataSet& dataSet,
                                                         const vmFileLevelRestoreParameter& parameter) {
    const std::string& folder = dataSet.MountPoint;
    MountRequest request{.action = MountAction::mountDevices, .prefix = folder};
    if (parameter.m_bExportFs) request.exportParameter = parameter.m_strExportParameter;
    for (const vmFileLevelRestoreBlockDevice& device : parameter.m_vecBlockDevices)
        request.devices.push_back({device.name, device.type});
    MountAnswer answer;
    if (const Rc rc = ask(request, answer); rc.failed()) return rc;
    exportFailure_ = Rc(answer.exportRC);
    if (parameter.m_bExportFs && exportFailure_.ok()) {
        dataSet.ExportParameter = answer.exportParameter;
        dataSet.ExportDir = shareNameOf(answer.prefix);
    }
    for (const MountedVolume& volume : answer.volumes) {
        vmFileLevelRestoreVolumeData& record = dataSet.Volumes.emplace_back();
        record.MountDir = volume.name.empty() ? folder : folder + '/' + volume.name;
        record.OriginalMountPoint = volume.originalMountPoint;
        record.DeviceName = volume.device;
        record.FileSystemType = volume.type;
        record.VolumeMountStatus = volume.status;
        record.mountErrorText = volume.error;
    }
    return {};
}

Rc vmFileLevelRestoreRemoteLinuxFunctions::UnmountDisks(const vmFileLevelRestoreDataSet& dataSet) {
    if (std::exchange(wasRefused_, false)) return {};
    MountRequest request{.action = MountAction::unmount, .prefix = dataSet.MountPoint};
    request.exportParameter = dataSet.ExportParameter;
    request.exportDir = dataSet.ExportDir;
    for (const vmFileLevelRestoreDiskData& disk : dataSet.Disks) request.targets.push_back({disk.ShortName});
    for (const vmFileLevelRestoreVolumeData& volume : dataSet.Volumes)
        if (volume.VolumeMountStatus == volumeStatus::mounted)
            request.volumes.push_back({.name = nameBelow(volume.MountDir, dataSet.MountPoint),
                                       .device = volume.DeviceName,
                                       .type = volume.FileSystemType,
                                       .status = volume.VolumeMountStatus});
    MountAnswer answer;
    if (const Rc rc = ask(request, answer); rc.failed()) return rc;
    // It may have ended some of them.
    std::size_t left = 0;
    for (const MountedVolume& volume : answer.volumes) {
        if (volume.status != volumeStatus::inUse) continue;
        errorText_ += (left++ ? ", " : "") + dataSet.MountPoint + '/' + volume.name;
    }
    if (left == 0) return {};
    return left < answer.volumes.size() ? rc::someStillMounted : rc::allStillMounted;
}

}  // namespace zar
