// Backups of machines ask here whether the last one is whole, before the next rests on it.
#pragma once

#include "vm/backup/backup_chain.h"

namespace zar {

class LastBackups final : public LastBackupCheck {
public:
    Rc VmVerifyStartAllDisks(vmBackupData_t& backup) override;
    // Nothing of their data is read or sent again: the new backup gets those objects that still hold
    // something of the disks. With a part missing nothing is changed, and the answer is rc::partsMissing;
    // what a failure leaves open is removed with the rest of the caller's backup.
    Rc vmGenerateSyntheticFull(vmBackupData_t& backup, bool& isNew) override;
};

}  // namespace zar
