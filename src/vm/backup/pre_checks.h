// What is known against a backup of a machine before anything is done to it.
#pragma once

#include "base/rc.h"
#include "vm/machine/machine_entry.h"

namespace zar {

class SessionObject;

// Why it can't be backed up, which the server hears, too. People have to tell it; of snapshots that the host
// should have joined they hear here.
Rc vmVddkBackupPreChecks(SessionObject* session, const vmEntry& machine);

}  // namespace zar
