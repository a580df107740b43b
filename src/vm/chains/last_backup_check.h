// Backups of machines ask here whether the last one is whole, before the next rests on it.
#pragma once

#include "vm/backup/machine_backup.h"

namespace zar {

class LastBackups final : public LastBackupCheck {
public:
    Rc VmVerifyStartAllDisks(vmBackupData_t& backup) override;
};

}  // namespace zar
