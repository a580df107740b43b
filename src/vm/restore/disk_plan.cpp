/*
 * Works out, for one disk of a backup, which data objects are needed and which sectors each of
 * them fills. DiskPlan::read takes one of two paths by the backup's data format:
 * VmGetNDFExtentInfo reads lists of extents, while Planner reads one lookup table for each
 * megablock. Both start from the groups that vmFindDiskGroups names and end in DataObjects. From
 * these, read drops the ones without extents, adds up the bytes and sorts the rest by restore
 * order.
 */
#include "vm/restore/disk_plan.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <ranges>
#include <set>
#include <utility>

#include "base/text/bytes.h"
#include "vm/model/disk_reader.h"
#include "vm/mover/server_groups.h"
#include "vm/restore/codes.h"
#include "vm/tables/chain_queries.h"
#include "vm/tables/lookup_table.h"
#include "vm/tables/megablock_bitmap.h"
#include "vm/tables/object_names.h"

namespace zar {
namespace {

using DataKey = std::pair<Megablock, JobNumber>;

// Collects what one disk has at the server, and then what its tables say.
class Planner {
public:
    Planner(vmAPISendData& api, const DiskRestoreData& disk) : api_(api), disk_(disk) {}

    // The steps build on each other: the geometry decides how a table is read, and findObjects
    // must have filled `data` before readTable looks up jobs in it.
    Rc plan(const BackupContents& backup) {
        if (geometryOf(disk_.diskObjInfo, geometry_).failed()) return rc::backupIncomplete;
        if (const Rc rc = findObjects(backup); rc.failed()) return rc;
        for (const auto& [megablock, table] : tables_)
            if (const Rc rc = readTable(megablock, table.second); rc.failed()) return rc;
        return {};
    }

    // Filled in two rounds: findObjects enters each data object without extents, and readTable
    // adds them. An object that no table refers to keeps none and is dropped by DiskPlan::read.
    std::map<DataKey, DataObject> data;

private:
    Rc findObjects(const BackupContents& backup) {
        std::vector<std::uint64_t> groups;
        if (const Rc rc = vmFindDiskGroups(api_, backup, disk_, groups); rc.failed()) return rc;
        std::vector<vmQueryEntry> members;
        for (const std::uint64_t group : groups) {
            std::vector<vmQueryEntry> its;
            if (const Rc rc = vmMembersOf(api_, backup.fs, group, its); rc.failed()) return rc;
            std::ranges::move(its, std::back_inserter(members));
        }
        JobObjects objects;
        // Points into `members`, which must not grow from here on.
        std::map<std::uint64_t, const vmQueryEntry*> byId;
        for (const vmQueryEntry& member : members) {
            if (const Rc rc = objects.add(member.hl, member.ll, member.objId); rc.failed()) return rc;
            byId[member.objId] = &member;
        }
        for (const JobObject& object : objects.sorted()) {
            if (object.kind == JobObject::Kind::data)
                data[{object.megablock, object.job}] = {object.id, byId[object.id]->restoreOrder, {}};
            // The newest table of a megablock tells all of it.
            if (auto& table = tables_[object.megablock];
                object.kind == JobObject::Kind::control && object.job >= table.first)
                table = {object.job, object.id};
        }
        // The lookup in the loop makes an entry for the megablock of each object, be it data or
        // bitmap. Those that got no table still have id 0 and must go before plan reads them.
        std::erase_if(tables_, [](const auto& table) { return !table.second.second; });
        return objects.hasTablesForAllData() ? Rc() : rc::backupIncomplete;
    }

    // Turns the table of one megablock into extents, block by block in disk order, joining
    // neighbours that also lie side by side in the same data object.
    Rc readTable(Megablock megablock, std::uint64_t id) {
        std::vector<std::uint8_t> bytes;
        if (const Rc rc = readObject(api_, id, bytes); rc.failed()) return rc;
        LookupTable table(megablock, geometry_);
        if (const Rc rc = table.take(std::move(bytes)); rc.failed()) return rc;
        const std::uint64_t end = disk_.diskObjInfo.capacity / diskSectorSize,
                            size = geometry_.sectorsPerBlock();
        // The object that held the block just before. Only then does a matching offset mean that
        // the two also meet on the disk; after a gap or another object a new extent has to begin.
        DataObject* last = nullptr;
        for (std::uint32_t i = 0; i < geometry_.blocksPerMegablock; ++i) {
            const std::uint64_t start = geometry_.startOf(geometry_.firstBlock(megablock) + Block(i));
            if (start >= end) break;
            const std::optional<BlockPlace> place = table.at(i);
            if (!place) {
                last = nullptr;
                continue;
            }
            const auto found = data.find({megablock, place->job});
            // The table points to a job whose data isn't in the groups found; going on would leave
            // a hole unnoticed.
            if (found == data.end()) return rc::backupIncomplete;
            DataObject* const object = &found->second;
            // The last block is cut at the disk's end: with 1000 sectors and blocks of 128, block
            // 7 starts at 896 and counts 104.
            const std::uint64_t count = std::min(size, end - start), offset = place->sector * diskSectorSize;
            // With blocks of 128 sectors, neighbours at sectors 0 and 128 of one object give a
            // single extent of 256; at 0 and 512 they give two.
            if (vmDatExtent* const extent = object->extents.empty() ? nullptr : &object->extents.back();
                last == object && extent->offsetInDatFile + extent->numSectors * diskSectorSize == offset)
                extent->numSectors += count;
            else
                object->extents.push_back({start, count, offset});
            last = object;
        }
        return {};
    }

    vmAPISendData& api_;
    const DiskRestoreData& disk_;
    DiskGeometry geometry_;
    std::map<Megablock, std::pair<JobNumber, std::uint64_t>> tables_;
};

// --- Groups ---

// Whether the group has each table that its bitmap names.
Rc isWhole(vmAPISendData& api, const BackupContents& backup, std::uint64_t leader, bool& whole) {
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
    if (named.take(bytes, bitmap->job).failed()) return {};
    // One absent table is enough: if the bitmap names megablock 4 of job 7 and the group has
    // megablock 4 of job 6 only, `whole` becomes false.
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
        // Membership of the backup's leader is the link between the two; a version without it
        // leaves `full` as it was.
        if (std::ranges::find(members, backup.leader, &vmQueryEntry::objId) != members.end())
            full = version.objId;
    }
    return {};
}

// --- Lists of extents ---

// The sectors that later backups have brought already.
class Covered {
public:
    // Hands on the parts of an extent that are not, and covers it.
    void add(const vmExtent& extent, auto&& take) {
        // `at` is the next sector not yet dealt with. With 10 to 20 and 30 to 40 covered, adding
        // 15 to 35 starts at the first range, moves `at` to 20, hands on 20 to 30, and leaves one
        // range from 10 to 40.
        std::uint64_t at = extent.start;
        const std::uint64_t end = extent.end();
        auto next = ranges_.upper_bound(at);
        if (next != ranges_.begin() && std::prev(next)->second >= at) --next;
        std::uint64_t first = at, last = end;
        // `<=` also takes in a range that begins right at `end`, so that neighbours merge instead
        // of piling up.
        while (next != ranges_.end() && next->first <= end) {
            if (next->first > at) take(vmExtent{at, next->first - at});
            at = std::max(at, next->second);
            first = std::min(first, next->first);
            last = std::max(last, next->second);
            next = ranges_.erase(next);
        }
        if (at < end) take(vmExtent{at, end - at});
        ranges_[first] = last;
    }

private:
    // Disjoint, with the end exclusive; the search in `add` looks back one range only and relies
    // on that.
    std::map<std::uint64_t, std::uint64_t> ranges_;  // from, to
};

// The extents lie in the disk's one data object, one behind the other. Numbers have their high byte first:
//
//   0   2      0xEDDE                 7   4   extents
//   2   1      version: 1             11  4   512
//   3   4      length of all          15  1   0
//   16  16 n   for each: 8 first sector, 8 sectors
bool readList(ByteView file, std::uint64_t sectors, std::vector<vmExtent>& extents) {
    constexpr std::size_t record = 16;
    constexpr std::uint16_t mark = 0xEDDE;
    if (file.size() < record || ByteReader(file).u16() != mark) return false;
    // 64 bits wide, so that (count + 1) * record can't wrap even for the largest count a file can
    // name. Two extents make 48 bytes.
    const std::uint64_t count = ByteReader(file.subspan(7)).u32();
    if (file.size() != (count + 1) * record) return false;
    ByteReader in(file.subspan(record));
    for (std::uint64_t i = 0; i < count; ++i) {
        const std::uint64_t start = in.u64(), length = in.u64();
        // The length is tested first, so `sectors - length` can't wrap below zero: on 1000 sectors
        // a length of 200 allows starts up to 800.
        if (length > sectors || start > sectors - length) return false;
        extents.push_back({start, length});
    }
    return true;
}

}  // namespace

Rc DiskPlan::read(vmAPISendData& api, const BackupContents& backup, const DiskRestoreData& disk) {
    if (!disk.diskObjId) return rc::backupIncomplete;
    std::vector<DataObject> all;
    if (backup.info.dataFormat == extentLists) {
        if (const Rc rc = VmGetNDFExtentInfo(api, backup, disk, all); rc.failed()) return rc;
    } else {
        Planner planner(api, disk);
        if (const Rc rc = planner.plan(backup); rc.failed()) return rc;
        for (auto& [key, object] : planner.data) all.push_back(std::move(object));
    }
    // Adds to `bytes_` and `objects_` without resetting them, so a plan takes one disk.
    for (DataObject& object : all) {
        if (object.extents.empty()) continue;
        for (const vmDatExtent& extent : object.extents) bytes_ += extent.numSectors * diskSectorSize;
        objects_.push_back(std::move(object));
    }
    // The five numbers compare from left to right, so {1, 0, 0, 0, 9} comes before {1, 0, 0, 1,
    // 0}.
    std::ranges::sort(objects_, {}, &DataObject::restoreOrder);
    return {};
}

Rc vmFindDiskGroups(vmAPISendData& api, const BackupContents& backup, const DiskRestoreData& disk,
                    std::vector<std::uint64_t>& leaders) {
    // The answer for a backup that needs no others; the list is emptied further down once the
    // chain is known.
    leaders = {disk.diskObjId};
    if (backup.info.backupType != VmInfoBackupType::incr) return {};
    bool whole = false;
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
    std::ranges::sort(snapshots, {}, &vmQueryEntry::ll);
    const auto own = std::ranges::find(snapshots, backup.snapshot, &vmQueryEntry::objId);
    if (own == snapshots.end()) return rc::backupIncomplete;
    leaders.clear();
    const std::u16string name = u'\\' + diskName(disk.diskNumber);
    for (auto snapshot = snapshots.begin(); snapshot <= own; ++snapshot) {
        if (const Rc rc = vmMembersOf(api, backup.fs, snapshot->objId, members); rc.failed()) return rc;
        for (const vmQueryEntry& member : members) {
            VmDiskInfo info;
            // Another disk had the number before.
            if (!member.isGroupLeader && member.ll == name && vmGetObjInfoDisk(member.objInfo, info).ok() &&
                info.uuid != disk.diskObjInfo.uuid)
                leaders.clear();
        }
        for (const vmQueryEntry& member : members)
            if (member.isGroupLeader && member.hl.ends_with(name)) leaders.push_back(member.objId);
    }
    return {};
}

Rc VmGetNDFExtentInfo(vmAPISendData& api, const BackupContents& backup, const DiskRestoreData& disk,
                      std::vector<DataObject>& objects) {
    std::vector<std::uint64_t> groups;
    if (const Rc rc = vmFindDiskGroups(api, backup, disk, groups); rc.failed()) return rc;
    const std::uint64_t sectors = disk.diskObjInfo.capacity / diskSectorSize;
    Covered covered;
    // From the last group back to the first: `covered` lets through only sectors that no group
    // handled before has supplied, so the later backup wins.
    for (const std::uint64_t group : groups | std::views::reverse) {
        std::vector<vmQueryEntry> members;
        if (const Rc rc = vmMembersOf(api, backup.fs, group, members); rc.failed()) return rc;
        const vmQueryEntry *data = nullptr, *list = nullptr;
        for (const vmQueryEntry& member : members) {
            if (member.ll.ends_with(u".NCTL")) list = &member;
            // A bitmap also ends in .DAT and would otherwise pass for the data.
            if (member.ll.ends_with(u".DAT") && !member.ll.ends_with(u"BITMAP.DAT")) data = &member;
        }
        if (!list && !data) continue;  // nothing had changed
        std::vector<std::uint8_t> bytes;
        std::vector<vmExtent> extents;
        if (!list || !data) return rc::backupIncomplete;
        if (const Rc rc = readObject(api, list->objId, bytes); rc.failed()) return rc;
        if (!readList(bytes, sectors, extents)) return rc::backupIncomplete;
        DataObject object{data->objId, data->restoreOrder, {}};
        std::uint64_t offset = 0;
        for (const vmExtent& extent : extents) {
            covered.add(extent, [&](const vmExtent& part) {
                object.extents.push_back(
                    {part.start, part.count, offset + (part.start - extent.start) * diskSectorSize});
            });
            // Offsets count the whole extent, covered parts included, since the data file holds
            // them all. If an extent of 50 sectors starts at 100 and only 120 to 150 is needed,
            // that part lies 20 sectors into the extent's data.
            offset += extent.count * diskSectorSize;
        }
        objects.push_back(std::move(object));
    }
    return {};
}

}  // namespace zar
