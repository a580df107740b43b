// The functions of "clusapi.dll" and "resutils.dll", answered from the text of a cluster.
#include <algorithm>

#include "platform/cluster/described_cluster.h"
#include "platform/cluster/value_list.h"
#include "platform/errors.h"
#include "platform/guid.h"
#include "platform/names/path_map.h"
#include "platform/network/network.h"
#include "platform/processes/handles.h"
#include "platform/system_info.h"
#include "platform/text/buffers.h"
#include "platform/text/text.h"

namespace zar {
namespace {

class ClusterObject : public KernelObject {
public:
    explicit ClusterObject(ClusterItem* item) : item(item) {}
    ClusterItem* const item;  // null for the cluster itself
};

class ClusterList : public KernelObject {
public:
    explicit ClusterList(std::vector<ClusterItem*> items) : items(std::move(items)) {}
    const std::vector<ClusterItem*> items;
};

DescribedCluster& theCluster() {
    return *describedCluster();  // a handle is open: there is one
}

ClusterItem* itemOf(HANDLE handle, DWORD kind) {
    const auto* const object = objectOf<ClusterObject>(handle);
    if (object && object->item && object->item->kind == kind && !object->item->deleted) return object->item;
    SetLastError(ERROR_INVALID_HANDLE);
    return nullptr;
}

HANDLE openItem(HCLUSTER cluster, DWORD kind, const WCHAR* name, DWORD missing) {
    if (!objectOf<ClusterObject>(cluster)) return nullptr;
    const std::lock_guard lock(theCluster().mutex());
    ClusterItem* const item = theCluster().find(kind, name);
    if (item) return openHandle(std::make_shared<ClusterObject>(item));
    SetLastError(missing);
    return nullptr;
}

DWORD give(std::u16string_view text, WCHAR* buffer, DWORD* length) {
    if (!length) return 0;
    return giveCounted(text, buffer, *length, ERROR_MORE_DATA) ? 0 : ERROR_MORE_DATA;
}

DWORD giveBytes(std::span<const BYTE> bytes, void* out, DWORD outSize, DWORD* returned) {
    if (returned) *returned = static_cast<DWORD>(bytes.size());
    if (outSize < bytes.size()) return ERROR_MORE_DATA;
    std::ranges::copy(bytes, static_cast<BYTE*>(out));
    return 0;
}

DWORD giveEntry(HANDLE list, DWORD index, DWORD* kind, WCHAR* name, DWORD* length) {
    const auto* const entries = objectOf<ClusterList>(list);
    if (!entries) return ERROR_INVALID_HANDLE;
    if (index >= entries->items.size()) return ERROR_NO_MORE_ITEMS;
    const ClusterItem& item = *entries->items[index];
    if (kind) *kind = item.kind;
    return give(item.name, name, length);
}

// Calls `work` with the item of the handle, alone.
DWORD with(HANDLE handle, DWORD kind, auto work) {
    ClusterItem* const item = itemOf(handle, kind);
    if (!item) return ERROR_INVALID_HANDLE;
    const std::lock_guard lock(theCluster().mutex());
    return work(*item);
}

// The state of the item, once `tell` has told what else is asked.
DWORD stateOf(HANDLE handle, DWORD kind, auto tell) {
    DWORD state = unknownClusterState;
    const DWORD error = with(handle, kind, [&](ClusterItem& item) {
        state = theCluster().stateOf(item);
        return tell(item);
    });
    if (!error) return state;
    SetLastError(error);
    return unknownClusterState;
}

DWORD withBoth(HANDLE one, DWORD kind, HANDLE other, DWORD otherKind, auto work) {
    ClusterItem* const second = itemOf(other, otherKind);
    if (!second) return ERROR_INVALID_HANDLE;
    return with(one, kind, [&](ClusterItem& first) { return work(first, *second); });
}

HANDLE create(DWORD kind, const WCHAR* name, ClusterItem* home, const WCHAR* type = u"") {
    const std::lock_guard lock(theCluster().mutex());
    if (theCluster().find(kind, name)) {
        SetLastError(ERROR_ALREADY_EXISTS);
        return nullptr;
    }
    ClusterItem& item = theCluster().add(kind, name);
    item.type = type;
    item.home = home;
    item.state = kind == clusterItem::group ? groupState::offline : resourceState::offline;
    return openHandle(std::make_shared<ClusterObject>(&item));
}

// --- What a resource tells and takes ---

constexpr std::u16string_view volumeStart = u"\\\\?\\Volume{";

std::vector<BYTE> diskInfoOf(const ClusterItem& disk, bool extended) {
    ValueWriter list;
    if (const std::string_view guid = disk.text.get("guid"); !guid.empty()) {
        list.add(valueSyntax::diskGuid, toUtf16(guid));
    } else {
        const auto signature =
            static_cast<DWORD>(std::strtoul(disk.text.get("signature").c_str(), nullptr, 0));
        list.add(valueSyntax::diskSignature, &signature, sizeof signature);
    }
    for (const std::string& line : disk.text.all("volume")) {
        const std::u16string volume = toUtf16(line);
        DiskPartitionEx partition{};
        partition.flags = DiskPartition::usable;
        if (volume.starts_with(volumeStart)) {
            constexpr std::size_t length = sizeof "00000000-0000-0000-0000-000000000000" - 1;
            const GUID id = idFrom(toUtf8(volume.substr(volumeStart.size(), length)));
            std::memcpy(partition.volumeGuid, &id, sizeof id);
        } else {
            giveText(volume, partition.deviceName, std::size(partition.deviceName));
        }
        list.add(extended ? valueSyntax::partitionEx : valueSyntax::partition, &partition,
                 extended ? sizeof(DiskPartitionEx) : sizeof(DiskPartition));
    }
    list.end();
    return list.bytes();
}

DWORD setMaintenance(ClusterItem& item, std::span<const BYTE> in) {
    ClusterMaintenance wanted;
    if (in.size() != sizeof wanted && in.size() != sizeof wanted.inMaintenance)
        return ERROR_INVALID_PARAMETER;
    std::memcpy(&wanted, in.data(), in.size());
    const bool into = wanted.inMaintenance != 0;
    if (const DWORD error =
            runFor(item.text, "maintain", {{"NAME", toUtf8(item.name)}, {"MODE", into ? "into" : "out"}}))
        return error;
    const bool taken = into && wanted.type == ClusterMaintenance::taken;
    item.maintenance = {into, taken ? ClusterMaintenance::taken : ClusterMaintenance::notWatched,
                        taken ? resourceState::offline : resourceState::online, ClusterMaintenance::mark};
    return 0;
}

std::span<const BYTE> bytesOf(const auto& record) {
    return {reinterpret_cast<const BYTE*>(&record), sizeof record};
}

DWORD answerControl(ClusterItem& item, DWORD code, std::span<const BYTE> in, void* out, DWORD outSize,
                    DWORD* returned) {
    const auto give = [&](std::span<const BYTE> bytes) { return giveBytes(bytes, out, outSize, returned); };
    switch (code) {
        case resourceControl::getResourceType:
            return give({reinterpret_cast<const BYTE*>(item.type.c_str()), item.type.size() * 2 + 2});
        case resourceControl::getPrivateProperties:
            return give(item.properties);
        case resourceControl::getDiskInfo:
        case resourceControl::getDiskInfoEx:
            return give(diskInfoOf(item, code == resourceControl::getDiskInfoEx));
        case resourceControl::queryMaintenanceMode:
            return give(bytesOf(item.maintenance));
        case resourceControl::setMaintenanceMode:
            return setMaintenance(item, in);
        case resourceControl::validatePrivateProperties:
            return ValueReader(in).count() ? 0 : ERROR_INVALID_PARAMETER;
        case resourceControl::setPrivateProperties:
            item.properties.assign(in.begin(), in.end());
            return 0;
        case resourceControl::addRegistryCheckpoint:
            return runFor(item.text.values().empty() ? theCluster().head() : item.text, "checkpoint",
                          {{"NAME", toUtf8(item.name)}, {"KEY", toUtf8(ListedValue{0, in}.text())}});
        default:
            return ERROR_INVALID_FUNCTION;
    }
}

// "\\host\share" as a place on this machine, and any other path.
std::string placeOf(std::u16string_view path) {
    std::vector<Share> shares;
    NetShareEnum({}, shares);
    for (const Share& share : shares)
        if (path.starts_with(u"\\\\") && path.ends_with(u'\\' + share.name))
            return std::string(LinuxPath(share.path).view());
    return std::string(LinuxPath(path).view());
}

}  // namespace
}  // namespace zar

using namespace zar;

HCLUSTER OpenCluster(const WCHAR*) {
    DescribedCluster* const cluster = describedCluster();
    if (!cluster) return nullptr;
    const DWORD error = runFor(cluster->head(), "open", {});
    SetLastError(error);
    return error ? nullptr : openHandle(std::make_shared<ClusterObject>(nullptr));
}
BOOL CloseCluster(HCLUSTER cluster) {
    return CloseHandle(cluster);
}

DWORD GetClusterInformation(HCLUSTER cluster, WCHAR* name, DWORD* length, CLUSTERVERSIONINFO*) {
    return objectOf<ClusterObject>(cluster) ? give(theCluster().name(), name, length) : ERROR_INVALID_HANDLE;
}

DWORD GetClusterQuorumResource(HCLUSTER cluster, WCHAR* resource, DWORD* resourceLength, WCHAR* device,
                               DWORD* deviceLength, DWORD* maxLogSize) {
    if (!objectOf<ClusterObject>(cluster)) return ERROR_INVALID_HANDLE;
    if (maxLogSize) *maxLogSize = 4096 * 1024;
    const std::lock_guard lock(theCluster().mutex());
    const std::u16string name = toUtf16(theCluster().head().get("quorum"));
    const ClusterItem* const item = theCluster().find(clusterItem::resource, name);
    const std::u16string volume = item ? toUtf16(item->text.get("volume")) : std::u16string();
    const DWORD error = give(name, resource, resourceLength);
    const DWORD other = give(volume.empty() ? volume : volume + u"\\Cluster\\", device, deviceLength);
    return error ? error : other;
}

DWORD BackupClusterDatabase(HCLUSTER cluster, const WCHAR* networkPath) {
    if (!objectOf<ClusterObject>(cluster)) return ERROR_INVALID_HANDLE;
    if (theCluster().head().get("save").empty()) {
        lastSaid() =
            "The cluster's text in the folder 'outside' has no 'save', the command that writes it down.\n";
        return ERROR_CALL_NOT_IMPLEMENTED;
    }
    return runFor(theCluster().head(), "save", {{"TO", placeOf(networkPath)}});
}
DWORD RestoreClusterDatabase(const WCHAR* path, BOOL, const WCHAR*) {
    if (!describedCluster() || theCluster().head().get("load").empty()) return ERROR_CALL_NOT_IMPLEMENTED;
    return runFor(theCluster().head(), "load", {{"FROM", placeOf(path)}});
}

HCLUSENUM ClusterOpenEnum(HCLUSTER cluster, DWORD kinds) {
    if (!objectOf<ClusterObject>(cluster)) return nullptr;
    if (const DWORD error = runFor(theCluster().head(), "list", {})) {
        SetLastError(error);
        return nullptr;
    }
    const std::lock_guard lock(theCluster().mutex());
    return openHandle(std::make_shared<ClusterList>(theCluster().all(kinds)));
}
DWORD ClusterEnum(HCLUSENUM list, DWORD index, DWORD* kind, WCHAR* name, DWORD* length) {
    return giveEntry(list, index, kind, name, length);
}
DWORD ClusterCloseEnum(HCLUSENUM list) {
    return CloseHandle(list) ? 0 : GetLastError();
}

// --- Nodes ---

HNODE OpenClusterNode(HCLUSTER cluster, const WCHAR* name) {
    return openItem(cluster, clusterItem::node, name, ERROR_CLUSTER_NODE_NOT_FOUND);
}
BOOL CloseClusterNode(HNODE node) {
    return CloseHandle(node);
}
DWORD GetClusterNodeState(HNODE node) {
    return stateOf(node, clusterItem::node, [](ClusterItem&) { return 0; });
}
DWORD GetNodeClusterState(const WCHAR* node, DWORD* state) {
    DWORD service = 0;
    const DWORD error = clusterServiceState(node, service);
    *state = error          ? nodeClusterState::notInstalled
             : service == 1 ? nodeClusterState::notRunning
                            : nodeClusterState::running;
    return error == ERROR_SERVICE_DOES_NOT_EXIST ? 0 : error;
}

// --- Groups ---

HGROUP OpenClusterGroup(HCLUSTER cluster, const WCHAR* name) {
    return openItem(cluster, clusterItem::group, name, ERROR_GROUP_NOT_FOUND);
}
HGROUP CreateClusterGroup(HCLUSTER cluster, const WCHAR* name) {
    if (!objectOf<ClusterObject>(cluster)) return nullptr;
    const std::vector<ClusterItem*> nodes = theCluster().all(clusterItem::node);
    return create(clusterItem::group, name, nodes.empty() ? nullptr : nodes.front());
}
HGROUP CreateClusterGroupEx(HCLUSTER cluster, const WCHAR* name, const CLUSTER_CREATE_GROUP_INFO*) {
    return CreateClusterGroup(cluster, name);
}
BOOL CloseClusterGroup(HGROUP group) {
    return CloseHandle(group);
}
DWORD DestroyClusterGroup(HGROUP group) {
    return with(group, clusterItem::group, [](ClusterItem& item) {
        const DWORD error = runFor(item.text, "destroy", {{"NAME", toUtf8(item.name)}});
        if (error) return error;
        for (ClusterItem* const resource : theCluster().resourcesOf(item)) resource->deleted = true;
        item.deleted = true;
        return error;
    });
}
DWORD SetClusterGroupNodeList(HGROUP group, DWORD count, const HNODE* nodes) {
    return with(group, clusterItem::group, [&](ClusterItem& item) -> DWORD {
        item.needs.clear();
        for (DWORD i = 0; i < count; ++i) {
            ClusterItem* const node = itemOf(nodes[i], clusterItem::node);
            if (!node) return ERROR_INVALID_HANDLE;
            item.needs.push_back(node);
        }
        return 0;
    });
}
DWORD OnlineClusterGroup(HGROUP group, HNODE) {
    return with(group, clusterItem::group, [](ClusterItem& item) {
        for (ClusterItem* const resource : theCluster().resourcesOf(item))
            resource->state = resourceState::online;
        return theCluster().change(item, "online", groupState::online);
    });
}
DWORD OfflineClusterGroup(HGROUP group) {
    return with(group, clusterItem::group,
                [](ClusterItem& item) { return theCluster().change(item, "offline", groupState::offline); });
}
DWORD MoveClusterGroup(HGROUP group, HNODE node) {
    return withBoth(group, clusterItem::group, node, clusterItem::node,
                    [](ClusterItem& item, ClusterItem& target) -> DWORD {
                        item.home = &target;
                        return 0;
                    });
}
DWORD GetClusterGroupState(HGROUP group, WCHAR* node, DWORD* length) {
    return stateOf(group, clusterItem::group, [&](ClusterItem& item) {
        return give(item.home ? std::u16string_view(item.home->name) : u"", node, length);
    });
}

HGROUPENUM ClusterGroupOpenEnum(HGROUP group, DWORD) {
    std::vector<ClusterItem*> found;
    const DWORD error = with(group, clusterItem::group, [&](ClusterItem& item) {
        found = theCluster().resourcesOf(item);
        return 0;
    });
    return error ? nullptr : openHandle(std::make_shared<ClusterList>(std::move(found)));
}
DWORD ClusterGroupGetEnumCount(HGROUPENUM list) {
    const auto* const entries = objectOf<ClusterList>(list);
    return entries ? static_cast<DWORD>(entries->items.size()) : 0;
}
DWORD ClusterGroupEnum(HGROUPENUM list, DWORD index, DWORD* kind, WCHAR* name, DWORD* length) {
    return giveEntry(list, index, kind, name, length);
}
DWORD ClusterGroupCloseEnum(HGROUPENUM list) {
    return ClusterCloseEnum(list);
}

// --- Resources ---

HRESOURCE OpenClusterResource(HCLUSTER cluster, const WCHAR* name) {
    return openItem(cluster, clusterItem::resource, name, ERROR_RESOURCE_NOT_FOUND);
}
HRESOURCE CreateClusterResource(HGROUP group, const WCHAR* name, const WCHAR* type, DWORD) {
    ClusterItem* const home = itemOf(group, clusterItem::group);
    return home ? create(clusterItem::resource, name, home, type) : nullptr;
}
BOOL CloseClusterResource(HRESOURCE resource) {
    return CloseHandle(resource);
}
DWORD DeleteClusterResource(HRESOURCE resource) {
    return with(resource, clusterItem::resource, [](ClusterItem& item) -> DWORD {
        if (theCluster().stateOf(item) != resourceState::offline) return ERROR_BUSY;
        item.deleted = true;
        return 0;
    });
}
HCLUSTER GetClusterFromResource(HRESOURCE resource) {
    return itemOf(resource, clusterItem::resource) ? OpenCluster(nullptr) : nullptr;
}
DWORD GetClusterResourceState(HRESOURCE resource, WCHAR* node, DWORD* nodeLength, WCHAR* group,
                              DWORD* groupLength) {
    return stateOf(resource, clusterItem::resource, [&](ClusterItem& item) -> DWORD {
        if (!item.home) return 0;
        const DWORD tooLong = give(item.home->name, group, groupLength);
        return tooLong || !item.home->home ? tooLong : give(item.home->home->name, node, nodeLength);
    });
}
DWORD OnlineClusterResource(HRESOURCE resource) {
    return with(resource, clusterItem::resource,
                [](ClusterItem& item) { return theCluster().change(item, "online", resourceState::online); });
}
DWORD OfflineClusterResource(HRESOURCE resource) {
    return with(resource, clusterItem::resource, [](ClusterItem& item) {
        return theCluster().change(item, "offline", resourceState::offline);
    });
}
DWORD ChangeClusterResourceGroup(HRESOURCE resource, HGROUP group) {
    return withBoth(resource, clusterItem::resource, group, clusterItem::group,
                    [](ClusterItem& item, ClusterItem& target) -> DWORD {
                        item.home = &target;
                        return 0;
                    });
}
DWORD AddClusterResourceDependency(HRESOURCE resource, HRESOURCE on) {
    return withBoth(resource, clusterItem::resource, on, clusterItem::resource,
                    [](ClusterItem& item, ClusterItem& other) -> DWORD {
                        item.needs.push_back(&other);
                        return 0;
                    });
}
DWORD RemoveClusterResourceDependency(HRESOURCE resource, HRESOURCE on) {
    return withBoth(resource, clusterItem::resource, on, clusterItem::resource,
                    [](ClusterItem& item, ClusterItem& other) -> DWORD {
                        return std::erase(item.needs, &other) ? 0 : ERROR_RESOURCE_NOT_FOUND;
                    });
}
DWORD GetClusterResourceDependencyExpression(HRESOURCE resource, WCHAR* expression, DWORD* length) {
    return with(resource, clusterItem::resource, [&](ClusterItem& item) {
        std::u16string text;
        for (const ClusterItem* const other : item.needs) {
            nameInRegistry(*other);
            text += (text.empty() ? u"([" : u" and [") + other->id + u"]";
        }
        if (!text.empty()) text += u')';
        return give(text, expression, length);
    });
}
DWORD ClusterResourceControl(HRESOURCE resource, HNODE, DWORD code, const void* in, DWORD inSize, void* out,
                             DWORD outSize, DWORD* returned) {
    return with(resource, clusterItem::resource, [&](ClusterItem& item) {
        return answerControl(item, code, {static_cast<const BYTE*>(in), inSize}, out, outSize, returned);
    });
}

// --- The utility library ---

BOOL ClusterIsPathOnSharedVolume(const WCHAR* path) {
    WCHAR volume[MAX_PATH];
    return ClusterGetVolumePathName(path, volume, std::size(volume));
}
BOOL ClusterGetVolumePathName(const WCHAR* path, WCHAR* volume, DWORD length) {
    DescribedCluster* const cluster = describedCluster();
    if (!cluster) return failWith(ERROR_NOT_SUPPORTED);
    for (const std::string& line : cluster->head().all("shared")) {
        const std::u16string place = toUtf16(line) + u'\\';
        if (sameName((std::u16string(path) + u'\\').substr(0, place.size()), place))
            return giveText(place, volume, length) <= place.size() ? TRUE : failWith(ERROR_MORE_DATA);
    }
    return failWith(ERROR_NOT_SUPPORTED);
}
DWORD ResUtilStartResourceService(const WCHAR* service, HANDLE*) {
    DescribedCluster* const cluster = describedCluster();
    return cluster ? runFor(cluster->head(), "service", {{"NAME", toUtf8(service)}}) : ERROR_NOT_SUPPORTED;
}

namespace zar {

#define FUNCTION(name) exported(#name, &name)

std::span<const LibraryFunction> clusterLibrary() {
    static const LibraryFunction functions[] = {
        FUNCTION(OpenCluster),
        FUNCTION(CloseCluster),
        FUNCTION(GetClusterInformation),
        FUNCTION(GetClusterQuorumResource),
        FUNCTION(BackupClusterDatabase),
        FUNCTION(RestoreClusterDatabase),
        FUNCTION(ClusterOpenEnum),
        FUNCTION(ClusterEnum),
        FUNCTION(ClusterCloseEnum),
        FUNCTION(OpenClusterNode),
        FUNCTION(CloseClusterNode),
        FUNCTION(GetClusterNodeState),
        FUNCTION(GetNodeClusterState),
        FUNCTION(OpenClusterGroup),
        FUNCTION(CreateClusterGroup),
        FUNCTION(CreateClusterGroupEx),
        FUNCTION(CloseClusterGroup),
        FUNCTION(DestroyClusterGroup),
        FUNCTION(SetClusterGroupNodeList),
        FUNCTION(OnlineClusterGroup),
        FUNCTION(OfflineClusterGroup),
        FUNCTION(MoveClusterGroup),
        FUNCTION(GetClusterGroupState),
        FUNCTION(ClusterGroupOpenEnum),
        FUNCTION(ClusterGroupGetEnumCount),
        FUNCTION(ClusterGroupEnum),
        FUNCTION(ClusterGroupCloseEnum),
        FUNCTION(OpenClusterResource),
        FUNCTION(CreateClusterResource),
        FUNCTION(CloseClusterResource),
        FUNCTION(DeleteClusterResource),
        FUNCTION(GetClusterFromResource),
        FUNCTION(GetClusterResourceState),
        FUNCTION(OnlineClusterResource),
        FUNCTION(OfflineClusterResource),
        FUNCTION(ChangeClusterResourceGroup),
        FUNCTION(AddClusterResourceDependency),
        FUNCTION(RemoveClusterResourceDependency),
        FUNCTION(GetClusterResourceDependencyExpression),
        FUNCTION(ClusterResourceControl),
    };
    return functions;
}

std::span<const LibraryFunction> resourceUtilityLibrary() {
    static const LibraryFunction functions[] = {
        FUNCTION(ClusterIsPathOnSharedVolume),
        FUNCTION(ClusterGetVolumePathName),
        FUNCTION(ResUtilStartResourceService),
    };
    return functions;
}

#undef FUNCTION

}  // namespace zar
