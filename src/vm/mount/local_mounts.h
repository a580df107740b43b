// Disks of backups that this computer mounts. Nothing but mounts and empty folders is ever removed, and only
// those of the backup that is meant.
#pragma once

#include <vector>

#include "vm/mount/guest_places.h"
#include "vm/mount/mount_backend.h"
#include "vm/mount/target_mounter.h"

namespace zar {

class vmFileLevelRestoreLocalFunctions final : public IvmFileLevelRestoreInterface {
public:
    std::string hostName() const override { return {}; }
    Rc CheckISCSIServiceStatus(std::string& state) override;
    Rc GetiSCSIInitiatorName(std::string& name) override;
    Rc checkFolder(const std::string& folder) override;
    bool wantsSingleDisks() const override { return mounter_.isForeign(); }
    Rc ConnectiSCSITargets(vmFileLevelRestoreDataSet& dataSet,
                           vmFileLevelRestoreParameter& parameter) override;
    void MakeDiskOnline(vmFileLevelRestoreDataSet& dataSet, vmFileLevelRestoreParameter& parameter) override;
    Rc MountAllDisks(vmFileLevelRestoreDataSet& dataSet,
                     const vmFileLevelRestoreParameter& parameter) override;
    Rc CreateShares(vmFileLevelRestoreDataSet& dataSet,
                    const vmFileLevelRestoreParameter& parameter) override;
    Rc RemoveShares(const vmFileLevelRestoreDataSet& dataSet) override;
    Rc UnmountDisks(vmFileLevelRestoreDataSet& dataSet) override;
    Rc DisconnectiSCSITargets(vmFileLevelRestoreDataSet& dataSet,
                              const vmFileLevelRestoreParameter& parameter) override;

private:
    void readAllVolumes(const vmFileLevelRestoreDataSet& dataSet);
    Rc prepareFolder(vmFileLevelRestoreDataSet& dataSet);

    vmFileLevelRestoreMounter mounter_;
    std::vector<MountableVolume> volumes_;  // of the disks that are connected
};

}  // namespace zar
