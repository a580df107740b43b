// A folder with a backup as a share: somebody else reads it over the network.
#pragma once

#include <string>

#include "base/rc.h"
#include "vm/mount/mount_records.h"

namespace zar {

// Only this account may read it. The record then has its name and the account.
Rc CreateShares(vmFileLevelRestoreDataSet& dataSet, const std::string& account);
// One that is not there is none to remove.
Rc RemoveShares(const vmFileLevelRestoreDataSet& dataSet);

}  // namespace zar
