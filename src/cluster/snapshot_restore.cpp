#include "cluster/snapshot_restore.h"

#include <algorithm>
#include <source_location>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "cluster/codes.h"
#include "cluster/unwatched_disks.h"
#include "cluster/waiting.h"
#include "disks/codes.h"
#include "platform/files/files.h"
#include "platform/volumes/disks/disk_table.h"
#include "system/codes.h"
#include "system/machine/cluster.h"
#include "system/machine/sys_info.h"

namespace zar {
namespace {

constexpr std::uint32_t snapshotProperties = 16;

bool isWin2003OrOlder() {
    return psGetSysInfo().wMajor < 6;
}

Rc fails(std::string_view operation, std::u16string_view text, Rc rc,
         std::source_location where = std::source_location::current()) {
    return failedStep(TR_CLUSTER, operation, text, rc, where);
}

bool mayHaveClusterDisks(std::uint32_t owner) {
    return (owner == snapshotOwner::diskArray || owner == snapshotOwner::volumeController ||
            owner == snapshotOwner::otherArray) &&
           psIsClusterNodeActive();
}

// What the mapper knows of a volume, for one operation.
class VolumeOfRestore {
public:
    VolumeOfRestore(const char* operation, std::u16string_view name) : operation_(operation), name_(name) {}

    Rc find(const dmVolConfig*& volume) {
        if (const Rc rc = mapper.dmSetEntityName(name_); rc.failed())
            return told(u"dmSetEntityName()", u"source");
        if (const Rc rc = mapper.dmGetVolConfig(volume); rc.failed())
            return told(u"dmGetVolConfig()", u"volume");
        return {};
    }
    // With the cluster's names of those that are its own.
    Rc findDisks(const dmVolConfig& volume, dmDiskList& disks) {
        disks = volume.disks;
        if (mapper.dmGetDiskInfo(disks).failed()) return told(u"dmGetDiskInfo()", u"volume");
        (void)GetClusterResourceNames(disks);
        return {};
    }
    Rc told(std::u16string_view step, std::u16string_view kind) const {
        return fails(operation_, formatText(u"%s failed for %s <%s>", step, kind, name_),
                     rc::disksNotRescanned);
    }

    PsDiskMapper mapper;

private:
    const char* const operation_;
    const std::u16string name_;
};

// Its end makes the cluster watch the volume's disks again, whatever else fails.
Rc watchAgain(VolumeOfRestore& volume, std::uint32_t owner, UnwatchedDisks& unwatched) {
    if (!mayHaveClusterDisks(owner)) return {};
    const dmVolConfig* found = nullptr;
    dmDiskList disks;
    Rc rc = volume.find(found);
    if (rc.ok()) rc = volume.findDisks(*found, disks);
    unwatched.add(disks);
    return rc;
}

Rc unlock(const char* operation, std::u16string_view volume, FileHandle locked) {
    if (!locked.isOpen()) return {};
    const Rc rc = psFileUnlock(locked);
    return rc.ok() ? rc : fails(operation, formatText(u"psFileUnLock() failed for volume <%s>", volume), rc);
}

}  // namespace

// --- Volumes ---

Rc psPrepareVolForSnapRestore(std::u16string_view name, std::uint32_t owner, FileHandle& locked) {
    constexpr const char* operation = "psPrepareVolForSnapRestore";
    locked = {};
    if (name.empty()) return fails(operation, u"Bad input parms.", rc::disksNotRescanned);
    VolumeOfRestore volume(operation, name);
    const dmVolConfig* config = nullptr;
    if (const Rc rc = volume.find(config); rc.failed()) return rc;

    FileHandle device;
    const std::u16string path = u"\\\\.\\" + config->fileSystemName.substr(0, 2);
    if (psFileOpen(device, path, GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ | FILE_SHARE_WRITE,
                   OPEN_EXISTING)
            .failed())
        return fails(operation,
                     formatText(u"psFileOpen() failed for volume <%s> : <%s>, sys errcode=<%d>", path, name,
                                GetLastError()),
                     rc::notOpened);
    if (!FlushFileBuffers(device.get()))
        return fails(
            operation,
            formatText(u"FlushFileBuffers() failed for volume <%s>, errcode=<%d>", name, GetLastError()),
            rc::systemError);

    UnwatchedDisks unwatched(operation, MaintenanceMode::normal);
    if (mayHaveClusterDisks(owner)) {
        dmDiskList disks;
        if (const Rc rc = volume.findDisks(*config, disks); rc.failed()) return rc;
        const bool ofCluster =
            std::ranges::any_of(disks, [](const auto& disk) { return !disk.clusterResource.empty(); });
        if (const Rc rc = unwatched.take(disks); rc.failed()) return rc;
        if (ofCluster && isWin2003OrOlder()) {  // its disks go offline next, which a lock would prevent
            unwatched.keep();
            return {};
        }
    }
    if (const Rc rc = psFileLock(device); rc.failed()) {
        nlPrintf(1050, name);
        return rc;
    }
    unwatched.keep();
    locked = std::move(device);
    return {};
}

Rc psConfigVolAfterSnapRestore(std::u16string_view name, std::uint32_t owner, FileHandle locked) {
    constexpr const char* operation = "psConfigVolAfterSnapRestore";
    if (name.empty()) return rc::disksNotRescanned;
    VolumeOfRestore volume(operation, name);
    UnwatchedDisks unwatched(operation, MaintenanceMode::normal);
    FirstFailure failure;
    failure.note(watchAgain(volume, owner, unwatched));
    failure.note(unlock(operation, name, std::move(locked)));
    const dmVolConfig* config = nullptr;
    Rc rc = volume.find(config);
    if (rc.ok() && volume.mapper.dmUpdateVolProp(snapshotProperties).failed())
        rc = volume.told(u"dmUpdateVolProp()", u"source");
    if (rc.ok() && volume.mapper.dmUnmount().failed()) rc = volume.told(u"dmUnmount()", u"source");
    if (rc.ok() && volume.mapper.dmMount().failed()) rc = volume.told(u"dmMount()", u"source");
    failure.note(rc);
    return failure.result();
}

void psResetVolOnFail(std::u16string_view name, std::uint32_t owner, FileHandle locked) {
    constexpr const char* operation = "psResetVolOnFail";
    if (name.empty()) return;
    VolumeOfRestore volume(operation, name);
    UnwatchedDisks unwatched(operation, MaintenanceMode::normal);
    (void)watchAgain(volume, owner, unwatched);
    (void)unlock(operation, name, std::move(locked));
}

// --- Disks ---

Rc psPrepareDiskForSnapRestore(const std::vector<std::u16string>& serialNumbers, dmDiskList& disks) {
    constexpr const char* operation = "psPrepareDiskForSnapRestore";
    disks.clear();
    if (serialNumbers.empty()) return fails(operation, u"Bad input parms.", rc::disksNotRescanned);
    for (const std::u16string& number : serialNumbers) disks.emplace_back().serialNumber = number;
    PsDiskMapper mapper;
    if (mapper.dmGetDiskInfo(disks).failed()) {
        disks.clear();
        return fails(operation, u"dmGetDiskInfo() failed", rc::disksNotRescanned);
    }
    if (!GetClusterResourceNames(disks) || !isWin2003OrOlder()) return {};
    UnwatchedDisks unwatched(operation, MaintenanceMode::extended);
    const Rc rc = unwatched.take(disks);
    if (rc.ok()) unwatched.keep();
    return rc;
}

Rc RescanDisks(const dmDiskList& disks, bool clusterDisksOnly) {
    if (disks.empty()) return fails("RescanDisks()", u"Bad input parameters.", rc::disksNotRescanned);
    FirstFailure failure;
    int queried = 0, scanned = 0;
    const auto note = [&](std::u16string_view what, DWORD error) {
        failure.note(failedStep(TR_CLUSTER, "RescanDisks()",
                                formatText(u"Error in %s, dwError=%d", what, error), rc::disksNotRescanned));
    };
    dmDiskList present;
    if (const Rc rc = PsDiskMapper().dmGetDisksInSystem(present); rc.failed())
        return fails("RescanDisks()", u"The disks can't be listed.", rc::disksNotRescanned);
    for (const dmDiskInfo& one : present) {
        DiskLayout layout;
        ++queried;
        if (const DWORD error = theDisks().layout(one.diskNumber, layout)) {
            note(u"DeviceIoControl()", error);
            continue;
        }
        const bool wanted =
            layout.style == PartitionStyle::mbr && std::ranges::any_of(disks, [&](const dmDiskInfo& disk) {
                return disk.signature == layout.signature &&
                       (!clusterDisksOnly || !disk.clusterResource.empty());
            });
        if (!wanted) continue;
        if (const DWORD unread = theDisks().readPartitions(one.diskNumber)) {
            note(u"reading the partitions", unread);
        } else {
            ++scanned;
        }
    }
    ZAR_TRACE(TR_CLUSTER, "RescanDisks(): %d disks, %d scanned\n", queried, scanned);
    return failure.result();
}

Rc psConfigDisksAfterSnapRestore(const dmDiskList& disks) {
    constexpr const char* operation = "psConfigDisksAfterSnapRestore";
    if (disks.empty()) {
        ZAR_TRACE(TR_CLUSTER, "diskListP is NULL. Bad input parameters!\n");
        return rc::diskRangeInvalid;
    }
    const bool ofCluster = psIsClusterNodeActive();
    const auto rescan = [&] {
        if (ofCluster && testFlag(TEST_INSTANTRESTORECLUSTER)) (void)RescanDisks(disks, true);
    };
    UnwatchedDisks unwatched(operation, MaintenanceMode::extended);
    if (ofCluster && isWin2003OrOlder()) unwatched.add(disks);
    rescan();
    if (const Rc rc = clusterWait(std::chrono::seconds(3)); rc.failed()) return rc;
    PsDiskMapper mapper;
    FirstFailure failure;
    failure.note(mapper.dmConfigureDisks(disks));
    if (failure.result().failed())
        (void)fails(operation, u"DiskMapper::dmConfigureDisks() failed", failure.result());
    rescan();
    if (!ofCluster || isWin2003OrOlder()) return failure.result();
    if (const Rc rc = mapper.dmResetSnapFlag(disks); rc.failed())
        failure.note(fails(operation, u"PsDiskMapper::dmResetSnapFlag() failed", rc));
    return failure.result();
}

void psResetDisksOnFail(const dmDiskList& disks) {
    UnwatchedDisks unwatched("psResetDisksOnFail", MaintenanceMode::extended);
    if (psIsClusterNodeActive() && isWin2003OrOlder()) unwatched.add(disks);
}

// --- What is asked before a backup ---

Rc getOKVProviderType(std::u16string_view name, std::uint32_t& owner) {
    VolumeOfRestore volume("getOKVProviderType", name);
    const dmVolConfig* config = nullptr;
    if (const Rc rc = volume.find(config); rc.failed()) return rc;
    const std::uint16_t kind = config->disks.empty() ? 0 : config->disks.front().storageKind;
    owner = kind == 3                ? snapshotOwner::diskArray
            : kind == 5 || kind == 6 ? snapshotOwner::volumeController
                                     : snapshotOwner::system;
    return {};
}

Rc resetVolAttrib(std::u16string_view name) {
    VolumeOfRestore volume("resetVolAttrib", name);
    if (volume.mapper.dmSetEntityName(name).failed()) return volume.told(u"dmSetEntityName()", u"source");
    return volume.mapper.dmUpdateVolProp(snapshotProperties).ok()
               ? Rc()
               : volume.told(u"dmUpdateVolProp()", u"source");
}

Rc SnapshotVolumeCheck::setShadowCopyVolume(std::vector<fsVssEligibleVolume>& volumes) {
    PsDiskMapper mapper;
    for (fsVssEligibleVolume& volume : volumes) {
        bool isSnapshot = false;
        volume.eligible = mapper.dmVerifySnapshotVolume(volume.guid, isSnapshot).ok() && !isSnapshot;
    }
    return {};
}

}  // namespace zar
