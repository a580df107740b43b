// The cluster's service on its nodes: around a restore of the cluster's database it must run everywhere,
// and start anew afterwards.
#pragma once

#include <string>
#include <vector>

namespace zar {

// Takes the cluster's name offline, starts the service where it is installed, and answers the nodes where
// it runs. What goes wrong is logged and keeps nobody from the restore.
std::vector<std::u16string> psEnumNodesAndResources();

// True when the service runs afterwards. A node that is busy is waited for, 10 minutes at most.
bool psStartMSClusterService(const std::u16string& node);
bool psStopMSClusterService(const std::u16string& node);

void psStartClusterServices(const std::vector<std::u16string>& nodes);

}  // namespace zar
