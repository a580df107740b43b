/*
 * Finds out which drives and volumes the cluster's disks hold, and which resource stands for a
 * given disk. Resources are asked for a list of values, from which partitions, signatures and
 * GUIDs are picked. The map of the cluster is built by walking all resources, keeping those of a
 * disk type and leaving out the quorum's device. Functions that need the cluster open it for
 * themselves, except those that are handed an opened resource.
 */
#include "cluster/disks.h"

#include <algorithm>

#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/cluster/value_list.h"
#include "platform/text/letters.h"
#include "platform/volumes/volumes.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {
namespace {

bool hasLetter(std::u16string_view device) {
    return device.size() >= 2 && device[1] == u':';
}

// The extended request can tell the GUID of a volume, the older one just the device, so what reads
// the list has to cope with both. Returns a Windows error, 0 for success.
DWORD readDiskInfo(const OpenedResource& resource, std::vector<BYTE>& list) {
    return askResource(
        resource, psIsNT6OrLater() ? resourceControl::getDiskInfoEx : resourceControl::getDiskInfo, list);
}

// The values that are known; another one ends the list.
void forEachDiskValue(const std::vector<BYTE>& list, auto visit) {
    constexpr DWORD known[] = {valueSyntax::diskSignature, valueSyntax::scsiAddress, valueSyntax::diskNumber,
                               valueSyntax::partition,     valueSyntax::diskGuid,    valueSyntax::diskSize,
                               valueSyntax::partitionEx};
    ValueReader reader(list);
    while (const std::optional<ListedValue> value = reader.next()) {
        if (std::ranges::find(known, value->syntax) == std::end(known)) return;
        visit(*value);
    }
}

struct Partition {
    std::u16string device;
    bool usable = false;
    std::u16string volume;  // "\\?\Volume{...}\"; empty where only the device is told
};

// Nothing for values that are not partitions and for those too short for their record.
std::optional<Partition> partitionOf(const ListedValue& value) {
    const bool extended = value.syntax == valueSyntax::partitionEx;
    // Starts as zeros because the short form fills just the front of it.
    DiskPartitionEx record{};
    const std::size_t size = extended ? sizeof(DiskPartitionEx) : sizeof(DiskPartition);
    if (!extended && value.syntax != valueSyntax::partition) return std::nullopt;
    if (value.data.size() < size) return std::nullopt;
    std::memcpy(static_cast<void*>(&record), value.data.data(), size);
    // The array may be full without a closing zero, so the view is bounded by its size; find()
    // then gives npos and the whole array is the name.
    const std::u16string_view name(record.deviceName, std::size(record.deviceName));
    Partition partition{
        std::u16string(name.substr(0, name.find(u'\0'))), (record.flags & DiskPartition::usable) != 0, {}};
    if (!extended) return partition;
    // The first three parts of a GUID are stored as numbers, low byte first: 78 56 34 12 is
    // printed as 12345678. The last eight bytes are printed in the order they have. They are
    // copied out since the bytes need not be aligned for such numbers.
    std::uint32_t first = 0;
    std::uint16_t second = 0, third = 0;
    const BYTE* const id = record.volumeGuid;
    std::memcpy(&first, id, 4);
    std::memcpy(&second, id + 4, 2);
    std::memcpy(&third, id + 6, 2);
    partition.volume =
        formatText(u"\\\\?\\Volume{%08x-%04x-%04x-%02x%02x-%02x%02x%02x%02x%02x%02x}\\", first, second, third,
                   id[8], id[9], id[10], id[11], id[12], id[13], id[14], id[15]);
    return partition;
}

// Where a volume without a letter is seen; empty when it is nowhere.
std::u16string firstPathOf(const std::u16string& volume) {
    // The system fills in a list of paths with a zero after each, and the first is taken. If the
    // list needs more than 1024 characters the call fails, and the volume counts as seen nowhere.
    std::u16string names(1024, u'\0');
    DWORD needed = 0;
    if (!GetVolumePathNamesForVolumeNameW(volume.c_str(), names.data(), 1024, &needed)) return {};
    std::u16string path = names.substr(0, names.find(u'\0'));
    // "M:\" becomes "M:", the form in which devices with a letter are told.
    if (path.ends_with(u'\\')) path.pop_back();
    return path;
}

// Adds to `disks` without clearing it, so one map can gather many resources. A resource that can't
// be read adds nothing.
void addVolumes(const OpenedResource& resource, const QuorumNames& quorum, ClusterDisks& disks) {
    std::vector<BYTE> list;
    if (readDiskInfo(resource, list)) return;
    forEachDiskValue(list, [&](const ListedValue& value) {
        const std::optional<Partition> partition = partitionOf(value);
        if (!partition) return;
        const std::u16string& device = partition->device;
        if (hasLetter(device)) {
            const char16_t letter = CharToUpper(device[0]);
            // The range is checked before the letter becomes an index: 'g' is raised to 'G' and
            // marks entry 6, while "1:" is left out.
            if (quorum.isDevice(device) || letter < u'A' || letter > u'Z') return;
            disks.drives[letter - u'A'] = true;
            // Without the name of a volume just the letter is marked; DsGetResourceInfo() falls
            // back on the letters when no volume was told.
            if (!partition->volume.empty()) disks.volumes.push_back(device);
        } else if (partition->usable && !partition->volume.empty()) {
            const std::u16string path = firstPathOf(partition->volume);
            if (!path.empty() && !quorum.isDevice(path)) disks.volumes.push_back(path);
        }
    });
}

}  // namespace

// Compares the drive alone, so "W:" fits a quorum on "W:\Cluster\". An empty device fits nothing,
// which is how an empty QuorumNames turns the filter off.
bool QuorumNames::isDevice(std::u16string_view name) const {
    return device.size() >= 2 && name.substr(0, 2) == std::u16string_view(device).substr(0, 2);
}

QuorumNames quorumNames(const OpenedCluster& cluster) {
    QuorumNames names;
    const DWORD error = dsGetClusterQuorumResource(cluster, names.resource, names.device);
    // Stands before the test flag is asked, so the trace shows the quorum that was found even when
    // the filter is off.
    ZAR_TRACE(TR_CLUSTER, "quorum: '%s' on '%s', error %u\n", names.resource, names.device, error);
    return testFlag(TEST_DISABLEQUORUMFILTER) ? QuorumNames() : names;
}

// An empty clusterResType is skipped; otherwise a resource with an empty type would pass for a
// disk.
bool isDiskResource(std::u16string_view type) {
    const std::u16string& own = optGetCurrentOptions()->clusterResType;
    return type == u"Physical Disk" ||
           StriCmp(type, std::u16string_view(u"Volume Manager Disk Group")) == 0 ||
           (!own.empty() && StriCmp(type, std::u16string_view(own)) == 0);
}

// Success with an empty identity means that there is no disk behind the resource, as with a local
// quorum. What `disk` held before is cleared in either case.
DWORD GetDiskSignature(const OpenedResource& resource, DiskIdentity& disk) {
    disk = {};
    if (DsGetResourcecType(resource) == u"Local Quorum") return ERROR_SUCCESS;
    std::vector<BYTE> list;
    const DWORD error = readDiskInfo(resource, list);
    forEachDiskValue(list, [&](const ListedValue& value) {
        if (value.syntax == valueSyntax::diskSignature) disk.signature = value.number();
        if (value.syntax == valueSyntax::diskGuid) disk.guid = value.text();
    });
    return error;
}

void DsGetResourceInfo(const OpenedResource& resource, const QuorumNames& quorum, std::u16string_view type,
                       std::vector<std::u16string>& volumes) {
    if (!isDiskResource(type)) return;
    ClusterDisks disks;
    addVolumes(resource, quorum, disks);
    // The letters count only if no volume was found. The condition looks at the local list while
    // the loop fills the caller's, so it does not change on the way: entry 6 adds "G:" and the
    // loop goes on.
    for (std::size_t i = 0; disks.volumes.empty() && i < disks.drives.size(); ++i)
        if (disks.drives[i]) volumes.push_back({static_cast<char16_t>(u'A' + i), u':'});
    volumes.insert(volumes.end(), disks.volumes.begin(), disks.volumes.end());
}

ClusterDisks dsClusterCreateList() {
    ClusterDisks disks;
    OpenedCluster cluster;
    if (const DWORD error = dsOpenCluster(cluster)) {
        ZAR_TRACE(TR_CLUSTER, "dsClusterCreateList(): the cluster can't be opened, error %u\n", error);
        return disks;
    }
    const QuorumNames quorum = quorumNames(cluster);
    (void)forEachInCluster(cluster, clusterItem::resource, [&](DWORD, const std::u16string& name) {
        OpenedResource resource;
        // True goes on to the next resource, so one that can't be opened is left out and the rest
        // of the map is still built.
        if (dsOpenClusterResource(cluster, name, resource)) return true;
        if (isDiskResource(DsGetResourcecType(resource))) addVolumes(resource, quorum, disks);
        return resource.close();
    });
    return disks;
}

// Takes just the capitals from A to Z: "FG" marks entries 5 and 6, and other characters are
// ignored. The list of volumes stays empty.
ClusterDisks dsClusterCreateList(std::u16string_view drives) {
    ClusterDisks disks;
    for (const char16_t letter : drives)
        if (isAsciiCapital(letter)) disks.drives[letter - u'A'] = true;
    ZAR_TRACE(TR_CLUSTER, "drives of the cluster: '%s'\n", drives);
    return disks;
}

bool psGetClusDiskResourceName(const dmDiskInfo& disk, std::u16string& resource) {
    const bool isMbr = disk.partitionStyle == PartitionStyle::mbr;
    const bool isGpt = disk.partitionStyle == PartitionStyle::gpt;
    // An MBR disk needs a signature other than 0, any other has to be GPT with an id. An empty id
    // would equal that of a resource that tells none, and the wrong name would be found.
    if (isMbr ? disk.signature == 0 : !isGpt || disk.gptId.empty()) {
        ZAR_TRACE(TR_CLUSTER, "psGetClusDiskResourceName(): '%s' has no identity\n", disk.diskName);
        return false;
    }
    (void)psInitClusterInfoOnce();
    OpenedCluster cluster;
    if (!psIsClusterNodeActive() || dsOpenCluster(cluster)) return false;
    bool found = false;
    (void)forEachInCluster(cluster, clusterItem::resource, [&](DWORD, const std::u16string& name) {
        OpenedResource candidate;
        DiskIdentity identity;
        if (dsOpenClusterResource(cluster, name, candidate)) return true;
        (void)GetDiskSignature(candidate, identity);
        // The GUIDs are compared as text, so both have to be written alike, braces and capitals
        // included.
        found = isMbr ? identity.signature == disk.signature : identity.guid == disk.gptId;
        if (found) resource = name;
        // The candidate is closed whether it fits or not, and the first one that fits ends the
        // search.
        return candidate.close() && !found;
    });
    return found;
}

DWORD psGetWitnessDisk(std::u16string& device) {
    OpenedCluster cluster;
    if (const DWORD error = dsOpenCluster(cluster)) return error;
    std::u16string resource, name;
    const DWORD error = dsGetClusterQuorumResource(cluster, resource, name);
    if (error) ZAR_TRACE(TR_CLUSTER, "psGetWitnessDisk(): error %u\n", error);
    // Set only after a successful query; otherwise `device` keeps what the caller put there.
    if (!error) device = name;
    return ERROR_SUCCESS;
}

}  // namespace zar
