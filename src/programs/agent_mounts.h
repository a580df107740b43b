// What zaragent mounts for other clients: disks of their virtual machines' backups, from the server that both
// use, in folders that its owner has opened.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "c2c/agent_sign_on.h"
#include "c2c/file_transfer.h"
#include "c2c/machine_mounts.h"
#include "programs/client.h"
#include "vm/files_back/files_back.h"
#include "vm/mount/file_level_restore.h"

namespace zar {

// Whether this visitor has asked for it.
bool isShownFor(const vmFileLevelRestoreDataSet& dataSet, const AgentVisitor& who);

class AgentMounts final : public MachineMounts {
public:
    using Folders = std::function<OpenFolders()>;
    AgentMounts(Client& client, const AgentVisitor& visitor, Folders openFolders)
        : client_(client), visitor_(visitor), openFolders_(std::move(openFolders)) {}
    ~AgentMounts() override;

    void answer(const MountRequest& request, MountAnswer& answer) override;
    Rc copyIntoMachine(const FileIntoMachine& request, std::string& said) override;
    Rc listMachine(const FolderInMachine& folder, std::vector<FileInMachine>& files) override;

private:
    Rc copyFrom(const vmFileLevelRestoreDataSet& dataSet, const FileIntoMachine& request,
                FilesBackResult& result, std::string& said);
    Rc connect(const MountRequest& request, MountAnswer& answer);
    Rc mount(const MountRequest& request, MountAnswer& answer);
    Rc unmount(const MountRequest& request, MountAnswer& answer);
    Rc tryLogin(const MountRequest& request, MountAnswer& answer);
    Rc findBackup(const std::string& target, BackupContents& backup, bool& isWindows);

    Client& client_;
    const AgentVisitor visitor_;
    const Folders openFolders_;
    vmFileLevelRestore run_;
    bool isConnected_ = false;  // and not mounted yet
};

}  // namespace zar
