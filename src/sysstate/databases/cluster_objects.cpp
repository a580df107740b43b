#include "cluster/database.h"
#include "cluster/restore_checks.h"
#include "sysstate/databases/database_objects.h"

namespace zar::clusterDatabase {

bool isHere() {
    return canBackUpClusterDatabase();
}

Rc save(SystemObjectJob& job) {
    const Rc rc = beginExport(job);
    return rc.ok() ? processClusterDB(clusterBackupPath()) : rc;
}

Rc activate(SystemObjectJob& job) {
    constexpr std::size_t drive = 2;
    if (!psVerifyClusterExist()) job.said += "The cluster does not run here: its database stays as it is.\n";
    return processRestoreClusDB(job.from + clusterBackupPath().substr(drive));
}

}  // namespace zar::clusterDatabase
