#include "cluster/database.h"
#include "cluster/restore_checks.h"
#include "platform/cluster/described_cluster.h"
#include "sysstate/databases/database_objects.h"

namespace zar::clusterDatabase {

constexpr std::string_view stands = "The cluster does not run here: its database stays as it is.\n";

bool isHere() {
    return canBackUpClusterDatabase();
}

std::string_view whyNotHere() {
    return !isHere() && describedCluster() ? stands : std::string_view();
}

Rc save(SystemObjectJob& job) {
    lastSaid().clear();
    Rc rc = beginExport(job);
    if (rc.ok()) rc = processClusterDB(clusterBackupPath());
    if (rc.failed())
        job.said += lastSaid().empty() ? "The cluster refuses, and does not say why.\n" : lastSaid();
    return rc;
}

Rc activate(SystemObjectJob& job) {
    constexpr std::size_t drive = 2;
    if (!psVerifyClusterExist()) job.said += stands;
    return processRestoreClusDB(job.from + clusterBackupPath().substr(drive));
}

}  // namespace zar::clusterDatabase
