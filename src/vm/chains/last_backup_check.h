// Backups of machines ask here whether the last one is whole, before the next rests on it.
#pragma once

#include "vm/backup/backup_chain.h"
#include "vm/chains/synthetic_full.h"

namespace zar {

class LastBackups final : public LastBackupCheck {
public:
    Rc VmVerifyStartAllDisks(vmBackupData_t& backup) override;
    Rc vmGenerateSyntheticFull(vmBackupData_t& backup, bool& isNew) override {
        return zar::vmGenerateSyntheticFull(backup, isNew);
    }
};

}  // namespace zar
