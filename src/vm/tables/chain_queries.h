// What the server has of a machine's chain of backups, down to the objects of each disk.
#pragma once

#include <map>
#include <optional>
#include <string_view>
#include <vector>

#include "vm/mover/backup_context.h"
#include "vm/mover/data_mover.h"
#include "vm/mover/object_info.h"
#include "vm/tables/disk_units.h"
#include "vm/tables/object_names.h"

namespace zar {

// Appends the snapshots that make up a full backup; with all later ones, or up to a name, when it has
// periodic incremental ones.
struct SnapshotsWanted {
    std::uint64_t leader = 0;  // of the full backup
    bool withIncrementals = false;
    std::u16string_view latest = {};  // the low-level name of the last one wanted; empty: all
};
Rc vmGetSnapshotsForFull(vmAPISendData& api, std::u16string_view vmName, std::u16string_view fs,
                         const SnapshotsWanted& wanted, std::vector<vmQueryEntry>& snapshots);

// What the last backup says of a disk. None: it had no such disk.
Rc lastDiskInfo(vmBackupData_t& backup, std::uint32_t disk, std::optional<VmDiskInfo>& info);

// As the last backup has cut the disk. rc::tablesDamaged for numbers that can't be.
Rc geometryOf(const VmDiskInfo& info, DiskGeometry& geometry);
DiskGeometry geometryOfNewDisk(std::uint64_t capacity);  // in bytes

// Whether a disk has outgrown its chain: there are no names for more megablocks. Bytes.
bool hasOutgrown(std::uint64_t capacity, const DiskGeometry& geometry, MegablockNames names);

// --- Machines that are backed up as one ---

struct VappMember {
    vmQueryEntry snapshot, reference;
};
struct VappMembers {
    std::map<std::u16string, VappMember> byName;  // high-level
    std::size_t count = 0;
    std::uint64_t totalSize = 0;  // of their incremental backups
};
VappMembers vmVddkCreateListVMRefsPairs(std::vector<vmQueryEntry> objects);

// By the leader of their group.
Rc vmVddkFindVAppGLMemberVMs(vmAPISendData& api, std::u16string_view fs, std::uint64_t leader,
                             std::map<std::uint64_t, std::vector<vmQueryEntry>>& members);

struct VappMemberInfo {
    std::u16string vmName, snapshotName;
    std::optional<std::uint64_t> size;
};
// Nothing for an object that is no member's.
std::optional<VappMemberInfo> vmVddkGetVMRefObjInfoData(const VappMember& member);

}  // namespace zar
