#include "vm/tables/chain_queries.h"

#include "base/text/format.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "vm/mover/server_groups.h"
#include "vm/mover/vapp_info.h"
#include "vm/tables/codes.h"

namespace zar {
namespace {

constexpr std::u16string_view memberMark = u"\\::";

}  // namespace

Rc vmGetSnapshotsForFull(vmAPISendData& api, std::u16string_view vmName, std::u16string_view fs,
                         const SnapshotsWanted& wanted, std::vector<vmQueryEntry>& snapshots) {
    std::vector<vmQueryEntry> members;
    if (Rc rc = vmMembersOf(api, fs, wanted.leader, members); rc.failed()) return rc;
    const std::u16string full = std::u16string(fullLeaderHl) + u'\\' + std::u16string(vmName);
    const std::u16string incr = std::u16string(incrLeaderHl) + u'\\' + std::u16string(vmName);
    for (vmQueryEntry& member : members) {
        if (member.hl == incrLeaderHl && wanted.withIncrementals) {
            std::vector<vmQueryEntry> later;
            if (Rc rc = vmMembersOf(api, fs, member.objId, later); rc.failed()) return rc;
            for (vmQueryEntry& snapshot : later)
                if (snapshot.hl == incr && (wanted.latest.empty() || snapshot.ll <= wanted.latest))
                    snapshots.push_back(std::move(snapshot));
        } else if (member.hl == full) {
            snapshots.push_back(std::move(member));
        }
    }
    ZAR_TRACE(TR_VMBACK, "vmGetSnapshotsForFull(): %zu snapshots\n", snapshots.size());
    return rc::success;
}

Rc lastDiskInfo(vmBackupData_t& backup, std::uint32_t disk, std::optional<VmDiskInfo>& info) {
    info.reset();
    if (backup.previous.snapshotName.empty()) return rc::success;
    const VmObjectName name{backup.fsName,
                            formatText(u"\\%s\\%s", backup.vmName, backup.previous.snapshotName),
                            u'\\' + diskName(disk)};
    std::vector<vmQueryEntry> found;
    Rc rc = backup.api.queryAll({.name = name, .objState = 1}, found);
    if (rc.failed() || found.empty()) return rc;
    return vmGetObjInfoDisk(found.back().objInfo, info.emplace());
}

Rc geometryOf(const VmDiskInfo& info, DiskGeometry& geometry) {
    geometry = {info.blockSize, info.blocksPerMblk};
    return geometry.usable() ? rc::success : rc::tablesDamaged;
}

DiskGeometry geometryOfNewDisk(std::uint64_t capacity) {
    const std::uint32_t blockSize = VmCalcBlockSize();
    return {blockSize, VmCalcBlocksPerMBLK(capacity, blockSize)};
}

bool hasOutgrown(std::uint64_t capacity, const DiskGeometry& geometry, MegablockNames names) {
    std::uint64_t most = megablocksOf(names) * geometry.blocksPerMegablock * geometry.blockSize;
    const auto gigabytes =
        static_cast<std::uint64_t>(testFlagNumber(TEST_VMBACKUP_MBLK_CONVERT_FULL_THRESHOLD));
    if (testFlag(TEST_VMBACKUP_MBLK_CONVERT_FULL_THRESHOLD) && gigabytes != 0 &&
        names == MegablockNames::fourDigits &&
        geometry.blocksPerMegablock == DiskGeometry().blocksPerMegablock)
        most = gigabytes << 30;
    return capacity > most;
}

VappMembers vmVddkCreateListVMRefsPairs(std::vector<vmQueryEntry> objects) {
    VappMembers members;
    for (vmQueryEntry& object : objects) {
        if (!object.hl.starts_with(memberMark)) continue;
        VappMember& member = members.byName[object.hl];
        if (object.ll.starts_with(u"\\SNAPSHOT")) {
            if (!object.objInfo.empty()) members.totalSize += CVMRefObjInfo(object.objInfo).getIncSize();
            ++members.count;
            member.snapshot = std::move(object);
        } else {
            member.reference = std::move(object);
        }
    }
    return members;
}

Rc vmVddkFindVAppGLMemberVMs(vmAPISendData& api, std::u16string_view fs, std::uint64_t leader,
                             std::map<std::uint64_t, std::vector<vmQueryEntry>>& members) {
    const std::u16string_view vapp = fs.substr(fs.rfind(u':') + 1);
    const VmObjectName name{std::u16string(fs), formatText(u"\\::%s::*", vapp), {}};
    std::vector<vmQueryEntry> found;
    if (Rc rc = api.queryAll({.type = apiQuery::groupMembers, .name = name, .leader = leader}, found);
        rc.failed())
        return rc;
    for (vmQueryEntry& member : found) members[member.groupLeaderObjId].push_back(std::move(member));
    return rc::success;
}

std::optional<VappMemberInfo> vmVddkGetVMRefObjInfoData(const VappMember& member) {
    const std::size_t at = member.snapshot.hl.rfind(u"::");
    if (at == std::u16string::npos || member.snapshot.ll.empty()) return std::nullopt;
    VappMemberInfo info{member.snapshot.hl.substr(at + 2), member.snapshot.ll.substr(1), {}};
    if (!member.reference.objInfo.empty()) info.size = CVMRefObjInfo(member.reference.objInfo).getSize();
    return info;
}

}  // namespace zar
