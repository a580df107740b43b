// Who names a database only gets the logs that its backup had as well (database_logs.h).
#pragma once

#include <cstddef>

#include "base/rc.h"
#include "restore/restore_object.h"
#include "restore/restore_spec.h"

namespace zar {

// They join the restore list, which has the request's own objects from the `first` one on.
Rc addLogsOfDatabases(restoreObj& restObj, restoreSpec& spec, std::size_t first);

}  // namespace zar
