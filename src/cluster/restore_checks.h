// What is asked of the cluster before a machine's state or a virtual machine is restored.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"

namespace zar {

// How the cluster's database returns.
struct ClusterDatabaseRestore {
    bool authoritative = false;         // what is restored holds for all nodes
    std::vector<std::u16string> nodes;  // whose service starts anew afterwards
};

// `components`: how many parts of the machine's state return together. Where the cluster does not run, its
// database returns among others as a plain copy; alone, the service is started, or rc::clusterNotStarted.
Rc psVerifyClusterForRestore(std::size_t components, ClusterDatabaseRestore& restore);
// After the data has come: the service starts anew on all nodes.
void restartCluster(const ClusterDatabaseRestore& restore);

// Takes the resources of a virtual machine offline that returns as a whole; others need nothing.
// `directory` and `name` are those of the object at the server. -1 when no cluster runs.
Rc psVerifyClusteringStateBeforeVMRestore(std::u16string_view directory, std::u16string_view name);

bool psVerifyClusterExist();

}  // namespace zar
