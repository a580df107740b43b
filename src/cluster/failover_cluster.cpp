/*
 * Answers questions about the cluster from the system's own one or, for any other service, from
 * what was read into other_. loadFunctions() has to come first, as it fills the table of cluster
 * functions and loads the library that sharedVolume() searches. For the other product
 * clusterName() must run before disks(), which takes drives and folders from other_ without
 * reading them anew.
 */
#include "cluster/failover_cluster.h"

#include "cluster/disks.h"

namespace zar {

FailoverCluster::~FailoverCluster() {
    if (utilities_) FreeLibrary(utilities_);
}

bool FailoverCluster::loadFunctions(HMODULE library) {
    // Loaded once, since the destructor frees a single reference. A failure here doesn't change
    // the result; sharedVolume() then answers nothing.
    if (!utilities_) utilities_ = LoadLibraryW(u"resutils.dll");
    return functions_.dsLoadFuncPtrs(library);
}

DWORD FailoverCluster::clusterName(ClusterService service, std::u16string& name) {
    if (service == ClusterService::windows) return dsGetMSClusterName(name);
    if (!dsGetVcsClusterInfo(other_)) return clusterFunctionMissing;
    name = other_.name;
    return ERROR_SUCCESS;
}

ClusterDisks FailoverCluster::disks(ClusterService service) {
    if (service == ClusterService::windows) return dsClusterCreateList();
    ClusterDisks found = dsClusterCreateList(other_.drives);
    for (std::u16string folder : other_.folders) {
        while (folder.ends_with(u'\\')) folder.pop_back();
        // The folder "G:\" has become "G:" by now and sets drives[6]; the range check keeps the
        // index within 0 to 25.
        if (folder.size() == 2 && folder[0] >= u'A' && folder[0] <= u'Z')
            found.drives[folder[0] - u'A'] = true;
        found.volumes.push_back(std::move(folder));
    }
    return found;
}

DWORD FailoverCluster::witnessDisk(std::u16string& device) {
    return psGetWitnessDisk(device);
}

std::optional<std::u16string> FailoverCluster::sharedVolume(std::u16string_view path) {
    if (!utilities_) return std::nullopt;
    auto* const ask = reinterpret_cast<decltype(&ClusterGetVolumePathName)>(
        GetProcAddress(utilities_, "ClusterGetVolumePathName"));
    WCHAR volume[MAX_PATH];
    if (!ask || !ask(std::u16string(path).c_str(), volume, std::size(volume))) return std::nullopt;
    return std::u16string(volume);
}

}  // namespace zar
