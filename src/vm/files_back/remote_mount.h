// A backup that another computer shows: its own agent mounts the disks there, from the same server.
#pragma once

#include <string>

#include "base/rc.h"
#include "c2c/machine_mounts.h"
#include "vm/mount/mount_records.h"
#include "vm/restore/backup_contents.h"

namespace zar {

// Where it is, as the list of what is mounted has it.
inline bool isElsewhere(const vmFileLevelRestoreDataSet& dataSet) {
    return !dataSet.HostName.empty();
}

class RemoteMount {
public:
    explicit RemoteMount(CommObject& line) : line_(line) {}

    // The list has it before it is there: what breaks off can be ended. With a reader it is a share there.
    Rc mount(const BackupContents& backup, const std::string& computer, const std::string& folder,
             const std::string& reader = {});
    // Without a clear answer it may be there still, and so is the entry.
    Rc unmount(const vmFileLevelRestoreDataSet& dataSet);

    const vmFileLevelRestoreDataSet& dataSet() const { return dataSet_; }
    const std::string& errorText() const { return errorText_; }  // of the other computer
    Rc exportFailure() const { return exportFailure_; }

private:
    Rc ask(const MountRequest& request, MountAnswer& answer);

    CommObject& line_;
    vmFileLevelRestoreDataSet dataSet_;
    std::string errorText_;
    Rc exportFailure_;
};

}  // namespace zar
