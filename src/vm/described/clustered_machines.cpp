#include "vm/described/clustered_machines.h"

#include <algorithm>

#include "base/codes.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "cluster/functions.h"
#include "cluster/properties.h"
#include "platform/current.h"
#include "system/machine/cluster.h"

namespace zar {

bool WMIVirtualMachineCluster::IsClusterConnected() {
    if (!connected_) {
        if (Cluster* const known = current<Cluster>()) known->load();
        OpenedCluster cluster;
        connected_ = dsOpenCluster(cluster) == 0;
    }
    return *connected_;
}

Rc WMIVirtualMachineCluster::IsVMClustered(std::u16string_view id, bool& isClustered) {
    isClustered = false;
    if (!IsClusterConnected()) return {};
    if (id.empty()) return rc::invalidParameter;
    if (!machines_)
        if (const Rc rc = GetClusteredVirtualMachines(); rc.failed()) return rc;
    isClustered = std::ranges::any_of(*machines_, [&](const auto& its) { return StriCmp(its, id) == 0; });
    return {};
}

// A machine and its configuration are resources that know the machine's identifier.
Rc WMIVirtualMachineCluster::GetClusteredVirtualMachines() {
    OpenedCluster cluster;
    if (dsOpenCluster(cluster)) return rc::refused;
    std::vector<std::u16string> machines;
    Rc result;
    const DWORD error =
        forEachInCluster(cluster, clusterItem::resource, [&](DWORD, const std::u16string& name) {
            OpenedResource resource;
            if (dsOpenClusterResource(cluster, name, resource)) {
                result = rc::refused;
                return false;
            }
            const std::u16string type = DsGetResourcecType(resource);
            const bool isMachine = type == u"Virtual Machine" || type == u"Virtual Machine Configuration";
            std::u16string id;
            const DWORD unread = forEachProperty(
                resource, [&](const std::u16string& property, const ListedValue& value, bool) {
                    if (StriCmp(property, u"VmID") == 0) id = value.text();
                    return id.empty();
                });
            if (isMachine && id.empty()) {
                ZAR_TRACE(TR_WMI, "resource '%s' does not tell its machine, error %u\n", name, unread);
                result = rc::refused;
                return false;
            }
            if (!id.empty()) machines.push_back(std::move(id));
            return true;
        });
    if (error && result.ok()) result = rc::refused;
    if (result.ok()) machines_ = std::move(machines);
    return result;
}

}  // namespace zar
