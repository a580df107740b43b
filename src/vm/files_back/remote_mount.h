// A backup that another computer shows: its own agent mounts the disks there, from the same server.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "base/secret.h"
#include "c2c/machine_mounts.h"
#include "vm/mount/codes.h"
#include "vm/mount/mount_backend.h"
#include "vm/mover/data_mover.h"
#include "vm/restore/backup_contents.h"

namespace zar {

class SessionObject;

// Where it is, as the list of what is mounted has it.
inline bool isElsewhere(const vmFileLevelRestoreDataSet& dataSet) {
    return !dataSet.HostName.empty();
}

class vmFileLevelRestoreRemoteLinuxFunctions final : public IvmFileLevelRestoreInterface {
public:
    // `reopen` opens the line again when it is lost.
    vmFileLevelRestoreRemoteLinuxFunctions(CommObject& line, std::string computer,
                                           std::function<Rc()> reopen = {})
        : line_(line), computer_(std::move(computer)), reopen_(std::move(reopen)) {}

    std::string hostName() const override { return computer_; }
    Rc CheckISCSIServiceStatus(std::string& state) override;
    Rc GetiSCSIInitiatorName(std::string& name) override;
    Rc checkFolder(const std::string&) override { return {}; }
    Rc ConnectiSCSITargets(vmFileLevelRestoreDataSet& dataSet,
                           vmFileLevelRestoreParameter& parameter) override;
    Rc MountAllDisks(vmFileLevelRestoreDataSet& dataSet,
                     const vmFileLevelRestoreParameter& parameter) override;
    // It was made with the mount.
    Rc CreateShares(vmFileLevelRestoreDataSet&, const vmFileLevelRestoreParameter& parameter) override;
    Rc RemoveShares(const vmFileLevelRestoreDataSet&) override { return {}; }
    // With all that belongs to it. Without a clear answer it may be there still.
    Rc UnmountDisks(vmFileLevelRestoreDataSet& dataSet) override;
    Rc DisconnectiSCSITargets(vmFileLevelRestoreDataSet&, const vmFileLevelRestoreParameter&) override {
        return {};
    }

private:
    Rc CheckSession();
    Rc ask(const MountRequest& request, MountAnswer& answer);

    CommObject& line_;
    const std::string computer_;
    const std::function<Rc()> reopen_;
    MountRequest connected_;  // what a lost line has ended there before it was mounted
    bool isConnected_ = false;
    bool wasRefused_ = false;  // what it has refused is not there; something else may be
    Rc exportFailure_;
};

// A computer whose node is called "SALES_MP_WIN" leaves file systems to its partner "SALES_MP_LNX", which may
// act for the same nodes and whose agent mounts them. Those of Windows machines it shows itself.
bool hasLinuxMountPartner(std::u16string_view node);
// Whether a backup is of a Windows machine, as its description says.
Rc isOfWindows(vmAPISendData& api, const BackupContents& backup, bool& isWindows);

// As the server knows it; rc::noMountPartner when there is none.
Rc getLinuxMountPartner(const std::shared_ptr<SessionObject>& session, vmAPISendData::MountProxy& partner);

// Where its agent is: the address that the server has, else its name.
std::string addressOfPartner(const vmAPISendData::MountProxy& partner);

// Whether a machine at this address lets a login in, as the partner finds: rc::authenticationFailure when it
// does not. Nothing is told of the partner then.
Rc vmAuthenticateLinux(std::string_view guestAddress, std::string_view user, const Secret& password,
                       const std::shared_ptr<SessionObject>& session, vmAPISendData::MountProxy& partner);

}  // namespace zar
