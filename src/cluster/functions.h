// The way to the failover cluster of this machine. Its library may be absent, or lack functions: each is
// looked for by name, once, and a call of one that is missing answers -1.
//
//     OpenedCluster cluster;
//     OpenedGroup group;
//     DWORD error = dsOpenCluster(cluster);
//     if (!error) error = group.open(clusterFunctions().OpenClusterGroup, cluster.get(), u"Books");
//
// A cluster is opened for each operation and closed at its end. Errors are Win32 codes.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/os_version.h"
#include "platform/cluster/cluster_api.h"
#include "platform/errors.h"
#include "platform/processes/libraries.h"

namespace zar {

inline constexpr DWORD clusterFunctionMissing = ~DWORD{0};

// clang-format off
#define ZAR_CLUSTER_FUNCTIONS(X) \
    X(OpenCluster, true) X(CloseCluster, true) X(GetClusterInformation, true) X(ClusterOpenEnum, true) \
    X(ClusterCloseEnum, true) X(ClusterEnum, true) X(OpenClusterResource, true) X(CloseClusterResource, true) \
    X(ClusterResourceControl, true) X(OfflineClusterResource, true) X(GetClusterFromResource, true) \
    X(GetNodeClusterState, true) X(CreateClusterResource, true) X(CreateClusterGroup, true) \
    X(SetClusterGroupNodeList, true) X(CloseClusterGroup, true) X(OnlineClusterResource, true) \
    X(OnlineClusterGroup, true) X(OpenClusterNode, true) X(CloseClusterNode, true) X(OpenClusterGroup, true) \
    X(ChangeClusterResourceGroup, true) X(AddClusterResourceDependency, true) \
    X(RemoveClusterResourceDependency, true) X(ClusterGroupOpenEnum, true) X(ClusterGroupEnum, true) \
    X(ClusterGroupGetEnumCount, true) X(GetClusterResourceState, true) X(DeleteClusterResource, true) \
    X(MoveClusterGroup, true) X(GetClusterGroupState, true) X(GetClusterNodeState, true) \
    X(GetClusterQuorumResource, true) \
    X(BackupClusterDatabase, !psIsNT6OrLater(version)) X(RestoreClusterDatabase, !psIsNT6OrLater(version)) \
    X(DestroyClusterGroup, psIsNT6OrLater(version)) \
    X(GetClusterResourceDependencyExpression, psIsNT6OrLater(version)) \
    X(CreateClusterGroupEx, psIsServer2012OrLater(version)) \
    X(ClusterGroupCloseEnum, true) X(OfflineClusterGroup, true)
// clang-format on

struct ClusterFunctions {
#define ZAR_SLOT(name, wanted) decltype(&::name) name = nullptr;
    ZAR_CLUSTER_FUNCTIONS(ZAR_SLOT)
#undef ZAR_SLOT

    // False when one is missing that this version of the system has. All that are found can be used.
    bool dsLoadFuncPtrs(HMODULE library, const OsVersion& version = getWinVersion());
};

// Without a cluster all of them are null.
const ClusterFunctions& clusterFunctions();

template <class Function, class... Arguments>
DWORD callCluster(Function* function, Arguments... arguments) {
    return function ? static_cast<DWORD>(function(arguments...)) : clusterFunctionMissing;
}

// What was opened, until it goes. `Close` is the function for its kind.
template <auto Close>
class ClusterHandle {
public:
    ClusterHandle() = default;
    ClusterHandle(ClusterHandle&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}
    ~ClusterHandle() { (void)close(); }

    template <class... Parameters, class... Arguments>
    DWORD open(HANDLE (*function)(Parameters...), Arguments... arguments) {
        (void)close();
        if (!function) return clusterFunctionMissing;
        handle_ = function(arguments...);
        return handle_ ? ERROR_SUCCESS : GetLastError();
    }
    bool close() {
        HANDLE const open = std::exchange(handle_, nullptr);
        return !open || callCluster(clusterFunctions().*Close, open) != clusterFunctionMissing;
    }
    HANDLE get() const { return handle_; }

private:
    HANDLE handle_ = nullptr;
};
using OpenedCluster = ClusterHandle<&ClusterFunctions::CloseCluster>;
using OpenedGroup = ClusterHandle<&ClusterFunctions::CloseClusterGroup>;
using OpenedResource = ClusterHandle<&ClusterFunctions::CloseClusterResource>;
using OpenedNode = ClusterHandle<&ClusterFunctions::CloseClusterNode>;
using OpenedList = ClusterHandle<&ClusterFunctions::ClusterCloseEnum>;
using OpenedGroupList = ClusterHandle<&ClusterFunctions::ClusterGroupCloseEnum>;

DWORD dsOpenCluster(OpenedCluster& cluster);
DWORD dsOpenClusterResource(const OpenedCluster& cluster, const std::u16string& name,
                            OpenedResource& resource);
DWORD dsOpenClusterGroup(const OpenedCluster& cluster, const std::u16string& name, OpenedGroup& group);

// Asks for a text with as much room as it needs: `ask(buffer, length)`.
DWORD readClusterText(const std::function<DWORD(WCHAR*, DWORD*)>& ask, std::u16string& text);

// Each item of the kinds (clusterItem), until `visit` answers false. `asked`: the function that was called
// last.
DWORD forEachInCluster(const OpenedCluster& cluster, DWORD kinds,
                       const std::function<bool(DWORD kind, const std::u16string& name)>& visit,
                       const char** asked = nullptr);
DWORD resourcesOfGroup(const OpenedGroup& group, std::vector<std::u16string>& names);

// What a resource answers to a control code.
DWORD askResource(const OpenedResource& resource, DWORD code, std::vector<BYTE>& answer);
std::u16string DsGetResourcecType(const OpenedResource& resource);  // empty when it can't be told

DWORD dsGetClusterInformation(const OpenedCluster& cluster, std::u16string& name);
DWORD dsGetMSClusterName(std::u16string& name);
// resourceState, and the node that has it. 0, or why it can't be told; 10 without the function.
DWORD dsGetClusterResourceState(const OpenedResource& resource, DWORD& state, std::u16string& node);
// groupState, and the node that owns it. All ones when it can't be told.
DWORD dsGetClusterGroupState(const OpenedGroup& group, std::u16string& node);
// nodeClusterState of a node's service, and its name: "ClusterStateRunning".
DWORD dsGetNodeClusterState(const std::u16string& node, DWORD& state, std::u16string& stateName);
// The resource that decides who goes on, and the device on which the cluster keeps its log.
DWORD dsGetClusterQuorumResource(const OpenedCluster& cluster, std::u16string& resource,
                                 std::u16string& device);

}  // namespace zar
