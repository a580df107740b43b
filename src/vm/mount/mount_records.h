// What is known of a backup that is seen on this computer: its targets and volumes.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/named_fields.h"
#include "base/rc.h"

namespace zar {

namespace targetStatus {
inline constexpr char connected[] = "connected", connectedAlready[] = "already_connected",
                      disconnected[] = "disconnected", skipped[] = "skipped",
                      notDeleted[] = "disconnected_but_not_deleted", inUse[] = "disconnect_failed";
}
namespace volumeStatus {
inline constexpr char mounted[] = "mounted", failed[] = "mount_failed", unsupported[] = "unsupported",
                      skipped[] = "volume_skipped", unmounted[] = "unmounted", inUse[] = "unmount_failed";
}

// A target of the mount agent.
struct vmFileLevelRestoreDiskData {
    std::string FullName = {};                          // as it was asked for
    std::string ShortName = {};                         // the name of its folder
    std::string WindowsPath = {};                       // the folder
    std::string connectionStatus = {}, errorText = {};  // of this run
    std::string label = {};                             // "Hard Disk 1"; empty: all disks of the backup

    void fields(auto&& field) { ZAR_EACH(field, FullName, ShortName, WindowsPath); }
};

struct vmFileLevelRestoreVolumeData {
    std::string WindowsPath;  // the file that holds it
    std::string MountDir;
    std::string OriginalMountPoint = {};  // in the machine
    std::string VolumeLabel = {}, VolumeSerialNumber = {}, DeviceName = {}, FileSystemType = {},
                VolumeMountStatus = {};
    std::string mountErrorText = {};  // of this run

    void fields(auto&& field) {
        ZAR_EACH(field, WindowsPath, MountDir, OriginalMountPoint, VolumeLabel, VolumeSerialNumber,
                 DeviceName, FileSystemType, VolumeMountStatus);
    }
};

struct DateAndTime {
    std::string Date, Time;  // "2026-12-24", "18:30:00", whatever form people want to see

    void fields(auto&& field) { ZAR_EACH(field, Date, Time); }
};

struct vmFileLevelRestoreDataSet {
    std::uint32_t MountID = 0;
    std::uint64_t BackupID = 0;  // of its leader
    std::string VMName, DataCenterNodeName;
    DateAndTime TimeStamp, SnapShot;  // when it was mounted, and when the machine was backed up
    std::string iSCSIserverAddress;
    std::uint32_t OSType = 0, IsMultipleMountsAllowed = 1;  // 2 Windows, 1 others
    std::uint32_t AskersMountID = 0;  // of one that another computer has asked for: its number there
    std::string HostName, HostIP, ExportDir, ExportParameter, RemoteErrorLog, MountPoint, MountTag, MountUser,
        MountType, MountDatamoverHost, MountInitiatingHost, MountBrowserHost;
    std::vector<vmFileLevelRestoreDiskData> Disks;
    std::vector<vmFileLevelRestoreVolumeData> Volumes;
    std::uint32_t exportRC = 0;  // of this run: why another computer has made or kept no share

    // What was reported of the disk with the same short name. rc::targetUnknown when there is none.
    Rc UpdateDiskStatus(const vmFileLevelRestoreDiskData& news);

    void fields(auto&& field) {
        ZAR_EACH(field, MountID, BackupID, VMName, DataCenterNodeName, TimeStamp, SnapShot,
                 iSCSIserverAddress, OSType, IsMultipleMountsAllowed, AskersMountID, HostName, HostIP,
                 ExportDir, ExportParameter, RemoteErrorLog, MountPoint, MountTag, MountUser, MountType,
                 MountDatamoverHost, MountInitiatingHost, MountBrowserHost);
        field("Disks", "Disk", Disks);
        field("Volumes", "Volume", Volumes);
    }
};

}  // namespace zar
