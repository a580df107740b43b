#include "cluster/report.h"

#include <vector>

#include "base/current.h"
#include "base/text/format.h"
#include "cluster/disks.h"
#include "cluster/groups.h"
#include "cluster/identity.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {
namespace {

std::u16string_view nodeStateName(const OpenedCluster& cluster, const std::u16string& name) {
    OpenedNode node;
    if (node.open(clusterFunctions().OpenClusterNode, cluster.get(), name.c_str())) return u"unknown";
    switch (callCluster(clusterFunctions().GetClusterNodeState, node.get())) {
        case nodeState::up:
            return u"up";
        case nodeState::down:
            return u"down";
        case nodeState::paused:
            return u"paused";
        default:
            return u"unknown";
    }
}

std::u16string_view groupStateName(DWORD state) {
    return state == groupState::online         ? u"online"
           : state == groupState::offline      ? u"offline"
           : state == groupState::partlyOnline ? u"partly online"
                                               : u"failed";
}

std::u16string describeGroup(const OpenedCluster& cluster, const std::u16string& name) {
    OpenedGroup group;
    if (dsOpenClusterGroup(cluster, name, group)) return {};
    std::u16string node;
    const DWORD state = dsGetClusterGroupState(group, node);
    std::u16string text = formatText(u"  group %s: %s on %s\n", name, groupStateName(state), node);
    std::vector<std::u16string> resources;
    (void)resourcesOfGroup(group, resources);
    for (const std::u16string& one : resources) {
        OpenedResource resource;
        if (dsOpenClusterResource(cluster, one, resource)) continue;
        const std::u16string type = DsGetResourcecType(resource);
        std::vector<std::u16string> volumes;
        DsGetResourceInfo(resource, {}, type, volumes);
        text += formatText(u"    %s (%s)", one, type);
        for (const std::u16string& volume : volumes) text += u' ' + volume;
        text += u'\n';
    }
    return text;
}

std::u16string diskMap(const ClusterDisks& disks) {
    std::u16string text;
    for (std::size_t i = 0; i < disks.drives.size(); ++i) {
        text += formatText(u"%c:[%c] ", static_cast<char16_t>(u'a' + i), disks.drives[i] ? u'+' : u' ');
        if (i % 6 == 5) text += u'\n';
    }
    text += disks.volumes.empty() ? u"\nlist of cluster mountpoints is unavailable.\n\n" : u"\n";
    for (std::size_t i = 0; i < disks.volumes.size(); ++i)
        text += formatText(u"cluster volume <%d> mounted as <%s>\n", static_cast<int>(i), disks.volumes[i]);
    return text + u"\n\n";
}

}  // namespace

std::u16string describeCluster() {
    std::u16string text = psGetClusterName() + u'\n';
    OpenedCluster cluster;
    if (dsOpenCluster(cluster)) return text;  // the other product tells no more
    std::u16string quorum, device;
    (void)forEachInCluster(cluster, clusterItem::node, [&](DWORD, const std::u16string& name) {
        text += formatText(u"  node %s: %s\n", name, nodeStateName(cluster, name));
        return true;
    });
    if (dsGetClusterQuorumResource(cluster, quorum, device) == 0 && !quorum.empty())
        text += formatText(u"  quorum: %s on %s\n", quorum, device);
    (void)forEachInCluster(cluster, clusterItem::group, [&](DWORD, const std::u16string& name) {
        text += describeGroup(cluster, name);
        return true;
    });
    return text;
}

std::u16string psShowClusterInfo() {
    const auto truth = [](bool is) { return is ? u"TRUE" : u"FALSE"; };
    const auto yes = [](bool is) { return is ? u"yes" : u"no"; };
    const Options options = optGetCurrentOptions();
    std::u16string text = formatText(u"fsubIsClusterAvailable(): %s\n", truth(psIsClusterNodeActive())) +
                          formatText(u"   cluster return code (KRV) = %d\n", psGetClusterInitMsg()) +
                          formatText(u"   cluster reason code (Win) = %d\n", psGetClusterInitRc()) +
                          formatText(u"fsubIsClusterEnabled():   %s\n", truth(psUseClusterNodeName())) +
                          formatText(u"   CLUSTERNODE option:       %s\n", yes(options->clusterNode)) +
                          formatText(u"fsubClusterDisksOnly():   %s\n", truth(psGetClusterDisksOnly())) +
                          formatText(u"   CLUSTERDISKSONLY option:  %s\n", yes(options->clusterDisksOnly));
    if (psIsClusterNodeActive()) {
        const ClusterService service = psGetClusterServiceType();
        text += formatText(u"cluster name is:          %s\n", psGetClusterName()) +
                u"cluster server software:  " +
                (service == ClusterService::windows ? u"Microsoft Cluster Server\n"
                 : service == ClusterService::other ? u"Veritas Cluster Server\n"
                                                    : u"unknown\n");
    }
    text += u"\n<<< cluster disk map >>> \n";
    Cluster* const known = current<Cluster>();
    const ClusterDisks* const disks = known && known->active ? known->disks() : nullptr;
    return text + (disks ? diskMap(*disks) : u"cluster disk map unavailable.\n\n");
}

}  // namespace zar
