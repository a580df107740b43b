// What the engine's lower rooms ask about the cluster of this machine (system/machine/cluster.h).
#pragma once

#include "base/current.h"
#include "cluster/functions.h"
#include "cluster/identity.h"
#include "system/machine/cluster.h"

namespace zar {

class FailoverCluster : public ClusterServices {
public:
    ~FailoverCluster() override;

    ClusterService service() override { return psGetClusterServiceType(); }
    bool loadFunctions(HMODULE library) override;
    DWORD clusterName(ClusterService service, std::u16string& name) override;
    ClusterDisks disks(ClusterService service) override;
    DWORD witnessDisk(std::u16string& device) override;
    std::optional<std::u16string> sharedVolume(std::u16string_view path) override;

private:
    ClusterFunctions functions_;
    // Built from functions_ and so declared after it: members are destroyed in reverse order,
    // which lets the table outlive this one.
    Present<ClusterFunctions> present_{functions_};
    // Owned; null until loadFunctions() has loaded resutils.dll.
    HMODULE utilities_ = nullptr;
    // clusterName() fills it and disks() reads it, in that order.
    VcsCluster other_;
};

}  // namespace zar
