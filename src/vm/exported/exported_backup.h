// The backup of one machine in a folder. What has come on top of its disks since the last backup is sent; the
// tables of that one tell where the rest lies.
//
// A machine whose files change while they are read is put back for later (rc::snapshotLater).
#pragma once

#include "vm/backup/machine_kind.h"

namespace zar {

Rc vmHypervBackupVM(const MachineToSave& request);

class ExportedBackups final : public MachineBackups {
public:
    void join(BackupKinds& backups, RestoreKinds& restores);

private:
    Rc save(const MachineToSave& machine) override { return vmHypervBackupVM(machine); }
};

}  // namespace zar
