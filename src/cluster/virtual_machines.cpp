#include "cluster/virtual_machines.h"

#include <algorithm>

#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "cluster/codes.h"
#include "cluster/properties.h"
#include "cluster/waiting.h"
#include "platform/volumes/volumes.h"
#include "system/codes.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr std::u16string_view machineType = u"Virtual Machine";
constexpr std::u16string_view configurationType = u"Virtual Machine Configuration";

bool isMachineType(std::u16string_view type) {
    return type == machineType || type == configurationType;
}

struct SyntaxName {
    DWORD syntax;
    std::u16string_view name;
};
constexpr SyntaxName syntaxNames[] = {
    {valueSyntax::expandableText, u"EXPAND_SZ"},
    {valueSyntax::largeNumber, u"ULARGE_INTEGER"},
    {valueSyntax::signedNumber, u"LONG"},
    {valueSyntax::expandedText, u"EXPANDED_SZ"},
    {valueSyntax::securityDescriptor, u"SECURITY_DESCRIPTOR"},
    {valueSyntax::fileTime, u"FILETIME"},
};

std::u16string shownValue(const ListedValue& value) {
    switch (value.syntax) {
        case valueSyntax::binary: {
            std::u16string text;
            for (const BYTE byte : value.data) text += formatText(u" %02X", byte);
            return text + u'\n';
        }
        case valueSyntax::number:
            return formatText(u"<%d>\n", value.number());
        case valueSyntax::text:
        case valueSyntax::texts:
            return formatText(u"<%s>\n", value.text());
        default: {
            const auto* const known = std::ranges::find(syntaxNames, value.syntax, &SyntaxName::syntax);
            return formatText(u"CLUSPROP_SYNTAX_LIST_VALUE_%s\n",
                              known == std::end(syntaxNames) ? u"UNKNOWN" : known->name);
        }
    }
}

struct NamedResource {
    std::u16string name, type;
    OpenedResource handle;
};

std::vector<NamedResource> resourcesIn(const OpenedCluster& cluster, const OpenedGroup& group) {
    std::vector<std::u16string> names;
    std::vector<NamedResource> found;
    (void)resourcesOfGroup(group, names);
    for (const std::u16string& name : names) {
        NamedResource resource{name, {}, {}};
        if (dsOpenClusterResource(cluster, name, resource.handle) == 0)
            resource.type = DsGetResourcecType(resource.handle);
        found.push_back(std::move(resource));
    }
    return found;
}

bool hasBoth(const std::vector<NamedResource>& resources, std::u16string_view machine,
             const std::function<bool(const NamedResource&)>& counts) {
    return std::ranges::all_of(std::array{machineType, configurationType}, [&](std::u16string_view type) {
        return std::ranges::any_of(resources, [&](const NamedResource& one) {
            return one.type == type && dsIsNamedVmResource(one.name, type, machine) && counts(one);
        });
    });
}

DWORD takeOffline(const OpenedGroup& group) {
    constexpr auto pause = 500ms, longest = 5000ms;
    const DWORD error = callCluster(clusterFunctions().OfflineClusterGroup, group.get());
    if (error != ERROR_IO_PENDING) return error;
    for (auto waited = 0ms; waited < longest; waited += pause) {
        if (clusterWait(pause).failed()) break;
        std::u16string owner;
        if (dsGetClusterGroupState(group, owner) == groupState::offline) return ERROR_SUCCESS;
    }
    return error;
}

// "8f3c…" of "\\?\Volume{8f3c…}\".
std::u16string volumeIdOf(const std::u16string& path) {
    constexpr std::size_t idLength = 36;
    WCHAR root[512], volume[512];
    if (!GetVolumePathNameW(path.c_str(), root, std::size(root)) ||
        !GetVolumeNameForVolumeMountPointW(root, volume, std::size(volume)))
        return {};
    const std::u16string_view name(volume);
    const std::size_t brace = name.find(u'{');
    return brace == name.npos ? std::u16string() : std::u16string(name.substr(brace + 1, idLength));
}

DWORD createFailed(std::string_view step, DWORD error) {
    if (error) ZAR_TRACE(TR_CLUSTER, "dsCreateClusterHyperVVM(): %s. RC=%u\n", step, error);
    return error;
}

}  // namespace

bool dsIsNamedVmResource(std::u16string_view resource, std::u16string_view type,
                         std::u16string_view machine) {
    return resource.size() == type.size() + 1 + machine.size() && resource.starts_with(type) &&
           resource[type.size()] == u' ' && resource.ends_with(machine);
}

std::u16string ShowMSCSHyperVMachines() {
    std::u16string text;
    OpenedCluster cluster;
    if (dsOpenCluster(cluster)) return text;
    (void)forEachInCluster(cluster, clusterItem::group, [&](DWORD, const std::u16string& name) {
        OpenedGroup group;
        if (dsOpenClusterGroup(cluster, name, group)) return true;
        const std::vector<NamedResource> resources = resourcesIn(cluster, group);
        for (std::size_t i = 0; i < resources.size(); ++i)
            text += formatText(u" ++ Resource : <%s>++\n", name);
        text +=
            formatText(u"\nGroup : %s contains %d resources.\n", name, static_cast<int>(resources.size()));
        for (const NamedResource& one : resources) {
            text += formatText(u"  %c-- Resource : %s.\n", &one == &resources.back() ? u'L' : u'+', one.name);
            if (isMachineType(one.type)) text += dsWalkVmResourceProperties(one.handle);
        }
        return true;
    });
    return text;
}

bool psIsClusterHyperVMachine(std::u16string_view machine) {
    bool found = false;
    OpenedCluster cluster;
    if (dsOpenCluster(cluster)) return false;
    (void)forEachInCluster(cluster, clusterItem::group, [&](DWORD, const std::u16string& name) {
        OpenedGroup group;
        if (dsOpenClusterGroup(cluster, name, group)) return true;
        const std::vector<NamedResource> resources = resourcesIn(cluster, group);
        found =
            resources.size() == 2 && hasBoth(resources, machine, [](const NamedResource&) { return true; });
        return !found;
    });
    return found;
}

std::u16string dsWalkVmResourceProperties(const OpenedResource& resource) {
    std::u16string lines;
    int count = 0;
    (void)forEachProperty(resource, [&](const std::u16string& name, const ListedValue& value, bool last) {
        ++count;
        lines += formatText(u"    %s <%s>=", last ? u"L--" : u"+--", name) + shownValue(value);
        return true;
    });
    return formatText(u"   L--- Has %d properties.\n", count) + lines;
}

bool dsWalkVmResourceProperties(const OpenedResource& resource, std::u16string_view property,
                                std::u16string_view wanted) {
    bool matches = false;
    (void)forEachProperty(resource, [&](const std::u16string& name, const ListedValue& value, bool) {
        matches = StriCmp(name, property) == 0 && value.syntax == valueSyntax::text &&
                  StriCmp(value.text(), wanted) == 0;
        return !matches;
    });
    return matches;
}

Rc OfflineAndDestroyClusterHyperVVM(const std::u16string& machine, std::u16string_view id, bool destroy) {
    const auto fails = [](Rc rc, DWORD error) {
        ZAR_TRACE(TR_CLUSTER, "%s(): Error, could not destroy cluster group. RC=%d (%u)\n",
                  "OfflineAndDestroyClusterHyperVVM", rc, error);
        return rc;
    };
    OpenedCluster cluster;
    OpenedGroup group;
    if (const DWORD error = dsOpenCluster(cluster)) return fails(rc::clusterNameUnreadable, error);
    if (const DWORD error = dsOpenClusterGroup(cluster, machine, group))
        return fails(rc::clusterGroupMissing, error);
    if (!hasBoth(resourcesIn(cluster, group), machine, [&](const NamedResource& one) {
            return dsWalkVmResourceProperties(one.handle, u"VmID", id);
        }))
        return {};
    if (const DWORD error = takeOffline(group)) return fails(rc::clusterMachineStays, error);
    const DWORD error = destroy ? callCluster(clusterFunctions().DestroyClusterGroup, group.get()) : 0;
    return error ? fails(rc::clusterMachineNotDeleted, error) : rc::clusterMachineFound;
}

DWORD DeleteClusterHyperVVM(const std::u16string& name) {
    OpenedCluster cluster;
    OpenedGroup group;
    DWORD error = dsOpenCluster(cluster);
    if (!error) error = dsOpenClusterGroup(cluster, name, group);
    return error ? error : callCluster(clusterFunctions().DestroyClusterGroup, group.get());
}

DWORD dsCreateClusterHyperVVM(const ClusterMachine& machine) {
    const ClusterFunctions& functions = clusterFunctions();
    const CLUSTER_CREATE_GROUP_INFO info{.groupType = 111};
    OpenedCluster cluster;
    OpenedGroup group;
    if (const DWORD error = dsOpenCluster(cluster)) return createFailed("dsOpenCluster() failed", error);
    if (const DWORD error =
            group.open(functions.CreateClusterGroupEx, cluster.get(), machine.name.c_str(), &info))
        return createFailed("dsCreateClusterGroupEx() failed", error);

    std::vector<std::u16string> volumes;
    for (const std::u16string& file : machine.files)
        if (std::u16string id = volumeIdOf(file);
            !id.empty() && std::ranges::find(volumes, id) == volumes.end())
            volumes.push_back(std::move(id));
    const auto create = [&](std::u16string_view type, const PropertyList& properties,
                            OpenedResource& resource) {
        const std::u16string typeName(type), name = typeName + u' ' + machine.name;
        const DWORD error = resource.open(functions.CreateClusterResource, group.get(), name.c_str(),
                                          typeName.c_str(), DWORD{0});
        return error ? error : properties.setTo(resource);
    };
    OpenedResource itself, configuration;
    DWORD error = create(machineType,
                         PropertyList()
                             .add(u"VmID", machine.id)
                             .add(u"VmStoreRootPath", machine.storePath)
                             .add(u"DependsOnSharedVolumes", volumes),
                         itself);
    if (error) return createFailed("dsCreateClusterResource() for VMName failed", error);
    error = create(configurationType,
                   PropertyList()
                       .add(u"VmID", machine.id)
                       .add(u"OfflineAction", DWORD{1})
                       .add(u"ShutdownAction", DWORD{0})
                       .add(u"DefaultMoveType", ~DWORD{0})
                       .add(u"CheckHeartbeat", DWORD{1})
                       .add(u"MigrationState", DWORD{0}),
                   configuration);
    if (error) return createFailed("dsCreateClusterResource() for its configuration failed", error);
    error = callCluster(functions.AddClusterResourceDependency, itself.get(), configuration.get());
    if (error) return createFailed("could not set dependencies for resources", error);
    error = callCluster(functions.OnlineClusterGroup, group.get(), nullptr);
    return error == ERROR_IO_PENDING ? ERROR_SUCCESS : createFailed("dsOnlineClusterGroup()", error);
}

}  // namespace zar
