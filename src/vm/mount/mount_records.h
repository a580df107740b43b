// What is known of a backup that is seen on this computer: its targets and volumes.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace zar {

namespace targetStatus {
inline constexpr char connected[] = "connected", disconnected[] = "disconnected";
}
namespace volumeStatus {
inline constexpr char mounted[] = "mounted", failed[] = "mount_failed", unsupported[] = "unsupported",
                      skipped[] = "volume_skipped", unmounted[] = "unmounted", inUse[] = "unmount_failed";
}

// A target of the mount agent.
struct vmFileLevelRestoreDiskData {
    std::string FullName;                               // as it was asked for
    std::string ShortName;                              // the name of its folder
    std::string WindowsPath;                            // the folder
    std::string connectionStatus = {}, errorText = {};  // of this run

    void fields(auto&& field) {
        field("FullName", FullName);
        field("ShortName", ShortName);
        field("WindowsPath", WindowsPath);
    }
};

struct vmFileLevelRestoreVolumeData {
    std::string WindowsPath;  // the file that holds it
    std::string MountDir;
    std::string OriginalMountPoint = {};  // in the machine
    std::string VolumeLabel = {}, VolumeSerialNumber = {}, DeviceName = {}, FileSystemType = {},
                VolumeMountStatus = {};
    std::string mountErrorText = {};  // of this run

    void fields(auto&& field) {
        field("WindowsPath", WindowsPath);
        field("MountDir", MountDir);
        field("OriginalMountPoint", OriginalMountPoint);
        field("VolumeLabel", VolumeLabel);
        field("VolumeSerialNumber", VolumeSerialNumber);
        field("DeviceName", DeviceName);
        field("FileSystemType", FileSystemType);
        field("VolumeMountStatus", VolumeMountStatus);
    }
};

struct DateAndTime {
    std::string Date, Time;  // "2026-12-24", "18:30:00", whatever form people want to see

    void fields(auto&& field) {
        field("Date", Date);
        field("Time", Time);
    }
};

struct vmFileLevelRestoreDataSet {
    std::uint32_t MountID = 0;
    std::uint64_t BackupID = 0;  // of its leader
    std::string VMName, DataCenterNodeName;
    DateAndTime TimeStamp, SnapShot;  // when it was mounted, and when the machine was backed up
    std::string iSCSIserverAddress;
    std::uint32_t OSType = 0, IsMultipleMountsAllowed = 1;  // 2 Windows, 1 others
    std::string HostName, HostIP, ExportDir, ExportParameter, RemoteErrorLog, MountPoint, MountTag, MountUser,
        MountType, MountDatamoverHost, MountInitiatingHost, MountBrowserHost;
    std::vector<vmFileLevelRestoreDiskData> Disks;
    std::vector<vmFileLevelRestoreVolumeData> Volumes;

    void fields(auto&& field) {
        field("MountID", MountID);
        field("BackupID", BackupID);
        field("VMName", VMName);
        field("DataCenterNodeName", DataCenterNodeName);
        field("TimeStamp", TimeStamp);
        field("SnapShot", SnapShot);
        field("iSCSIserverAddress", iSCSIserverAddress);
        field("OSType", OSType);
        field("IsMultipleMountsAllowed", IsMultipleMountsAllowed);
        field("HostName", HostName);
        field("HostIP", HostIP);
        field("ExportDir", ExportDir);
        field("ExportParameter", ExportParameter);
        field("RemoteErrorLog", RemoteErrorLog);
        field("MountPoint", MountPoint);
        field("MountTag", MountTag);
        field("MountUser", MountUser);
        field("MountType", MountType);
        field("MountDatamoverHost", MountDatamoverHost);
        field("MountInitiatingHost", MountInitiatingHost);
        field("MountBrowserHost", MountBrowserHost);
        field("Disks", "Disk", Disks);
        field("Volumes", "Volume", Volumes);
    }
};

}  // namespace zar
