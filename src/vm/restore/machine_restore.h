// A virtual machine comes back from the server: as a new machine, which takes the place of the old one only
// when all of it is there. A restore that fails leaves nothing.
#pragma once

#include <span>

#include "backup/backup_kind.h"
#include "restore/restore_kind.h"

namespace zar {

// Names are those of the machine's file space: "\VMFULL-web", "\FULL", "\web". Where it goes, and under which
// name, say the options VMNAME, DATASTORE, DATACENTER, HOST and VMDEFAULTNETWORK.
class MachineRestore : public RestoreKind {
public:
    void join(BackupKinds& backups, RestoreKinds& restores);

    Names names() const override { return Names::asTheyAre; }
    Rc buildList(restoreObj& restObj, restoreSpec& spec) override;
    Rc process(restoreObj& restObj, std::span<restoreSpec* const> unit) override;
};

}  // namespace zar
