#include "vm/tables/control_files.h"

#include <algorithm>
#include <array>

#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "platform/files/files.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "system/paths/file_removal.h"
#include "vm/model/codes.h"
#include "vm/mover/job_services.h"
#include "vm/mover/server_groups.h"
#include "vm/mover/session_start.h"
#include "vm/mover/storage_policy.h"
#include "vm/tables/chain_queries.h"
#include "vm/tables/codes.h"
#include "vm/tables/transactions.h"

namespace zar {
namespace {

// --- The last backup's objects ---

// A table or bitmap that is to be fetched. Servers with tapes read them best in this order.
struct Fetch {
    std::array<std::uint32_t, 5> restoreOrder;
    JobObject object;
};

class EarlierObjects {
public:
    EarlierObjects(vmBackupData_t& backup, std::uint32_t disk) : backup_(backup), disk_(disk) {}

    Rc list(const std::set<Megablock>& wanted, JobObjects& objects) {
        std::vector<vmQueryEntry> snapshots, disks;
        const SnapshotsWanted all{.leader = backup_.previous.full, .withIncrementals = true};
        if (Rc rc = vmGetSnapshotsForFull(backup_.api, backup_.vmName, backup_.fsName, all, snapshots);
            rc.failed())
            return rc;
        // Each backup has all that its disks need, those before it or not.
        const auto last =
            std::ranges::find(snapshots, u'\\' + backup_.previous.snapshotName, &vmQueryEntry::ll);
        if (last == snapshots.end()) return rc::notUsable;
        if (Rc rc = vmMembersOf(backup_.api, backup_.fsName, last->objId, disks); rc.failed()) return rc;
        const auto job = std::ranges::find_if(disks, [&](const vmQueryEntry& member) {
            return member.isGroupLeader && member.hl.ends_with(u'\\' + diskName(disk_));
        });
        if (job == disks.end()) return rc::success;
        const auto listed = [&] { return listJob(job->objId, wanted, objects); };
        if (Rc rc = backup_.api.despiteLostLines(listed); rc.failed()) return rc;
        std::ranges::sort(fetches_, {}, &Fetch::restoreOrder);
        return rc::success;
    }

    const std::vector<Fetch>& fetches() const { return fetches_; }

private:
    // One after the other: a large disk has hundreds of thousands.
    Rc listJob(std::uint64_t leader, const std::set<Megablock>& wanted, JobObjects& objects) {
        objects = {};
        fetches_.clear();
        const VmObjectName any{backup_.fsName, {}, {}};
        Rc rc = backup_.api.beginQuery({.type = apiQuery::groupMembers, .name = any, .leader = leader});
        if (rc.failed()) return rc;
        FirstFailure failure;
        vmQueryResp found;
        while ((rc = backup_.api.getNextQueryResp(found)) == moreFollows) {
            if (failure.result().failed()) continue;
            failure.note(objects.add(found.hl, found.ll, found.objId));
            if (failure.result().failed()) continue;
            const JobObject& object = objects.all().back();
            if (object.kind == JobObject::Kind::bitmap ||
                (object.kind == JobObject::Kind::control && wanted.contains(object.megablock)))
                fetches_.push_back({found.restoreOrder, object});
        }
        if (rc != Rc(apiRc::noMatch)) failure.note(rc);
        failure.note(backup_.api.endQuery());
        return failure.result();
    }

    vmBackupData_t& backup_;
    std::uint32_t disk_;
    std::vector<Fetch> fetches_;
};

Rc fetch(vmBackupData_t& backup, const vmVolCtlHandle& job, const JobObject& object) {
    if (!psFileCreateDirOK(job.folderOf(object.job))) return rc::systemError;
    const std::u16string name = object.kind == JobObject::Kind::bitmap
                                    ? std::u16string(bitmapName)
                                    : controlName(object.megablock, job.names);
    return VmRestoreFile(backup.api, object.id, job.file(object.job, name));
}

// Every table that the bitmap names has to be at the server.
Rc VerifyAllBitmapCtlAreInJobGroup(const std::vector<ControlFile>& named,
                                   const std::vector<JobObject>& objects) {
    std::set<std::pair<Megablock, JobNumber>> there;
    for (const JobObject& object : objects)
        if (object.kind == JobObject::Kind::control) there.insert({object.megablock, object.job});
    Rc rc;
    for (const ControlFile& file : named) {
        if (there.contains({file.megablock, file.job})) continue;
        (void)errorLogWrite(
            formatText(u"VerifyAllBitmapCtlAreInJobGroup(): Ctl file from bitmap.dat is missing in "
                       u"job folder! MegaBlock number:%u Job number:%u.\n",
                       file.megablock.value, file.job.value));
        rc = rc::tablesDamaged;
    }
    return rc;
}

Rc reopen(vmBackupData_t& backup, const std::u16string& options) {
    (void)backup.api.endSession();
    return VmStartAPISession(backup.session, backup.api,
                             {.application = backup.application(), .options = options});
}

Rc retrieve(vmBackupData_t& backup, std::uint32_t disk, const std::set<Megablock>& wanted,
            VolumeControl& tables, EarlierJob& earlier) {
    EarlierObjects objects(backup, disk);
    if (Rc rc = objects.list(wanted, earlier.objects); rc.failed()) return rc;
    const JobNumber previous(backup.previous.fullJob + backup.previous.incrJob + disk);
    const auto isBitmap = [&](const Fetch& fetch) {
        return fetch.object.kind == JobObject::Kind::bitmap && fetch.object.job == previous;
    };
    const auto bitmap = std::ranges::find_if(objects.fetches(), isBitmap);
    if (bitmap == objects.fetches().end()) {
        const bool isNew = earlier.objects.all().empty();
        earlier = {};
        return isNew ? rc::success : rc::tablesDamaged;
    }
    if (Rc rc = fetch(backup, tables.job(), bitmap->object); rc.failed()) return rc;
    if (Rc rc = tables.copyVolumeControlData(previous); rc.failed()) return rc;
    if (!testFlag(TEST_VMVERIFYIFDISK_DISABLE_BITMAP_LOOKUP))
        if (Rc rc = VerifyAllBitmapCtlAreInJobGroup(tables.controlFiles(), earlier.objects.all());
            rc.failed())
            return rc;
    for (const Fetch& next : objects.fetches()) {
        if (next.object.kind == JobObject::Kind::bitmap ||
            next.object.job != tables.getJobIdForMegablock(next.object.megablock))
            continue;
        if (Rc rc = backup.host.objectGoesOn(0, 0); rc.failed()) return rc;  // somebody may have ended it
        if (Rc rc = fetch(backup, tables.job(), next.object); rc.failed()) return rc;
    }
    earlier.found = true;
    return rc::success;
}

// --- This job's ---

Rc VmAssignObjsToCurrentJob(vmBackupData_t& backup, const VmObjectName& group,
                            const std::vector<JobObject>& kept) {
    std::uint16_t most = 1;
    (void)backup.api.getMaxObjPerTxn(most);  // 1 when it can't be told
    const std::size_t batches = (kept.size() + most - 1) / most;
    return inTransactions(backup, batches, [&](std::size_t batch, std::uint64_t& bytes) {
        std::vector<std::uint64_t> ids;
        for (std::size_t i = batch * most; i < std::min<std::size_t>(kept.size(), (batch + 1) * most); ++i)
            ids.push_back(kept[i].id);
        bytes = backup.session->options()->txnByteLimit + 1;  // it fills a transaction
        return backup.api.assignBatchOfObjectsToGroup(group, backup.jobLeader, ids);
    });
}

// 3002: the third and the one behind it, so that a test has a backup with gaps.
void leaveOutForTest(std::vector<std::u16string>& names) {
    if (!testFlag(TEST_VMBACKUP_SKIPCTL)) return;
    const auto value = static_cast<std::size_t>(std::max(testFlagNumber(TEST_VMBACKUP_SKIPCTL), 1000));
    const std::size_t first = std::min(value / 1000 - 1, names.size());
    const std::size_t end = std::min(first + value % 1000, names.size());
    names.erase(names.begin() + static_cast<std::ptrdiff_t>(first),
                names.begin() + static_cast<std::ptrdiff_t>(end));
}

Rc sendFiles(vmBackupData_t& backup, std::uint32_t disk, const VolumeControl& tables) {
    const vmVolCtlHandle& job = tables.job();
    std::vector<std::u16string> names;
    for (const ControlFile& file : tables.controlFiles())
        if (file.job == job.job) names.push_back(controlName(file.megablock, job.names));
    if (!testFlag(TEST_VMBACKUP_SKIPBITMAPDAT)) names.emplace_back(bitmapName);
    leaveOutForTest(names);
    return inTransactions(backup, names.size(), [&](std::size_t index, std::uint64_t& bytes) {
        if (Rc rc = joinJob(backup, backup.api, disk); rc.failed()) return rc;
        const Rc rc = VmSendViaFileAndUpdateFinalStats(backup,
                                                       {.name = inJob(backup, disk, names[index]),
                                                        .mgmtClass = backup.ctlMgmtClass,
                                                        .localPath = job.file(job.job, names[index])},
                                                       bytes);
        if (index == 0) vmDelayForTest(TEST_VMBACKUP_CTL_TXN_FORCE_TIMEOUT);
        return rc;
    });
}

Rc restoreFile(vmAPISendData& api, std::uint64_t objectId, std::u16string_view path) {
    FileHandle file;
    if (psFileOpen(file, path, GENERIC_WRITE, 0, CREATE_ALWAYS).failed()) {
        ZAR_TRACE(TR_VMBACK, "VmRestoreFile(): Error opening file %s\n", path);
        return rc::refused;
    }
    Rc rc = api.initGetData(objectId);
    if (rc.failed()) return rc;
    FirstFailure failure;
    std::vector<std::uint8_t> buffer(std::size_t{256} << 10);
    do {
        std::uint32_t count = 0;
        rc = api.getData(buffer, count);
        if (rc != moreFollows) failure.note(rc);
        const InstrInterval timed(InstrCategory::vmControlFileIo);
        if (failure.result().ok() && psFileWrite(file, std::span(buffer).first(count)).failed())
            failure.note(rc::controlFileCutShort);
    } while (rc == moreFollows && failure.result().ok());
    failure.note(api.termGetDataWithObj());
    if (file.close().failed()) failure.note(rc::controlFileCutShort);
    return failure.result();
}

}  // namespace

VmObjectName inJob(const vmBackupData_t& backup, std::uint32_t disk, std::u16string_view name) {
    return {backup.fsName, backup.snapshot.hlOfDisk(diskName(disk)) + vmJobLl(backup.snapshot.number + disk),
            u'\\' + std::u16string(name)};
}

Rc joinJob(const vmBackupData_t& backup, vmAPISendData& api, std::uint32_t disk) {
    return api.openGroup({.step = vmAPISendData::GroupStep::add,
                          .name = inJob(backup, disk, backup.vmName),
                          .kind = VmObjectKind::file,
                          .leader = backup.jobLeader});
}

Rc VmRestoreFile(vmAPISendData& api, std::uint64_t objectId, std::u16string_view path) {
    return api.despiteLostLines([&] { return restoreFile(api, objectId, path); });
}

Rc VmCreateLocalJobDir(vmBackupData_t& backup, const vmVolCtlHandle& job) {
    // What a backup that broke off has left there is none of this one's.
    const std::u16string folder = job.folderOf(job.job);
    if (psFileRemoveDirEx(job.directory).ok() && psFileCreateDirOK(folder)) return rc::success;
    (void)vmPostStatusMessage(backup, VmMessageKind::error, 1706, folder);
    return rc::vmBackupFailed;
}

Rc VmRetrieveCTLFiles(vmBackupData_t& backup, std::uint32_t disk, const std::set<Megablock>& wanted,
                      VolumeControl& tables, EarlierJob& earlier) {
    earlier = {};
    // Many small files come faster straight from the server than by way of a storage agent.
    const bool switches =
        backup.session->options()->enableLanFree && !testFlag(TEST_VMBACKUP_FORCECTLOVERLANFREE);
    Rc rc = switches ? reopen(backup, backup.sessionOptions + u" -ENABLELANFREE=NO") : rc::success;
    if (rc.ok()) rc = retrieve(backup, disk, wanted, tables, earlier);
    if (rc.ok() && switches) rc = reopen(backup, backup.sessionOptions);
    if (rc.failed() && rc != rc::abortedByUser)
        (void)vmPostStatusMessage(backup, VmMessageKind::error,
                                  rc == rc::tablesDamaged ? MessageNumber(9919) : MessageNumber(9351),
                                  backup.vmName);
    return rc;
}

Rc VmFilterOutObsoleteItems(VolumeControl& tables, JobObjects& objects) {
    const std::vector<JobObject> before = objects.sorted();
    std::vector<JobObject> kept;
    for (auto object = before.begin(); object != before.end();) {
        if (object->kind == JobObject::Kind::bitmap) {
            ++object;
            continue;
        }
        const Megablock megablock = object->megablock;
        const JobNumber newest = tables.getJobIdForMegablock(megablock);
        if (newest != tables.job().job) {  // nothing of it has changed
            for (; object != before.end() && object->megablock == megablock; ++object)
                kept.push_back(*object);
            continue;
        }
        std::set<JobNumber> needed;
        if (Rc rc = tables.jobsOf(megablock, needed); rc.failed()) return rc;
        needed.erase(tables.job().job);  // its own objects are there already

        for (; object != before.end() && object->megablock == megablock; ++object)
            if (object->kind == JobObject::Kind::data && needed.erase(object->job) != 0)
                kept.push_back(*object);
        if (!needed.empty()) {
            ZAR_TRACE(TR_VMBACK, "megablock 0x%X: data is missing at the server\n", megablock.value);
            return rc::tablesDamaged;
        }
    }
    objects.all() = std::move(kept);
    return rc::success;
}

Rc VmBackupControlFiles(vmBackupData_t& backup, std::uint32_t disk, VolumeControl& tables,
                        JobObjects& earlier) {
    Rc rc = VmFilterOutObsoleteItems(tables, earlier);
    if (rc.ok()) rc = VmAssignObjsToCurrentJob(backup, inJob(backup, disk, backup.vmName), earlier.all());
    if (rc.ok()) rc = sendFiles(backup, disk, tables);
    if (!testFlag(TEST_VMBACKUP_SAVE_LOCAL))
        if (Rc removed = psFileRemoveDirEx(tables.job().directory); removed.failed())
            ZAR_TRACE(TR_VMBACK, "VmBackupControlFiles(): Clean %s, rc=%d\n", tables.job().directory,
                      removed);
    return rc;
}

Rc VmCheckSentData(vmBackupData_t& backup, std::uint32_t disk) {
    const VmObjectName sent{backup.fsName, backup.snapshot.hlOfDisk(diskName(disk)) + u"\\*", u"\\*"};
    std::vector<vmQueryEntry> found;
    if (Rc rc = backup.api.queryAll({.name = sent}, found); rc.failed()) return rc;
    std::size_t control = 0, data = 0, bitmaps = 0;
    for (const vmQueryEntry& object : found) {
        const std::u16string_view name = object.ll;
        if (name.ends_with(bitmapName))
            ++bitmaps;
        else if (name.ends_with(u".CTL"))
            ++control;
        else if (name.ends_with(u".DAT"))
            ++data;
    }
    if (bitmaps == 1 && control == data) return rc::success;
    ZAR_TRACE(TR_VMBACK, "VmCheckSentData(): Error: numCTL=%zu, numDAT=%zu\n", control, data);
    return rc::refused;
}

}  // namespace zar
