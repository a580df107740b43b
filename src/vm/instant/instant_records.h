// The machines of this computer that run from their backups, or did until now.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/rc.h"
#include "vm/mount/mount_records.h"
#include "vm/mount/record_file.h"

namespace zar {

struct InstantRestoreText {
    std::string Text;

    void fields(auto&& field) { field("Text", Text); }
};

struct InstantRestoreDataSet {
    static constexpr std::uint32_t moving = 2, lookedAt = 3;

    std::uint32_t RestoreType = 0;  // whether it moves to its datastore or is there to be looked at
    std::string OriginalMachineName, ESXiHost, DataMoverNodeName;
    std::string NewVMName;  // one record for each
    std::string VMUUID;
    DateAndTime TimeStamp;
    std::string iSCSIinitiatorName, HBAName, iSCSIserverAddress;
    std::string TaskName;         // of the host, which moves its disks
    std::uint32_t TaskState = 0;  // how much of them has moved, in percent
    std::vector<vmFileLevelRestoreDiskData> Disks;
    std::string TargetDatastore;               // empty: where its disks are now
    std::vector<InstantRestoreText> Changes;   // files with what it writes until it has moved
    std::vector<InstantRestoreText> Replaced;  // disks of the machine before it, which go once it runs
    std::string BackupDate;                    // as the mount agent reads it
    std::vector<InstantRestoreText> Settings;  // what leads the agent to the backup

    void fields(auto&& field) {
        ZAR_EACH(field, RestoreType, OriginalMachineName, ESXiHost, DataMoverNodeName, NewVMName, VMUUID,
                 TimeStamp, iSCSIinitiatorName, HBAName, iSCSIserverAddress, TaskName);
        field("Disks", "Disk", Disks);
        field("TargetDatastore", TargetDatastore);
        field("Changes", "File", Changes);
        field("BackupDate", BackupDate);
        field("Settings", "Setting", Settings);
        field("Replaced", "File", Replaced);
        field("TaskState", TaskState);
    }
};

std::vector<std::string> textsOf(const std::vector<InstantRestoreText>& records);

// Files that are locked while somebody makes the machine, and while somebody moves or ends it.
std::u16string lockOfStart(const InstantRestoreDataSet& record);
std::u16string lockOfMove(const InstantRestoreDataSet& record);

// Who can't read or change it gets rc::listUnusable.
class InstantRestoreList {
public:
    InstantRestoreList();

    static std::u16string path();
    const std::vector<InstantRestoreDataSet>& records() const { return file_.records(); }

    Rc read();
    Rc add(const InstantRestoreDataSet& record);     // rc::stillNeedsBackup: there is one with its name
    Rc save(const InstantRestoreDataSet& record);    // in place of the one with its name
    Rc forget(const InstantRestoreDataSet& record);  // not one that has got its name since

private:
    RecordFile<InstantRestoreDataSet> file_;
};

// Those that still need a backup, by their UUIDs.
std::map<std::string, InstantRestoreDataSet> machinesOnBackups();
// As VMRESTORETYPE calls it, and whether it moves to disks of its own: "moving, 40 %".
std::string_view restoreTypeName(const InstantRestoreDataSet& record);
std::string moveText(const InstantRestoreDataSet& record);

}  // namespace zar
