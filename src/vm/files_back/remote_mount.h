// A backup that another computer shows: its own agent mounts the disks there, from the same server.
#pragma once

#include <string>

#include "base/rc.h"
#include "c2c/machine_mounts.h"
#include "vm/mount/codes.h"
#include "vm/mount/mount_backend.h"

namespace zar {

// Where it is, as the list of what is mounted has it.
inline bool isElsewhere(const vmFileLevelRestoreDataSet& dataSet) {
    return !dataSet.HostName.empty();
}

class vmFileLevelRestoreRemoteLinuxFunctions final : public IvmFileLevelRestoreInterface {
public:
    vmFileLevelRestoreRemoteLinuxFunctions(CommObject& line, std::string computer)
        : line_(line), computer_(std::move(computer)) {}

    std::string hostName() const override { return computer_; }
    Rc CheckISCSIServiceStatus(std::string& state) override;
    Rc GetiSCSIInitiatorName(std::string& name) override;
    Rc checkFolder(const std::string&) override { return {}; }
    Rc ConnectiSCSITargets(vmFileLevelRestoreDataSet& dataSet,
                           vmFileLevelRestoreParameter& parameter) override;
    Rc MountAllDisks(vmFileLevelRestoreDataSet& dataSet,
                     const vmFileLevelRestoreParameter& parameter) override;
    // It was made with the mount.
    Rc CreateShares(vmFileLevelRestoreDataSet&, const vmFileLevelRestoreParameter& parameter) override {
        return parameter.m_strExportParameter.empty() ? rc::noSuchAccount : exportFailure_;
    }
    Rc RemoveShares(const vmFileLevelRestoreDataSet&) override { return {}; }
    // With all that belongs to it. Without a clear answer it may be there still.
    Rc UnmountDisks(const vmFileLevelRestoreDataSet& dataSet) override;
    Rc DisconnectiSCSITargets(const vmFileLevelRestoreDataSet&) override { return {}; }

private:
    Rc ask(const MountRequest& request, MountAnswer& answer);

    CommObject& line_;
    const std::string computer_;
    bool wasRefused_ = false;  // what it has refused is not there; something else may be
    Rc exportFailure_;
};

}  // namespace zar
