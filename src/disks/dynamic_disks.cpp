#include "disks/dynamic_disks.h"

#include <algorithm>

#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "disks/codes.h"

namespace zar {

Rc WindowsVDSInterface::failed(const VdsDisk& disk, Rc rc) {
    ZAR_TRACE(TR_VMRESTFILE, "WindowsVDSInterface: disk \"%s\" failed, rc = %d\n", disk.name, rc);
    objectName_ = disk.name;
    return rc;
}

// Offline, with these flags and no others.
std::vector<VdsPack> WindowsVDSInterface::ourPacks(std::uint32_t flags) {
    std::vector<VdsPack> packs = service_.packs();
    std::erase_if(packs, [&](const VdsPack& pack) {
        return pack.isOnline || pack.flags != flags || pack.disks.empty() ||
               !std::ranges::all_of(pack.disks, [this](const VdsDisk& disk) { return isOurs(disk); });
    });
    return packs;
}

bool WindowsVDSInterface::looksLikeAnother(const VdsDisk& disk) {
    const std::vector<VdsPack> packs = service_.packs();
    return disk.isDynamic && std::ranges::any_of(packs, [&](const VdsPack& pack) {
               return std::ranges::any_of(pack.disks, [&](const VdsDisk& other) {
                   return !isOurs(other) && other.isDynamic && other.signature == disk.signature;
               });
           });
}

Rc WindowsVDSInterface::ChangeDiskStatus(const VdsDisk& disk, VdsDiskStatus wanted) {
    if (disk.collides && disk.isDynamic) return failed(disk, rc::duplicateDisk);
    if (disk.status == wanted) return {};
    const Rc rc = service_.setStatus(disk, wanted);
    return rc.failed() ? failed(disk, rc::mapperCallFailed) : rc;
}

Rc WindowsVDSInterface::SetDiskReadWrite(const VdsDisk& disk) {
    if (!disk.isReadOnly) return {};
    const Rc rc = service_.makeWritable(disk);
    return rc.failed() ? failed(disk, rc::mapperCallFailed) : rc;
}

Rc WindowsVDSInterface::online(const VdsDisk& disk) {
    const Rc rc = ChangeDiskStatus(disk, VdsDiskStatus::online);
    return rc.ok() ? SetDiskReadWrite(disk) : rc;
}

// That its disks are online makes such a pack whole again.
Rc WindowsVDSInterface::FindCorruptedPacksAndSetDisksOnline() {
    for (const VdsPack& pack : ourPacks(packFlag::corrupted))
        for (const VdsDisk& disk : pack.disks) {
            if (looksLikeAnother(disk)) return failed(disk, rc::duplicateDisk);
            if (const Rc rc = online(disk); rc.failed()) return rc;
        }
    return {};
}

Rc WindowsVDSInterface::FindForeignPacksAndMigrateDisks() {
    for (const VdsPack& pack : ourPacks(packFlag::foreign)) {
        if (testFlag(TEST_VMFLR_DISABLE_RAID_SUPPORT) && pack.hasRaid)
            return failed(pack.disks.front(), rc::raidVolume);
        const std::vector<VdsPack> packs = service_.packs();
        const auto usable = std::ranges::find_if(packs, [](const VdsPack& other) {
            return other.isOnline && other.flags == 0 && !other.name.empty();
        });
        std::string target;
        if (usable != packs.end())
            target = usable->id;
        else if (service_.createPack(target).failed())
            return failed(pack.disks.front(), rc::mapperCallFailed);
        for (const VdsDisk& disk : pack.disks)
            if (const Rc rc = online(disk); rc.failed()) return rc;
        if (service_.migrateDisks(pack, target).failed())
            return failed(pack.disks.front(), rc::mapperCallFailed);
    }
    return {};
}

Rc WindowsVDSInterface::RemoveMissingDisks() {
    for (const VdsPack& pack : service_.packs()) {
        if (!pack.isOnline || pack.flags != 0 || pack.name.empty()) continue;
        for (const VdsDisk& disk : pack.disks)
            if (isOurs(disk) && disk.status == VdsDiskStatus::missing &&
                service_.removeMissing(pack, disk).failed())
                return failed(disk, rc::mapperCallFailed);
    }
    return {};
}

Rc WindowsVDSInterface::bringOnline() {
    if (const Rc rc = FindCorruptedPacksAndSetDisksOnline(); rc.failed()) return rc;
    if (const Rc rc = FindForeignPacksAndMigrateDisks(); rc.failed()) return rc;
    for (const VdsPack& pack : service_.packs())
        for (const VdsDisk& disk : pack.disks) {
            if (!isOurs(disk)) continue;
            if (looksLikeAnother(disk)) return failed(disk, rc::duplicateDisk);
            if (const Rc rc = online(disk); rc.failed()) return rc;
        }
    return {};
}

}  // namespace zar
