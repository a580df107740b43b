/*
 * Finds the groups of objects from which one disk is put together, as a list of leader ids in the
 * order of their snapshots. vmFindDiskGroups settles for the backup's own group when the backup
 * isn't incremental or when isWhole finds no table missing. Otherwise findFull looks up the full
 * backup, and the snapshots that belong to it are walked up to the backup's own.
 */
#include "vm/restore/disk_groups.h"

#include <algorithm>
#include <set>

#include "vm/mover/server_groups.h"
#include "vm/restore/codes.h"
#include "vm/tables/chain_queries.h"
#include "vm/tables/job_objects.h"
#include "vm/tables/megablock_bitmap.h"
#include "vm/tables/object_names.h"

namespace zar {
namespace {

// Whether the group has each table that its bitmap names.
Rc isWhole(vmAPISendData& api, const BackupContents& backup, std::uint64_t leader, bool& whole) {
    // Compares two views of the group: the tables present, by megablock and job, and those that
    // the newest bitmap lists.
    std::vector<vmQueryEntry> members;
    if (const Rc rc = vmMembersOf(api, backup.fs, leader, members); rc.failed()) return rc;
    JobObjects objects;
    for (const vmQueryEntry& member : members)
        if (const Rc rc = objects.add(member.hl, member.ll, member.objId); rc.failed()) return rc;
    std::set<std::pair<Megablock, JobNumber>> tables;
    const JobObject* bitmap = nullptr;
    for (const JobObject& object : objects.all()) {
        if (object.kind == JobObject::Kind::control) tables.insert({object.megablock, object.job});
        if (object.kind == JobObject::Kind::bitmap && (!bitmap || bitmap->job < object.job)) bitmap = &object;
    }
    whole = true;
    if (!bitmap) return {};  // there is nothing to go by: what is missing is told later
    std::vector<std::uint8_t> bytes;
    if (const Rc rc = readObject(api, bitmap->id, bytes); rc.failed()) return rc;
    MegablockBitmap named;
    // A bitmap that can't be taken apart is handled like a missing one: `whole` stays true and the
    // caller keeps to the one group.
    if (named.take(bytes, bitmap->job).failed()) return {};
    whole = std::ranges::all_of(named.controlFiles(), [&](const ControlFile& file) {
        return tables.contains({file.megablock, file.job});
    });
    return {};
}

// The full backup that a periodic incremental one belongs to; 0 when it is gone.
Rc findFull(vmAPISendData& api, const BackupContents& backup, std::uint64_t& full) {
    std::vector<vmQueryEntry> versions, members;
    const VmObjectName name = vmLeaderName(backup.fs, fullLeaderHl, backup.vmName);
    if (const Rc rc = api.queryAll({.name = name}, versions); rc.failed()) return rc;
    for (const vmQueryEntry& version : versions) {
        if (const Rc rc = vmMembersOf(api, backup.fs, version.objId, members); rc.failed()) return rc;
        // `full` is written only on a match, so the caller must set it to 0 beforehand; if several
        // versions hold the leader, the last one counts.
        if (std::ranges::find(members, backup.leader, &vmQueryEntry::objId) != members.end())
            full = version.objId;
    }
    return {};
}

}  // namespace

Rc vmFindDiskGroups(vmAPISendData& api, const BackupContents& backup, const DiskRestoreData& disk,
                    std::vector<std::uint64_t>& leaders) {
    leaders = {disk.diskObjId};
    if (backup.info.backupType != VmInfoBackupType::incr) return {};
    bool whole = false;
    // Extent lists have no such check, so `whole` stays false and an incremental backup goes on to
    // the chain.
    if (backup.info.dataFormat != extentLists)
        if (const Rc rc = isWhole(api, backup, disk.diskObjId, whole); rc.failed() || whole) return rc;
    std::uint64_t full = 0;
    if (const Rc rc = findFull(api, backup, full); rc.failed()) return rc;
    if (full == 0) return rc::backupIncomplete;
    std::vector<vmQueryEntry> snapshots, members;
    if (const Rc rc = vmGetSnapshotsForFull(api, backup.vmName, backup.fs,
                                            {.leader = full, .withIncrementals = true}, snapshots);
        rc.failed())
        return rc;
    // The walk below goes by position, and the names alone decide the order.
    std::ranges::sort(snapshots, {}, &vmQueryEntry::ll);
    const auto own = std::ranges::find(snapshots, backup.snapshot, &vmQueryEntry::objId);
    if (own == snapshots.end()) return rc::backupIncomplete;
    leaders.clear();
    const std::u16string name = u'\\' + diskName(disk.diskNumber);
    // Up to and including the backup's own snapshot: with four snapshots and its own the third,
    // the first three are asked and the fourth is left out.
    for (auto snapshot = snapshots.begin(); snapshot <= own; ++snapshot) {
        if (const Rc rc = vmMembersOf(api, backup.fs, snapshot->objId, members); rc.failed()) return rc;
        for (const vmQueryEntry& member : members) {
            VmDiskInfo info;
            // Another disk had the number before.
            if (!member.isGroupLeader && member.ll == name && vmGetObjInfoDisk(member.objInfo, info).ok() &&
                info.uuid != disk.diskObjInfo.uuid)
                leaders.clear();
        }
        // `name` begins with a backslash, so only a whole last part of the path matches.
        for (const vmQueryEntry& member : members)
            if (member.isGroupLeader && member.hl.ends_with(name)) leaders.push_back(member.objId);
    }
    return {};
}

}  // namespace zar
