// The disks that a cluster moves from node to node: which drives they are, and which resource each is.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "cluster/functions.h"
#include "disks/disk_mapper.h"
#include "system/machine/cluster.h"

namespace zar {

// Without this test flag the disk that decides who goes on counts as none of the cluster's.
struct QuorumNames {
    std::u16string resource, device;

    bool isDevice(std::u16string_view name) const;
};
QuorumNames quorumNames(const OpenedCluster& cluster);

bool isDiskResource(std::u16string_view type);

struct DiskIdentity {
    std::uint32_t signature = 0;  // of an MBR disk
    std::u16string guid;          // of a GPT disk, as the cluster spells it
};
DWORD GetDiskSignature(const OpenedResource& resource, DiskIdentity& disk);

// The drives and mounted volumes of a disk resource, without those of the quorum.
void DsGetResourceInfo(const OpenedResource& resource, const QuorumNames& quorum, std::u16string_view type,
                       std::vector<std::u16string>& volumes);

// Those of the system's cluster; of the other product, `drives` are known already.
ClusterDisks dsClusterCreateList();
ClusterDisks dsClusterCreateList(std::u16string_view drives);

// Which resource a disk is. False for a disk that belongs to no cluster.
bool psGetClusDiskResourceName(const dmDiskInfo& disk, std::u16string& resource);

// The device of the disk that decides who goes on; stays as it is when that can't be told.
DWORD psGetWitnessDisk(std::u16string& device);

}  // namespace zar
