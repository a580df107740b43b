#include "cluster/scheduler_resource.h"

#include "base/codes.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "cluster/groups.h"
#include "cluster/properties.h"
#include "cluster/waiting.h"
#include "platform/names/path_map.h"
#include "platform/registry/registry.h"
#include "platform/system_info.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr std::u16string_view nodesKey = u"SOFTWARE\\OKV\\VELK\\CurrentVersion\\Nodes\\";

DWORD failedAt(std::string_view step, DWORD error) {
    if (error) ZAR_TRACE(TR_CLUSTER, "cluster service of the scheduler: %s, rc=%u\n", step, error);
    return error;
}

// Every node may have the group.
DWORD setAllNodes(const OpenedCluster& cluster, const OpenedGroup& group) {
    std::vector<std::u16string> names;
    if (const DWORD error = dsEnumClusterNodes(names)) return error;
    std::vector<OpenedNode> nodes;
    std::vector<HNODE> handles;
    for (const std::u16string& name : names) {
        OpenedNode node;
        if (const DWORD error = node.open(clusterFunctions().OpenClusterNode, cluster.get(), name.c_str()))
            return error;
        handles.push_back(node.get());
        nodes.push_back(std::move(node));
    }
    return callCluster(clusterFunctions().SetClusterGroupNodeList, group.get(),
                       static_cast<DWORD>(handles.size()), handles.data());
}

DWORD startService(const std::u16string& service) {
    const HMODULE library = LoadLibraryW(u"resutils.dll");
    auto* const start = reinterpret_cast<decltype(&ResUtilStartResourceService)>(
        GetProcAddress(library, "ResUtilStartResourceService"));
    const DWORD error = callCluster(start, service.c_str(), nullptr);
    if (library) FreeLibrary(library);
    return error;
}

// The service needs each disk; those of a new group move there first.
DWORD tieToDisks(const OpenedCluster& cluster, const OpenedResource& service, const OpenedGroup& group,
                 const std::vector<std::u16string>& disks, bool isNewGroup) {
    const ClusterFunctions& functions = clusterFunctions();
    for (const std::u16string& name : disks) {
        OpenedResource disk;
        DWORD error = dsOpenClusterResource(cluster, name, disk);
        if (!error && isNewGroup)
            error = failedAt("could not change resource group",
                             callCluster(functions.ChangeClusterResourceGroup, disk.get(), group.get()));
        if (!error)
            error = failedAt("could not add the cluster resource dependency",
                             callCluster(functions.AddClusterResourceDependency, service.get(), disk.get()));
        if (error) return error;
    }
    return ERROR_SUCCESS;
}

// The resources that a service needs, from "([id] and [id])".
std::vector<std::u16string> neededBy(const OpenedResource& service, DWORD& error) {
    std::u16string expression;
    error = readClusterText(
        [&](WCHAR* buffer, DWORD* length) {
            return callCluster(clusterFunctions().GetClusterResourceDependencyExpression, service.get(),
                               buffer, length);
        },
        expression);
    std::vector<std::u16string> names;
    for (std::size_t at = 0; (at = expression.find(u'[', at)) != expression.npos; ++at) {
        const std::u16string id = expression.substr(at + 1, expression.find(u']', at) - at - 1);
        if (const auto name = registryText(HKEY_LOCAL_MACHINE, u"Cluster\\Resources\\" + id, u"Name"))
            names.push_back(*name);
    }
    return names;
}

DWORD moveTo(const OpenedCluster& cluster, const OpenedGroup& group, const std::u16string& name) {
    OpenedNode node;
    const DWORD error = node.open(clusterFunctions().OpenClusterNode, cluster.get(), name.c_str());
    return error ? error : callCluster(clusterFunctions().MoveClusterGroup, group.get(), node.get());
}

// Only the node that owns a group can take a disk into it.
DWORD giveBack(const OpenedCluster& cluster, const OpenedResource& disk, const OpenedGroup& spare) {
    std::u16string owner;
    (void)dsGetClusterGroupState(spare, owner);
    const std::u16string self = computerName();
    const bool isOurs = owner.empty() || StriCmp(owner, self) == 0;
    if (!isOurs) (void)moveTo(cluster, spare, self);
    const auto change = [&] {
        return callCluster(clusterFunctions().ChangeClusterResourceGroup, disk.get(), spare.get());
    };
    DWORD error = change();
    if (error) {
        ZAR_TRACE(TR_CLUSTER, "%s(): dsChangeClusterResourceGroup() returns %u. Wait 10 seconds and retry.\n",
                  "dsDeleteGenericService", error);
        if (clusterWait(10s).ok()) error = change();
    }
    if (!isOurs) (void)moveTo(cluster, spare, owner);
    return error;
}

DWORD deleteResource(const OpenedResource& service) {
    DWORD error = ERROR_SUCCESS;
    for (int attempt = 0; attempt < 3; ++attempt) {
        (void)callCluster(clusterFunctions().OfflineClusterResource, service.get());
        error = callCluster(clusterFunctions().DeleteClusterResource, service.get());
        if (!error || clusterWait(10s).failed()) break;
    }
    return error;
}

}  // namespace

DWORD dsCreateGenericService(const SchedulerResource& wanted) {
    const ClusterFunctions& functions = clusterFunctions();
    if (wanted.node.empty())
        return failedAt("nodename is null", static_cast<DWORD>(rc::invalidParameter.number()));
    const std::u16string spare = GetClusterAvailGroup();
    OpenedCluster cluster;
    OpenedGroup group;
    OpenedResource service;
    std::u16string home;
    DWORD error = dsOpenCluster(cluster);
    if (!error) error = dsFindClusterGroup(wanted.groupDescriptor, home);
    if (error) return failedAt("could not find the group", error);
    const bool isNewGroup = home == spare;
    error = isNewGroup ? group.open(functions.CreateClusterGroup, cluster.get(), wanted.service.c_str())
                       : dsOpenClusterGroup(cluster, home, group);
    if (error) return failedAt("could not create cluster group", error);
    error = service.open(functions.CreateClusterResource, group.get(), wanted.service.c_str(),
                         u"Generic Service", DWORD{0});
    if (error) return failedAt("could not create cluster resource", error);

    const std::u16string program = wanted.clientAcceptor ? u"\\zarcad.exe" : u"\\zarcsvc.exe";
    error = PropertyList()
                .add(u"ServiceName", wanted.service)
                .add(u"StartupParameters", windowsPathOf(".") + program)
                .setTo(service);
    if (error) return failedAt("could not set the properties", error);
    const std::u16string key = std::u16string(nodesKey) + wanted.node;
    error = tellResource(service, resourceControl::addRegistryCheckpoint, key.c_str(), key.size() * 2 + 2);
    if (error) return failedAt("could not add the registry checkpoint", error);
    if (isNewGroup) error = setAllNodes(cluster, group);
    if (error) return failedAt("could not set the group node list", error);
    if ((error = startService(wanted.service)))
        return failedAt("could not start the scheduler service", error);

    std::vector<std::u16string> disks;
    error = GetClusterDisks(home, wanted.groupDescriptor, disks);
    if (!error) error = tieToDisks(cluster, service, group, disks, isNewGroup);
    if (error) return failedAt("could not tie the service to its disks", error);
    error = callCluster(functions.OnlineClusterResource, service.get());
    return error == ERROR_IO_PENDING ? ERROR_SUCCESS
                                     : failedAt("could not bring the cluster resource online", error);
}

DWORD dsDeleteGenericService(std::u16string_view name) {
    const std::u16string spareName = GetClusterAvailGroup(), serviceName(name);
    OpenedCluster cluster;
    OpenedGroup group, spare;
    OpenedResource service;
    std::u16string home;
    DWORD error = dsOpenCluster(cluster);
    if (!error) error = dsFindClusterGroup(name, home);
    if (error) return failedAt("could not find the generic service or resource specified", error);
    error = dsOpenClusterGroup(cluster, home, group);
    if (!error) error = dsOpenClusterGroup(cluster, spareName, spare);
    if (!error) error = dsOpenClusterResource(cluster, serviceName, service);
    if (error) return failedAt("could not open the group or the service", error);

    const bool madeForIt = StriCmp(home, name) == 0;
    const std::vector<std::u16string> disks = neededBy(service, error);
    if (error) return failedAt("could not read what the service needs", error);
    for (const std::u16string& one : disks) {
        OpenedResource disk;
        error = dsOpenClusterResource(cluster, one, disk);
        if (!error)
            error =
                callCluster(clusterFunctions().RemoveClusterResourceDependency, service.get(), disk.get());
        if (!error && madeForIt) error = giveBack(cluster, disk, spare);
        if (error) return failedAt("could not free a disk", error);
    }
    error = madeForIt ? callCluster(clusterFunctions().DestroyClusterGroup, group.get())
                      : deleteResource(service);
    return failedAt("could not delete cluster group/resource specified", error);
}

}  // namespace zar
