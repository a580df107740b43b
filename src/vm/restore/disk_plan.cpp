#include "vm/restore/disk_plan.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "vm/mover/server_groups.h"
#include "vm/restore/codes.h"
#include "vm/restore/disk_groups.h"
#include "vm/restore/extent_lists.h"
#include "vm/tables/job_objects.h"
#include "vm/tables/lookup_table.h"
#include "vm/tables/object_names.h"

namespace zar {
namespace {

using DataKey = std::pair<Megablock, JobNumber>;

// Collects what one disk has at the server, and then what its tables say.
class Planner {
public:
    Planner(vmAPISendData& api, const DiskRestoreData& disk) : api_(api), disk_(disk) {
        geometry_.blockSize = disk.diskObjInfo.blockSize;
        geometry_.blocksPerMegablock = disk.diskObjInfo.blocksPerMblk;
    }

    Rc plan(const BackupContents& backup) {
        if (!geometry_.usable()) return rc::backupIncomplete;
        if (const Rc rc = findObjects(backup); rc.failed()) return rc;
        for (const auto& [megablock, table] : tables_)
            if (const Rc rc = readTable(megablock, table.second); rc.failed()) return rc;
        return {};
    }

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
        std::erase_if(tables_, [](const auto& table) { return !table.second.second; });
        return objects.hasTablesForAllData() ? Rc() : rc::backupIncomplete;
    }

    Rc readTable(Megablock megablock, std::uint64_t id) {
        std::vector<std::uint8_t> bytes;
        if (const Rc rc = readObject(api_, id, bytes); rc.failed()) return rc;
        LookupTable table(megablock, geometry_);
        if (const Rc rc = table.take(std::move(bytes)); rc.failed()) return rc;
        const std::uint64_t end = disk_.diskObjInfo.capacity / diskSectorSize,
                            size = geometry_.sectorsPerBlock();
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
            if (found == data.end()) return rc::backupIncomplete;
            DataObject* const object = &found->second;
            const std::uint64_t count = std::min(size, end - start), offset = place->sector * diskSectorSize;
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
    for (DataObject& object : all) {
        if (object.extents.empty()) continue;
        for (const vmDatExtent& extent : object.extents) bytes_ += extent.numSectors * diskSectorSize;
        objects_.push_back(std::move(object));
    }
    std::ranges::sort(objects_, {}, &DataObject::restoreOrder);
    return {};
}

}  // namespace zar
