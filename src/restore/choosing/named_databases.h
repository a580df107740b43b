// Who names a database only gets the logs that its backup had as well (database_logs.h).
#pragma once

#include "base/rc.h"
#include "restore/restore_object.h"
#include "restore/restore_spec.h"

namespace zar {

// They join the restore list, which has the request's own objects.
Rc addLogsOfDatabases(restoreObj& restObj, restoreSpec& spec);

}  // namespace zar
