// Groups of resources that move from node to node together, and the nodes. A group is named together with
// its disks: "Books (Books Disk;Index Disk)".
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "cluster/functions.h"

namespace zar {

std::u16string groupDescriptor(std::u16string_view group, std::u16string_view disks);
// Whether the descriptor names this resource, by its whole name.
bool descriptorContains(std::u16string_view descriptor, std::u16string_view resource);

// Those that are online and owned by this machine, in the cluster's order. A group with the service of
// the engine's scheduler is left out unless `keepScheduler` is set. In the group of disks that nobody
// uses, each disk has a descriptor of its own.
DWORD dsGetAllClusterGroups(std::vector<std::u16string>& descriptors, bool keepScheduler);

// The volumes of every disk that a descriptor names.
void dsGetClusterGroups(std::u16string_view descriptor, std::vector<std::u16string>& volumes);

// The group of a resource, by that one's name or by a descriptor. 259 when there is none.
DWORD dsFindClusterGroup(std::u16string_view name, std::u16string& group);

// The disk resources of a group; of the one for disks that nobody uses, the disk that the descriptor names.
DWORD GetClusterDisks(std::u16string_view group, std::u16string_view descriptor,
                      std::vector<std::u16string>& disks);

// The group of disks that nobody uses; empty when the cluster has none.
std::u16string GetClusterAvailGroup();

DWORD dsEnumClusterNodes(std::vector<std::u16string>& nodes);
// 0 when every node is up; else the state or error of the first that is not, and its name.
DWORD dsNodesRunningInCluster(std::u16string& notRunning);

}  // namespace zar
