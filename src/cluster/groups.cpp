/*
 * Finds groups, their disks and the nodes by walking the cluster's lists, and turns groups into
 * descriptors and back. dsGetAllClusterGroups() makes the descriptors, and dsGetClusterGroups(),
 * dsFindClusterGroup() and GetClusterDisks() take them apart again, so the format of
 * groupDescriptor() and the test in descriptorContains() must change together. The group of unused
 * disks is treated apart throughout: there a descriptor stands for one disk, not for the group.
 * Each operation opens the cluster for itself.
 */
#include "cluster/groups.h"

#include <algorithm>

#include "base/text/strings.h"
#include "cluster/disks.h"
#include "cluster/properties.h"
#include "platform/registry/registry.h"
#include "platform/system_info.h"

namespace zar {
namespace {

constexpr std::u16string_view clusterKey = u"Cluster";

// A service of the engine that is highly available itself.
bool runsScheduler(const OpenedResource& resource) {
    // The names searched for below are in lower case because the text is lowered first.
    std::u16string program = propertyText(resource, u"StartupParameters");
    StrLwr(program);
    return program.find(u"zarcsvc.exe") != program.npos || program.find(u"zarcad.exe") != program.npos;
}

struct GroupDisks {
    std::vector<std::u16string> names;  // online, of this machine
    // Set whatever the state of that service or the node it runs on.
    bool scheduler = false;
};

// The disks of a group that this machine can use now.
DWORD examine(const OpenedCluster& cluster, const OpenedGroup& group, const QuorumNames& quorum,
              GroupDisks& found) {
    std::vector<std::u16string> names;
    if (const DWORD error = resourcesOfGroup(group, names)) return error;
    for (const std::u16string& name : names) {
        OpenedResource resource;
        // The quorum's resource is left out by name before it is opened. A resource that can't be
        // opened is passed over and doesn't fail the group.
        if (name == quorum.resource || dsOpenClusterResource(cluster, name, resource)) continue;
        const std::u16string type = DsGetResourcecType(resource);
        if (type == u"Generic Service" && runsScheduler(resource)) found.scheduler = true;
        if (!isDiskResource(type)) continue;
        DWORD state = 0;
        std::u16string node;
        // A disk whose state can't be told counts as not usable.
        if (dsGetClusterResourceState(resource, state, node)) continue;
        if (state == resourceState::online && StriCmp(node, computerName()) == 0) found.names.push_back(name);
    }
    return ERROR_SUCCESS;
}

}  // namespace

std::u16string groupDescriptor(std::u16string_view group, std::u16string_view disks) {
    std::u16string text(group);
    return ((text += u" (") += disks) += u')';
}

// A match counts only between "(" or ";" and ";" or ")". In "Books (Books Disk;Disk)" the name
// "Disk" is first found at 13, after a space, and refused; the search goes on one character
// further and accepts it at 18. An empty name is never contained.
bool descriptorContains(std::u16string_view descriptor, std::u16string_view resource) {
    for (std::size_t at = 0; !resource.empty() && (at = descriptor.find(resource, at)) != descriptor.npos;
         ++at) {
        const std::size_t end = at + resource.size();
        const bool begins = at > 0 && (descriptor[at - 1] == u'(' || descriptor[at - 1] == u';');
        if (begins && end < descriptor.size() && (descriptor[end] == u';' || descriptor[end] == u')'))
            return true;
    }
    return false;
}

DWORD dsGetAllClusterGroups(std::vector<std::u16string>& descriptors, bool keepScheduler) {
    const std::u16string spare = GetClusterAvailGroup();
    OpenedCluster cluster;
    if (const DWORD error = dsOpenCluster(cluster)) return error;
    const QuorumNames quorum = quorumNames(cluster);
    return forEachInCluster(cluster, clusterItem::group, [&](DWORD, const std::u16string& name) {
        OpenedGroup group;
        if (dsOpenClusterGroup(cluster, name, group)) return false;
        std::u16string owner;
        const DWORD state = dsGetClusterGroupState(group, owner);
        // A group that is partly online is kept, since examine() tests the state of each disk by
        // itself.
        if (state != groupState::online && state != groupState::partlyOnline) return true;
        GroupDisks disks;
        if (examine(cluster, group, quorum, disks)) return false;
        // With disks A and B, a spare group named Spare gives "Spare (A)" and "Spare (B)", any
        // other group Books gives "Books (A;B)". The test for an empty name covers clusters
        // without such a group. The scheduler plays no part in the spare group.
        if (!spare.empty() && name == spare) {
            for (const std::u16string& disk : disks.names) descriptors.push_back(groupDescriptor(name, disk));
        } else if (!disks.names.empty() && (keepScheduler || !disks.scheduler)) {
            std::u16string text;
            for (const std::u16string& disk : disks.names) (text += text.empty() ? u"" : u";") += disk;
            descriptors.push_back(groupDescriptor(name, text));
        }
        return true;
    });
}

void dsGetClusterGroups(std::u16string_view descriptor, std::vector<std::u16string>& volumes) {
    OpenedCluster cluster;
    if (descriptor.empty() || dsOpenCluster(cluster)) return;
    const QuorumNames quorum = quorumNames(cluster);
    (void)forEachInCluster(cluster, clusterItem::resource, [&](DWORD, const std::u16string& name) {
        OpenedResource resource;
        // The name is tested first, so resources outside the descriptor are never opened.
        if (!descriptorContains(descriptor, name) || dsOpenClusterResource(cluster, name, resource))
            return true;
        DsGetResourceInfo(resource, quorum, DsGetResourcecType(resource), volumes);
        // Closed by hand because the destructor drops the result. It is false only when the
        // library lacks CloseClusterResource, and that ends the walk.
        return resource.close();
    });
}

DWORD dsFindClusterGroup(std::u16string_view wanted, std::u16string& found) {
    OpenedCluster cluster;
    if (const DWORD error = dsOpenCluster(cluster)) return error;
    bool matched = false;
    // Kept outside the visitor because forEachInCluster() reports success when the visitor stops
    // it, be it for a match or for an error.
    DWORD failure = ERROR_SUCCESS;
    const DWORD error = forEachInCluster(cluster, clusterItem::group, [&](DWORD, const std::u16string& name) {
        OpenedGroup group;
        std::vector<std::u16string> resources;
        failure = dsOpenClusterGroup(cluster, name, group);
        if (!failure) failure = resourcesOfGroup(group, resources);
        // `wanted` is either a resource's own name or a descriptor. For a descriptor the group's
        // name must be followed by " (", so the group "Book" doesn't match "Books (Books Disk)",
        // and one of its resources must be named in it.
        matched = !failure && std::ranges::any_of(resources, [&](const std::u16string& resource) {
            return resource == wanted ||
                   (wanted.starts_with(name + u" (") && descriptorContains(wanted, resource));
        });
        if (matched) found = name;
        return !failure && !matched;
    });
    // Errors go before the missing match, so ERROR_NO_MORE_ITEMS means that all groups were
    // searched. `found` is changed only by a match.
    if (error || failure) return error ? error : failure;
    return matched ? ERROR_SUCCESS : ERROR_NO_MORE_ITEMS;
}

DWORD GetClusterDisks(std::u16string_view group, std::u16string_view descriptor,
                      std::vector<std::u16string>& disks) {
    OpenedCluster cluster;
    OpenedGroup opened;
    std::vector<std::u16string> names;
    DWORD error = dsOpenCluster(cluster);
    if (!error) error = dsOpenClusterGroup(cluster, std::u16string(group), opened);
    if (!error) error = resourcesOfGroup(opened, names);
    if (error) return error;
    const bool isSpare = group == GetClusterAvailGroup();
    for (const std::u16string& name : names) {
        OpenedResource resource;
        // In the spare group a descriptor holds a single disk, so it is rebuilt for each resource
        // and compared as a whole. For other groups the descriptor isn't looked at.
        if (isSpare && groupDescriptor(group, name) != descriptor) continue;
        if (dsOpenClusterResource(cluster, name, resource) || !isDiskResource(DsGetResourcecType(resource)))
            continue;
        // Added to what the caller's list already holds.
        disks.push_back(name);
        if (isSpare) break;
    }
    return ERROR_SUCCESS;
}

// Read from the registry, without opening the cluster. AvailableStorage holds the group's id: for
// an id of 1234 the name is the value Name under Cluster\Groups\1234. If any of these is absent,
// the result is empty.
std::u16string GetClusterAvailGroup() {
    const std::optional<std::u16string> id =
        registryText(HKEY_LOCAL_MACHINE, clusterKey, u"AvailableStorage");
    if (!id || id->empty()) return {};
    const std::u16string path = std::u16string(clusterKey) + u"\\Groups\\" + *id;
    return registryText(HKEY_LOCAL_MACHINE, path, u"Name").value_or(std::u16string());
}

DWORD dsEnumClusterNodes(std::vector<std::u16string>& nodes) {
    OpenedCluster cluster;
    if (const DWORD error = dsOpenCluster(cluster)) return error;
    return forEachInCluster(cluster, clusterItem::node, [&](DWORD, const std::u16string& name) {
        nodes.push_back(name);
        return true;
    });
}

DWORD dsNodesRunningInCluster(std::u16string& notRunning) {
    OpenedCluster cluster;
    std::vector<std::u16string> nodes;
    DWORD error = dsOpenCluster(cluster);
    if (!error) error = dsEnumClusterNodes(nodes);
    for (const std::u16string& name : nodes) {
        // Stops at the first failure, so `notRunning` keeps the name of that node. It stays
        // untouched when the cluster can't be opened or its nodes can't be listed.
        if (error) break;
        OpenedNode node;
        error = node.open(clusterFunctions().OpenClusterNode, cluster.get(), name.c_str());
        // The state of the node is used as the error: 0 means that it is up, and any other state
        // ends the loop and becomes the result.
        if (!error) error = callCluster(clusterFunctions().GetClusterNodeState, node.get());
        // All ones is no state but the sign of a failed call, whose reason is the last error.
        if (error == unknownClusterState) error = GetLastError();
        if (error) notRunning = name;
    }
    return error;
}

}  // namespace zar
