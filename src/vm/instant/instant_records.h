// The machines of this computer that run from their backups, or did until now.
#pragma once

#include <string>
#include <vector>

#include "vm/mount/mount_records.h"

namespace zar {

struct InstantRestoreText {
    std::string Text;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("Text", Text);
    }
};

struct InstantRestoreDataSet {
    std::uint32_t RestoreType = 0;  // 2: it moves to its datastore; 3: it is there to be looked at
    std::string OriginalMachineName, ESXiHost, DataMoverNodeName;
    std::string NewVMName;  // one record for each
    std::string VMUUID;
    std::string Date, Time;
    std::string iSCSIinitiatorName, HBAName, iSCSIserverAddress, TaskName;
    std::vector<vmFileLevelRestoreDiskData> Disks;
    std::string TargetDatastore;               // empty: where its disks are now
    std::vector<InstantRestoreText> Changes;   // files with what it writes until it has moved
    std::vector<InstantRestoreText> Replaced;  // disks of the machine before it, which go once it runs
    std::string BackupDate;                    // as the mount agent reads it
    std::vector<InstantRestoreText> Settings;  // what leads the agent to the backup

    template <class Visitor>
    void fields(Visitor&& field) {
        field("RestoreType", RestoreType);
        field("OriginalMachineName", OriginalMachineName);
        field("ESXiHost", ESXiHost);
        field("DataMoverNodeName", DataMoverNodeName);
        field("NewVMName", NewVMName);
        field("VMUUID", VMUUID);
        field("Date", Date);
        field("Time", Time);
        field("iSCSIinitiatorName", iSCSIinitiatorName);
        field("HBAName", HBAName);
        field("iSCSIserverAddress", iSCSIserverAddress);
        field("TaskName", TaskName);
        field("Disks", "Disk", Disks);
        field("TargetDatastore", TargetDatastore);
        field("Changes", "File", Changes);
        field("BackupDate", BackupDate);
        field("Settings", "Setting", Settings);
        field("Replaced", "File", Replaced);
    }
};

}  // namespace zar
