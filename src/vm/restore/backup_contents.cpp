/*
 * Finds one backup of a virtual machine at the server and gathers what a restore must know of it
 * into a BackupContents. vmGetRestoreDetails chooses the backup, sorts its members into
 * descriptor, firmware and snapshot, and hands the snapshot's id on to findDisks, which builds the
 * list of disks. The other functions stand apart from that path: two checks, and readObject, which
 * fetches a small object whole into memory.
 */
#include "vm/restore/backup_contents.h"

#include <algorithm>

#include "base/messages/messages.h"
#include "vm/mover/backup_queries.h"
#include "vm/mover/server_groups.h"
#include "vm/restore/codes.h"
#include "vm/tables/object_names.h"

namespace zar {
namespace {

constexpr std::size_t largestObject = std::size_t{64} << 20;

Rc findDisks(vmAPISendData& api, BackupContents& contents) {
    std::vector<vmQueryEntry> members;
    if (const Rc rc = vmMembersOf(api, contents.fs, contents.snapshot, members); rc.failed()) return rc;
    for (const vmQueryEntry& member : members) {
        // A disk is there twice: as a directory, and as the leader of its objects.
        const std::u16string& name = member.isGroupLeader ? member.hl : member.ll;
        // Without a backslash rfind gives npos, and npos + 1 wraps to 0, so the whole name is
        // tried. Members whose last part gives no disk number are passed over.
        const std::optional<std::uint32_t> number = VmGetDiskNumber(name.substr(name.rfind(u'\\') + 1));
        if (!number) continue;
        auto disk = std::ranges::find(contents.disks, *number, &DiskRestoreData::diskNumber);
        if (disk == contents.disks.end())
            disk = contents.disks.insert(disk, DiskRestoreData{.diskNumber = *number, .diskObjInfo = {}});
        // Only the leader's id counts; a disk seen just as a directory keeps 0, which
        // DiskPlan::read answers with rc::backupIncomplete.
        if (member.isGroupLeader) disk->diskObjId = member.objId;
        if (!member.objInfo.empty())
            if (const Rc rc = vmGetObjInfoDisk(member.objInfo, disk->diskObjInfo); rc.failed()) return rc;
    }
    return {};
}

}  // namespace

const DiskRestoreData* BackupContents::disk(std::uint32_t number) const {
    const auto found = std::ranges::find(disks, number, &DiskRestoreData::diskNumber);
    return found == disks.end() ? nullptr : &*found;
}

Rc vmGetRestoreDetails(vmAPISendData& api, std::u16string_view vmName, std::optional<dsDate> notLater,
                       BackupContents& contents, std::u16string_view fs) {
    // Cleared before the names are read, so neither `vmName` nor `fs` may be a view into
    // `contents`.
    contents = {};
    contents.fs = fs.empty() ? vmFileSpaceOf(vmName) : std::u16string(fs);
    contents.vmName = vmName;
    std::vector<vmQueryEntry> backups;
    VmBackupsOf query{.fs = contents.fs, .vmName = vmName};
    if (notLater) {
        query.objState = 255;
        query.dateLimit = *notLater;
    }
    if (const Rc rc = vmVddkQueryBackups(api, query, backups); rc.failed()) return rc;
    if (backups.empty()) return rc::nothingFound;
    // No sorting happens here: the choice rests on the query handing over the wanted backup last.
    const vmQueryEntry& backup = backups.back();
    contents.date = vmBackupTime(backup);
    contents.leader = backup.objId;
    if (const Rc rc =
            vmGetObjInfoVM(backup.objInfo, contents.info, backup.hl.find(u"INCR") != backup.hl.npos);
        rc.failed())
        return rc;

    std::vector<vmQueryEntry> members;
    if (const Rc rc = vmMembersOf(api, contents.fs, backup.objId, members); rc.failed()) return rc;
    for (const vmQueryEntry& member : members) {
        // By the ends of the names: a machine may be called "a.ovf".
        if (member.ll.ends_with(u".ovf"))
            contents.configuration = member.objId;
        else if (member.ll.ends_with(u".nvram"))
            contents.firmware = member.objId;
        else if (member.ll.starts_with(u"\\SNAPSHOT_"))
            contents.snapshot = member.objId;
    }
    // Firmware may be missing and then stays 0; without the snapshot's id findDisks would have no
    // group to ask for.
    if (!contents.configuration || !contents.snapshot) return rc::backupIncomplete;
    return findDisks(api, contents);
}

Rc vmRestoreSanityCheck(const BackupContents& backup) {
    constexpr std::uint8_t newest = 5;
    if (backup.info.major <= newest) return {};
    nlPrintf(14071, backup.vmName);
    return rc::notRestorable;
}

Rc vmLiesInFolder(vmAPISendData& api, const std::u16string& fs, bool& isInFolder) {
    isInFolder = false;
    std::vector<vmQueryEntry> found;
    const VmObjectName name{fs, {}, {}};
    if (const Rc rc = api.queryAll({.type = apiQuery::fileSpaces, .name = name}, found); rc.failed())
        return rc;
    // When no entry matches, or its record can't be read, the answer stays false and the call
    // still succeeds.
    for (const vmQueryEntry& entry : found)
        if (VmFsInfo info; entry.hl == fs && vmGetFsInfo(entry.objInfo, info).ok())
            isInFolder = info.hypervisorType == 1;
    return {};
}

static Rc readOnce(vmAPISendData& api, std::uint64_t id, std::vector<std::uint8_t>& bytes) {
    bytes.clear();
    if (const Rc rc = api.initGetData(id); rc.failed()) return rc;
    constexpr std::size_t piece = 65536;
    Rc rc = moreFollows;
    while (rc == moreFollows && bytes.size() <= largestObject) {
        const std::size_t size = bytes.size();
        // The buffer grows by a full piece for getData to write into, then shrinks to what came:
        // 65536 bytes and then 100 leave 65636.
        bytes.resize(size + piece);
        std::uint32_t count = 0;
        rc = api.getData(std::span(bytes).subspan(size), count);
        bytes.resize(size + count);
    }
    // Ends the transfer even after a failed read; the read's own failure then takes precedence
    // over what the ending returns.
    const Rc end = api.termGetDataWithObj();
    if (rc == moreFollows) return rc::backupIncomplete;
    return rc.failed() ? rc : end;
}

Rc readObject(vmAPISendData& api, std::uint64_t id, std::vector<std::uint8_t>& bytes) {
    // readOnce empties `bytes` first, so a further run can't append to what a broken one left.
    return api.despiteLostLines([&] { return readOnce(api, id, bytes); });
}

}  // namespace zar
