#include "system/machine/cluster.h"

#include <algorithm>

#include "base/current.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/system_info.h"
#include "system/codes.h"
#include "system/paths/unc_parts.h"

namespace zar {
namespace {

// Without an engine there is no cluster.
const Cluster& cluster() {
    return currentOrFresh<Cluster>();
}

ClusterService runningService() {
    ClusterServices* services = current<ClusterServices>();
    return services ? services->service() : ClusterService::none;
}

HMODULE loadClusterLibrary() {
    constexpr const WCHAR* name = u"clusapi.dll";
    WCHAR path[MAX_PATH];
    WCHAR* file = nullptr;
    return SearchPathW(nullptr, name, nullptr, MAX_PATH, path, &file) ? LoadLibraryW(name) : nullptr;
}

// "E:\dir" for a volume of this or another node; empty for a name that is no volume.
std::u16string localVolume(std::u16string_view volume) {
    if (const auto parts = splitUncName(volume)) {
        const char16_t drive = driveOfShare(parts->share);
        return drive ? std::u16string{drive, u':'}.append(parts->rest) : std::u16string();
    }
    const bool isDrive =
        !volume.empty() && CharIsAlpha(volume[0]) && (volume.size() == 1 || volume[1] == u':');
    return isDrive ? std::u16string(volume) : std::u16string();
}

// The volume is the disk, or a directory on it.
bool liesOn(std::u16string_view volume, std::u16string_view disk) {
    if (disk.ends_with(u'\\')) disk.remove_suffix(1);
    return volume.size() >= disk.size() && StriCmp(volume.substr(0, disk.size()), disk) == 0 &&
           (volume.size() == disk.size() || volume[disk.size()] == u'\\');
}

}  // namespace

Cluster::~Cluster() {
    if (library_) FreeLibrary(library_);
}

Rc Cluster::detect() {
    message = {};
    error = 0;
    active = false;
    if (!disksOnlySettled) disksOnly = true;
    const ClusterService service = runningService();
    if (service == ClusterService::none) {
        message = rc::clusterNotRunning;
        return {};
    }
    ClusterServices& services = *current<ClusterServices>();
    if (service == ClusterService::windows) {
        if (!library_) library_ = loadClusterLibrary();
        if (!library_) {
            message = rc::clusterLibraryMissing;
            return {};
        }
        if (!services.loadFunctions(library_)) {
            message = rc::clusterFunctionsMissing;
            return Rc(static_cast<std::int32_t>(GetLastError()));
        }
    }
    error = services.clusterName(service, name);
    active = error == ERROR_SUCCESS;
    if (!active) message = rc::clusterNameUnreadable;
    return {};
}

void Cluster::load() {
    const std::lock_guard lock(mutex_);
    if (library_ || runningService() != ClusterService::windows) return;
    library_ = loadClusterLibrary();
    if (library_ && !current<ClusterServices>()->loadFunctions(library_))
        ZAR_TRACE(TR_CLUSTER, "the cluster's library lacks functions\n");
}

const ClusterDisks* Cluster::disks() {
    const std::lock_guard lock(mutex_);
    if (disks_) return &*disks_;
    const ClusterService service = runningService();
    if (service == ClusterService::none) return nullptr;
    disks_ = current<ClusterServices>()->disks(service);
    ZAR_TRACE(TR_CLUSTER, "the cluster has %d volumes\n", disks_->volumes.size());
    return &*disks_;
}

const ClusterDisks* Cluster::knownDisks() {
    const std::lock_guard lock(mutex_);
    return disks_ ? &*disks_ : nullptr;
}

Rc psInitClusterInfo() {
    Cluster* cluster = current<Cluster>();
    return cluster ? cluster->detect() : Rc();
}

Rc psInitClusterInfoOnce() {
    Cluster* cluster = current<Cluster>();
    if (!cluster) return {};
    const std::lock_guard lock(cluster->detecting);
    if (cluster->detected) return {};
    cluster->detected = true;
    return cluster->detect();
}

Rc psGetClusterInitMsg() {
    return cluster().message;
}
DWORD psGetClusterInitRc() {
    return cluster().error;
}
// Its disks are the cluster's whatever the options say of this node.
bool psIsClusterNodeActive() {
    (void)psInitClusterInfoOnce();
    return cluster().active;
}
bool psIsClusterLibraryLoaded() {
    return cluster().hasLibrary();
}
std::u16string psGetClusterName() {
    return cluster().name;
}
std::u16string psGetClusterNameLower() {
    std::u16string name = cluster().name;
    StrLwr(name);
    return name;
}

std::uint32_t psGetClusterNodeOption() {
    return cluster().nodeOption;
}
void psSetClusterNodeOption(std::uint32_t value) {
    if (Cluster* cluster = current<Cluster>()) cluster->nodeOption = value;
}
bool psGetClusterDisksOnly() {
    return cluster().disksOnly;
}
void psSetClusterDisksOnly(bool on) {
    if (Cluster* cluster = current<Cluster>()) {
        cluster->disksOnly = on;
        cluster->disksOnlySettled = true;
    }
}
bool psGetSkipClusterDiskMap() {
    return cluster().skipDiskMap;
}
void psSetSkipClusterDiskMap(bool on) {
    if (Cluster* cluster = current<Cluster>()) cluster->skipDiskMap = on;
}
bool psUseClusterNodeName() {
    return cluster().nodeOption != 0 && cluster().active;
}

bool psIsClusterDisk(char16_t driveLetter) {
    if (!psIsClusterNodeActive()) return false;
    if (driveLetter < u'A' || driveLetter > u'Z') {
        ZAR_TRACE(TR_CLUSTER, "psIsClusterDisk: %d is no drive letter\n", driveLetter);
        return false;
    }
    Cluster& cluster = *current<Cluster>();
    const ClusterDisks* disks = cluster.disksOnly ? cluster.disks() : cluster.knownDisks();
    const bool answer = disks && disks->drives[driveLetter - u'A'];
    ZAR_TRACE(TR_CLUSTER, "drive %c: %s a cluster disk\n", driveLetter, answer ? "is" : "is not");
    return answer;
}

bool psIsClusterVolume(std::u16string_view volume) {
    Cluster* const known = current<Cluster>();
    if (!known || !current<ClusterServices>() || !psIsClusterNodeActive()) return false;
    const bool skipped = !cluster().disksOnly || cluster().skipDiskMap;
    if (volume.empty() || (cluster().nodeOption == 1 && skipped)) return false;
    std::u16string local = localVolume(volume);
    if (local.ends_with(u'\\')) local.pop_back();
    if (local.empty()) return false;
    const ClusterDisks* disks = known->disks();
    if (local.size() <= 3) return psIsClusterDisk(CharToUpper(local[0]));
    const bool answer =
        disks && std::ranges::any_of(disks->volumes, [&](const auto& disk) { return liesOn(local, disk); });
    ZAR_TRACE(TR_CLUSTER, "psIsClusterVolume(%s): %d\n", volume, answer);
    return answer;
}

bool psIsWitnessDisk(std::u16string_view volume) {
    ClusterServices* services = current<ClusterServices>();
    std::u16string witness;
    if (volume.empty() || !services || services->witnessDisk(witness) != ERROR_SUCCESS) return false;
    const std::u16string name = pathOnDrive(volume);
    return !witness.empty() && witness.size() >= name.size() &&
           StriCmp(std::u16string_view(witness).substr(0, name.size()), name) == 0;
}

std::optional<std::u16string> clusterSharedVolume(std::u16string_view path) {
    ClusterServices* services = current<ClusterServices>();
    return services ? services->sharedVolume(path) : std::nullopt;
}

std::optional<std::u16string> clusterFolder(std::u16string_view path) {
    if (!psUseClusterNodeName() || !psGetClusterDisksOnly() || psGetSkipClusterDiskMap()) return std::nullopt;
    const ClusterDisks* disks = current<Cluster>()->disks();
    if (!disks) return std::nullopt;
    std::u16string_view found;
    for (const std::u16string& folder : disks->volumes)
        if (folder.size() > std::max<std::size_t>(found.size(), 3) && path.starts_with(folder) &&
            (path.size() == folder.size() || path[folder.size()] == u'\\'))
            found = folder;
    return found.empty() ? std::nullopt : std::optional<std::u16string>(found);
}

}  // namespace zar
