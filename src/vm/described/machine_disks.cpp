// The files of a machine's disks, and what keeps them from being backed up.
#include <algorithm>

#include "base/codes.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "disks/vhdx/codes.h"
#include "disks/vhdx/virtual_disks.h"
#include "vm/described/codes.h"
#include "vm/described/folder_host.h"
#include "vm/described/hyperv_api.h"

namespace zar {
namespace {

// 2,199,023,255,552 bytes; a disk of exactly this size still passes.
constexpr std::uint64_t largestDisk = std::uint64_t{2} << 40;

// What was read before a failure matters: with rc::ioFailure, files already in the chain mean that
// a parent is at fault, while an empty chain means that the file itself is taken for no VHDX.
Rc judge(Rc read, const std::vector<VirtualDiskDetails>& chain) {
    if (read == rc::notFound || (read.ok() && chain.empty())) return rc::diskFileMissing;
    if (read.failed() && read != rc::readFailed) {
        if (!chain.empty()) return rc::parentDiskMissing;  // or it comes back to itself
        return read == rc::ioFailure ? rc::notVhdx : read;
    }
    for (const VirtualDiskDetails& file : chain) {
        if (file.format != VirtualDiskFormat::vhdx) return rc::notVhdx;
        if (file.isDifferencing && !file.parentFound) return rc::parentDiskMissing;
    }
    return chain.back().virtualSize > largestDisk ? rc::diskAbove2TB : rc::success;
}

}  // namespace

// Storage of another kind is no failure; it leaves the paths as they are.
Rc HyperVApi::ReadStorageSettings(const ManagementObject& settings, std::vector<std::u16string>& paths) {
    std::u16string type;
    if (const Rc rc = WMIProperty::GetProperty(settings, u"ResourceSubType", type); rc.failed()) return rc;
    return StriCmp(type, virtualDiskType) == 0 ? WMIProperty::GetProperty(settings, u"HostResource", paths)
                                               : rc::success;
}

// Reads two lists of disks, from the current settings and from the newest recovery snapshot, and
// lets readDisk() compare them. A failed query ends it, but an unfit disk does not: the loop goes
// on so that each disk is recorded, and FatalErrors keeps the last failure.
Rc HyperVApi::GetBackupDisks(WMIVM& machine, ClusterPlaces& places) {
    machine.VirtualDisks.clear();
    ManagementRef snapshot;
    if (const Rc rc = GetMostRecentRecoverySnapshot(machine, snapshot); rc.failed()) return rc;
    // The search has then fallen back on the current settings, so there is no backup to build on.
    if (IsRecoverySnapshotCurrentSettings(machine, *snapshot)) machine.BacktoFullRC = rc::neverBackedUp;

    const auto disksOf = [&](const std::u16string& settingsPath, std::vector<std::u16string>& paths) {
        std::vector<ManagementRef> storage;
        Rc rc = AssociationQuery(settingsPath, u"Msvm_VirtualSystemSettingDataComponent",
                                 u"Msvm_StorageAllocationSettingData", storage);
        // After the first failure the rest is passed over and that failure is returned.
        for (const ManagementRef& each : storage)
            if (rc.ok()) rc = ReadStorageSettings(*each, paths);
        return rc;
    };
    std::vector<std::u16string> paths, atLastBackup;
    if (const Rc rc = disksOf(machine.WMISettingsPath, paths); rc.failed()) return rc;
    if (const Rc rc = disksOf(snapshot->path, atLastBackup); rc.failed()) return rc;
    for (const std::u16string& path : paths) {
        const Rc unfit = readDisk(path, machine, places, atLastBackup);
        if (unfit.failed()) machine.FatalErrors = unfit;
    }
    return {};
}

// Adds one entry to places and one to VirtualDisks in each call, also for an unfit disk, so that
// the two grow in step.
Rc HyperVApi::readDisk(const std::u16string& path, WMIVM& machine, ClusterPlaces& places,
                       const std::vector<std::u16string>& atLastBackup) {
    std::vector<VirtualDiskDetails> chain;
    const Rc unfit = judge(fsGetVirtualDiskChain(path, chain), chain);
    if (unfit.failed()) ZAR_TRACE(TR_WMI, "disk %s of '%s': rc = %d\n", path, machine.vssCaption, unfit);
    places.push_back(IsPathOnCluster(path));

    HyperVDiskBase disk;
    // The chain runs from the machine's file down to the one without a parent, so its last file is
    // the root. If nothing could be read, the path itself stands for the disk.
    disk.rootPath = chain.empty() ? path : chain.back().path;
    disk.storageType = chain.empty() ? 0 : static_cast<std::uint32_t>(chain.back().format);
    if (chain.empty()) disk.subDisks.push_back({.bFull = true, .path = path});
    for (auto file = chain.rbegin(); file != chain.rend(); ++file)
        disk.subDisks.push_back({.virtualSize = file->virtualSize,
                                 .physicalSize = file->physicalSize,
                                 .bFull = true,
                                 .bDifferencing = file->isDifferencing,
                                 .path = file->path});
    // What came on top since then.
    for (auto file = disk.subDisks.rbegin(); file != disk.subDisks.rend(); ++file) {
        // For root, a and b, with a in use at the last backup, b is marked and the walk stops at
        // a. If no file matches, all of them are marked.
        if (std::ranges::any_of(atLastBackup, [&](const auto& old) { return StriCmp(old, file->path) == 0; }))
            break;
        file->bIncremental = true;
    }
    machine.VirtualDisks.push_back(std::move(disk));
    return unfit;
}

// A query that fails without a result gives false, and a resource without a readable type does not
// count.
bool HyperVApi::IsVMHavePRDVMDisk(const WMIVM& machine) {
    std::vector<ManagementRef> resources;
    static_cast<void>(AssociationQuery(machine.WMISettingsPath, u"Msvm_VirtualSystemSettingDataComponent",
                                       u"Msvm_ResourceAllocationSettingData", resources));
    return std::ranges::any_of(resources, [](const ManagementRef& resource) {
        std::u16string type;
        return WMIProperty::GetProperty(*resource, u"ResourceSubType", type).ok() &&
               StriCmp(type, physicalDiskType) == 0;
    });
}

}  // namespace zar
