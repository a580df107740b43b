// Databases that lie in the backups of virtual machines, and what their guests have written down of them.
// They are listed with those of this machine, and have names of the same kind:
//
//     \VMFULL-web     \PC1\SqlServerWriter\{id}\null\orders|\KRVVM\FULL\20261224183000\SQL\MAIN\orders \null
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "vm/databases/database_restore.h"
#include "vss/backup_catalogue.h"

namespace zar {

class SessionObject;

// Appends those that can come back without their machine.
Rc vmQueryDatabases(const std::shared_ptr<SessionObject>& session, const VssQuery& query,
                    std::vector<VssStoredBackup>& backups);

// What a token of such a backup means: the machine's backup, and the database in it.
Rc vmFindDatabase(const std::shared_ptr<SessionObject>& session, std::u16string_view token,
                  BackupContents& contents, VmDatabaseBackup& database);

}  // namespace zar
