// The failover cluster that this machine may be a node of. Its library, "clusapi.dll", is absent until a
// text describes a cluster (described_cluster.h): nobody links with these functions, src/cluster/ asks
// the library for each.
//
// Handles are closed by the function of their kind. Functions that answer a handle answer null with the
// last error set; a DWORD is 0 or a Win32 code, where nothing else is said. Lengths count characters: room
// in, length without the terminator out; ERROR_MORE_DATA and the length needed when there is too little room.
#pragma once

#include "platform/types.h"

using HCLUSTER = HANDLE;
using HCLUSENUM = HANDLE;
using HRESOURCE = HANDLE;
using HGROUP = HANDLE;
using HGROUPENUM = HANDLE;
using HNODE = HANDLE;

inline constexpr DWORD ERROR_SHARING_PAUSED = 70;
inline constexpr DWORD ERROR_IO_PENDING = 997;
inline constexpr DWORD ERROR_RESOURCE_NOT_FOUND = 5007;
inline constexpr DWORD ERROR_GROUP_NOT_FOUND = 5013;
inline constexpr DWORD ERROR_CLUSTER_NODE_NOT_FOUND = 5042;

namespace zar {

namespace clusterItem {  // what enumerations tell
inline constexpr DWORD node = 1;
inline constexpr DWORD resource = 4;
inline constexpr DWORD group = 8;
inline constexpr DWORD contained = 1;  // a group's resources
}  // namespace clusterItem

namespace resourceState {
inline constexpr DWORD online = 2;
inline constexpr DWORD offline = 3;
inline constexpr DWORD failed = 4;
}  // namespace resourceState

namespace groupState {
inline constexpr DWORD online = 0;
inline constexpr DWORD offline = 1;
inline constexpr DWORD failed = 2;
inline constexpr DWORD partlyOnline = 3;
}  // namespace groupState

namespace nodeState {
inline constexpr DWORD up = 0;
inline constexpr DWORD down = 1;
inline constexpr DWORD paused = 2;
}  // namespace nodeState

inline constexpr DWORD unknownClusterState = ~DWORD{0};

// Of the cluster service on a node.
namespace nodeClusterState {
inline constexpr DWORD notInstalled = 0;
inline constexpr DWORD notConfigured = 1;
inline constexpr DWORD notRunning = 3;
inline constexpr DWORD running = 19;
}  // namespace nodeClusterState

namespace resourceControl {
inline constexpr DWORD getResourceType = 0x0100002D;
inline constexpr DWORD getPrivateProperties = 0x01000081;
inline constexpr DWORD validatePrivateProperties = 0x01000089;
inline constexpr DWORD getDiskInfo = 0x01000191;
inline constexpr DWORD queryMaintenanceMode = 0x010001E1;
inline constexpr DWORD getDiskInfoEx = 0x010001F1;
inline constexpr DWORD setPrivateProperties = 0x01400086;
inline constexpr DWORD addRegistryCheckpoint = 0x014000A2;
inline constexpr DWORD setMaintenanceMode = 0x014001E6;
}  // namespace resourceControl

// What a disk in maintenance says of itself, and is told.
struct ClusterMaintenance {
    static constexpr DWORD mark = 0xABBAF00F;
    static constexpr DWORD notWatched = 1, taken = 2;  // types

    DWORD inMaintenance = 0;
    DWORD type = 0;
    DWORD internalState = 0;  // resourceState
    DWORD signature = 0;
};

}  // namespace zar

struct CLUSTERVERSIONINFO {
    DWORD dwVersionInfoSize = sizeof(CLUSTERVERSIONINFO);
    WORD MajorVersion = 0, MinorVersion = 0, BuildNumber = 0;
    WCHAR szVendorId[64] = {};
    WCHAR szCSDVersion[64] = {};
    DWORD dwClusterHighestVersion = 0, dwClusterLowestVersion = 0;
    DWORD dwFlags = 0, dwReserved = 0;
};
static_assert(sizeof(CLUSTERVERSIONINFO) == 284);

struct CLUSTER_CREATE_GROUP_INFO {
    DWORD dwVersion = 1;
    DWORD groupType = 0;  // 111: a virtual machine
};

HCLUSTER OpenCluster(const WCHAR* name);  // null: the one of this machine
BOOL CloseCluster(HCLUSTER cluster);
DWORD GetClusterInformation(HCLUSTER cluster, WCHAR* name, DWORD* length, CLUSTERVERSIONINFO* version);
// The resource's name, and the device that the cluster keeps its log on.
DWORD GetClusterQuorumResource(HCLUSTER cluster, WCHAR* resource, DWORD* resourceLength, WCHAR* device,
                               DWORD* deviceLength, DWORD* maxLogSize);
DWORD BackupClusterDatabase(HCLUSTER cluster, const WCHAR* networkPath);
DWORD RestoreClusterDatabase(const WCHAR* path, BOOL force, const WCHAR* quorumDrive);

HCLUSENUM ClusterOpenEnum(HCLUSTER cluster, DWORD kinds);  // ends with ERROR_NO_MORE_ITEMS
DWORD ClusterEnum(HCLUSENUM list, DWORD index, DWORD* kind, WCHAR* name, DWORD* length);
DWORD ClusterCloseEnum(HCLUSENUM list);

HNODE OpenClusterNode(HCLUSTER cluster, const WCHAR* name);
BOOL CloseClusterNode(HNODE node);
DWORD GetClusterNodeState(HNODE node);
DWORD GetNodeClusterState(const WCHAR* node, DWORD* state);  // needs no open cluster

HGROUP OpenClusterGroup(HCLUSTER cluster, const WCHAR* name);
HGROUP CreateClusterGroup(HCLUSTER cluster, const WCHAR* name);
HGROUP CreateClusterGroupEx(HCLUSTER cluster, const WCHAR* name, const CLUSTER_CREATE_GROUP_INFO* info);
BOOL CloseClusterGroup(HGROUP group);
DWORD DestroyClusterGroup(HGROUP group);  // with its resources
DWORD SetClusterGroupNodeList(HGROUP group, DWORD count, const HNODE* nodes);
DWORD OnlineClusterGroup(HGROUP group, HNODE node);
DWORD OfflineClusterGroup(HGROUP group);  // ERROR_IO_PENDING while it is on its way
DWORD MoveClusterGroup(HGROUP group, HNODE node);
DWORD GetClusterGroupState(HGROUP group, WCHAR* node, DWORD* length);
HGROUPENUM ClusterGroupOpenEnum(HGROUP group, DWORD kinds);
DWORD ClusterGroupGetEnumCount(HGROUPENUM list);
DWORD ClusterGroupEnum(HGROUPENUM list, DWORD index, DWORD* kind, WCHAR* name, DWORD* length);
DWORD ClusterGroupCloseEnum(HGROUPENUM list);

HRESOURCE OpenClusterResource(HCLUSTER cluster, const WCHAR* name);
HRESOURCE CreateClusterResource(HGROUP group, const WCHAR* name, const WCHAR* type, DWORD flags);
BOOL CloseClusterResource(HRESOURCE resource);
DWORD DeleteClusterResource(HRESOURCE resource);
HCLUSTER GetClusterFromResource(HRESOURCE resource);
DWORD GetClusterResourceState(HRESOURCE resource, WCHAR* node, DWORD* nodeLength, WCHAR* group,
                              DWORD* groupLength);
DWORD OnlineClusterResource(HRESOURCE resource);   // ERROR_IO_PENDING while it is on its way
DWORD OfflineClusterResource(HRESOURCE resource);  // the same
DWORD ChangeClusterResourceGroup(HRESOURCE resource, HGROUP group);
DWORD AddClusterResourceDependency(HRESOURCE resource, HRESOURCE on);
DWORD RemoveClusterResourceDependency(HRESOURCE resource, HRESOURCE on);
// "([id] and [id])" of the resources that it needs.
DWORD GetClusterResourceDependencyExpression(HRESOURCE resource, WCHAR* expression, DWORD* length);
DWORD ClusterResourceControl(HRESOURCE resource, HNODE node, DWORD code, const void* in, DWORD inSize,
                             void* out, DWORD outSize, DWORD* returned);

// Of "resutils.dll".
BOOL ClusterIsPathOnSharedVolume(const WCHAR* path);
BOOL ClusterGetVolumePathName(const WCHAR* path, WCHAR* volume, DWORD length);
DWORD ResUtilStartResourceService(const WCHAR* service, HANDLE* handle);
