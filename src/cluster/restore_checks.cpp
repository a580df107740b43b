#include "cluster/restore_checks.h"

#include "base/codes.h"
#include "base/trace/trace.h"
#include "cluster/codes.h"
#include "cluster/identity.h"
#include "cluster/maintenance.h"
#include "cluster/nodes.h"
#include "cluster/waiting.h"
#include "platform/system_info.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/machine/cluster.h"

namespace zar {

Rc psVerifyClusterForRestore(std::size_t components, ClusterDatabaseRestore& restore) {
    restore = {};
    if (optGetCurrentOptions()->asrMode) return {};
    if (!psVerifyClusterExist()) {
        if (components > 1) {
            ZAR_TRACE(TR_CLUSTER,
                      "%s(): Cluster is not running. Restoring multiple system state components. "
                      "Perform a non-authoritative cluster DB restore.\n",
                      "psVerifyClusterForRestore");
            return {};
        }
        ZAR_TRACE(TR_CLUSTER, "%s(): Cluster is not running. Restoring cluster DB only.\n",
                  "psVerifyClusterForRestore");
        const bool started = psStartMSClusterService(computerName());
        if (const Rc rc = clusterWait(std::chrono::seconds(5)); rc.failed()) return rc;
        if (!started) return rc::clusterNotStarted;
        if (const Rc rc = psInitClusterInfo(); rc.failed()) return rc;
    }
    ZAR_TRACE(TR_CLUSTER, "%s(): Perform an authoritative cluster DB restore.\n",
              "psVerifyClusterForRestore");
    if (!psIsClusterNodeActive()) return psGetClusterInitMsg();
    restore.authoritative = true;
    restore.nodes = psEnumNodesAndResources();
    return {};
}

void restartCluster(const ClusterDatabaseRestore& restore) {
    if (restore.authoritative && psStopMSClusterService(computerName()))
        psStartClusterServices(restore.nodes);
}

Rc psVerifyClusteringStateBeforeVMRestore(std::u16string_view directory, std::u16string_view name) {
    if (!psVerifyClusterExist() || !psIsClusterNodeActive()) return rc::refused;
    if (directory.find(u"\\FULL\\") == directory.npos) {
        ZAR_TRACE(TR_CLUSTER, "%s(): This is not FULL restore, do nothing.\n",
                  "psVerifyClusteringStateBeforeVMRestore");
        return {};
    }
    if (name.size() < 2) {
        ZAR_TRACE(TR_CLUSTER, "%s(): Fail to get VM name.\n", "psVerifyClusteringStateBeforeVMRestore");
        return rc::refused;
    }
    return psTakeVMResourcesOffline(std::u16string(name.substr(1)));
}

bool psVerifyClusterExist() {
    const ClusterService service = psGetClusterServiceType();
    const bool runs = service == ClusterService::windows;
    ZAR_TRACE(TR_CLUSTER, "%s(): Cluster is %s, clusterEnv=%d.\n", "psVerifyClusterExist",
              runs ? "running" : "not running", static_cast<int>(service));
    return runs;
}

}  // namespace zar
