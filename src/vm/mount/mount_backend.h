// Where the disks of a backup are attached and mounted: this computer (local_mounts.h), or another one that
// does it for us. Each step fills what it learns into the record of the mount, and can be undone from that
// record alone, also by another process.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "vm/mount/mount_records.h"

namespace zar {

struct vmFileLevelRestoreBlockDevice {
    std::string name, type;  // "disk1p2", "ext4"
};

// With the machine's identifier behind it, the mount agent shows no backup, but the machine as it is now.
inline constexpr std::string_view asItIsNow = "-asitisnow=";

struct vmFileLevelRestoreParameter {
    std::string m_strMountPoint = {};  // an absolute Linux path: new, or empty
    std::string m_strMountTag = {};
    std::vector<std::u16string> settings = {};  // "-storage=/srv/backups": what leads the agent to the backup
    bool isOfWindows = false;
    bool m_bExportFs = false;
    std::string m_strExportParameter = {};  // the account that may read it over the network
    std::string asksForIt = {};             // another computer, and its number for it
    std::uint32_t askersMountID = 0;
    bool isOnReplica = false;  // the server that has the backup stands in for the node's own

    // Left by the steps of a mount: who attaches the disks, and what is on them.
    std::string m_strISCSIInitiatorName = {};
    std::vector<vmFileLevelRestoreBlockDevice> m_vecBlockDevices = {};
};

class IvmFileLevelRestoreInterface {
public:
    virtual ~IvmFileLevelRestoreInterface() = default;

    // The name that the other computer goes by; empty for this one.
    virtual std::string hostName() const = 0;
    // "Running". rc::agentMissing, rc::shellMissing without the mount agent there.
    virtual Rc CheckISCSIServiceStatus(std::string& state) = 0;
    virtual Rc GetiSCSIInitiatorName(std::string& name) = 0;

    // rc::alreadyExists for one that is not empty, as far as that can be told now.
    virtual Rc checkFolder(const std::string& folder) = 0;
    // Whether each disk is a target of its own, and not all of them one.
    virtual bool wantsSingleDisks() const { return false; }
    // rc::targetFailed when the disks can't be shown. What is on them stands in the parameters then.
    virtual Rc ConnectiSCSITargets(vmFileLevelRestoreDataSet& dataSet,
                                   vmFileLevelRestoreParameter& parameter) = 0;
    // Dynamic disks of Windows, as far as the computer can: other volumes don't need it. What fails is told.
    virtual void MakeDiskOnline(vmFileLevelRestoreDataSet&, vmFileLevelRestoreParameter&) {}
    // rc::noVolumes when there is nothing to be mounted; rc::alreadyExists as above, and then the record has
    // no folder any more. Single volumes that can't be are told of by their status.
    virtual Rc MountAllDisks(vmFileLevelRestoreDataSet& dataSet,
                             const vmFileLevelRestoreParameter& parameter) = 0;
    // 6837: there is no such account.
    virtual Rc CreateShares(vmFileLevelRestoreDataSet& dataSet,
                            const vmFileLevelRestoreParameter& parameter) = 0;

    // What is gone already is no failure. rc::mountedVolumeInUse while somebody uses a file. The record tells
    // what became of each volume and target.
    virtual Rc RemoveShares(const vmFileLevelRestoreDataSet& dataSet) = 0;
    virtual Rc UnmountDisks(vmFileLevelRestoreDataSet& dataSet) = 0;
    virtual Rc DisconnectiSCSITargets(vmFileLevelRestoreDataSet& dataSet,
                                      const vmFileLevelRestoreParameter& parameter) = 0;

    // Of the last failure: why it was, and what it was about. May be empty.
    const std::string& GetErrorInfo() const { return errorText_; }
    const std::string& GetErrorObject() const { return objectName_; }

protected:
    std::string errorText_, objectName_;
};

}  // namespace zar
