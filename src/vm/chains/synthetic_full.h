// Periodic backups of a machine become one full backup, from which the present way goes on. Nothing of their
// data is read or sent again: the new backup gets those objects that still hold something of the disks.
#pragma once

#include "vm/mover/backup_context.h"

namespace zar {

// Only where the last backup needs others. With a part missing nothing is changed, and the answer is
// rc::partsMissing; what a failure leaves open is removed with the rest of the caller's backup.
Rc vmGenerateSyntheticFull(vmBackupData_t& backup, bool& isNew);

}  // namespace zar
