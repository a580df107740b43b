// Periodic backups of a machine become one full backup, from which the present way goes on.
#include "vm/chains/last_backup_check.h"

#include <set>
#include <vector>

#include "base/codes.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "vm/backup/codes.h"
#include "vm/backup/side_objects.h"
#include "vm/chains/disk_objects.h"
#include "vm/model/machine_folder.h"
#include "vm/mover/job_services.h"
#include "vm/mover/storage_policy.h"
#include "vm/restore/codes.h"
#include "vm/restore/disk_plan.h"
#include "vm/tables/chain_queries.h"
#include "vm/tables/control_files.h"
#include "vm/tables/lookup_table.h"
#include "vm/tables/megablock_bitmap.h"
#include "vm/tables/transactions.h"

namespace zar {
namespace {

// What of one disk goes into the new backup.
struct DiskPieces {
    // Points into the BackupContents of the caller, which has to outlive this. Null once the
    // collector finds no bitmap; such disks are dropped before anything is created.
    const DiskRestoreData* disk = nullptr;
    std::vector<std::uint64_t> groups;
    MegablockBitmap bitmap;
    // Ids of the objects to assign to the new disk group: each table, followed by the data objects
    // it refers to.
    std::vector<std::uint64_t> kept;
};

// Works from the newest bitmap downwards: the bitmap names a table for each megablock, and the
// table names the jobs whose data is still in use. It only reads from the server; the results stay
// in the DiskPieces.
class Collector {
public:
    Collector(vmAPISendData& api, const std::u16string& fs, DiskPieces& pieces)
        : api_(api), fs_(fs), pieces_(pieces) {}

    Rc run() {
        if (const Rc rc = vmListDiskObjects(api_, fs_, pieces_.groups, objects_); rc.failed()) return rc;
        DiskGeometry geometry;
        if (objects_.bitmap == 0) {  // no restore could bring it: the backup that follows sends it whole
            pieces_.disk = nullptr;
            return {};
        }
        if (geometryOf(pieces_.disk->diskObjInfo, geometry).failed()) return rc::partsMissing;
        std::vector<std::uint8_t> bytes;
        if (const Rc rc = readObject(api_, objects_.bitmap, bytes); rc.failed()) return rc;
        // A bitmap that was fetched but can't be understood counts as a missing part, whereas a
        // failed fetch keeps its own code.
        if (pieces_.bitmap.take(bytes, objects_.bitmapJob).failed()) return rc::partsMissing;
        for (const ControlFile& file : pieces_.bitmap.controlFiles())
            if (const Rc rc = keep(file, geometry); rc.failed()) return rc;
        return {};
    }

private:
    // The newest table of a megablock, and the data that it tells of.
    Rc keep(const ControlFile& file, const DiskGeometry& geometry) {
        // The table has to be of exactly the job that the bitmap names. One of another job is no
        // substitute, as it would tell of other data.
        const auto found = objects_.tables.find({file.megablock, file.job});
        if (found == objects_.tables.end()) return rc::partsMissing;
        std::vector<std::uint8_t> bytes;
        if (const Rc rc = readObject(api_, found->second, bytes); rc.failed()) return rc;
        LookupTable table(file.megablock, geometry);
        if (table.take(std::move(bytes)).failed()) return rc::partsMissing;
        pieces_.kept.push_back(found->second);
        // Many blocks may lie in the data of one job, and a set keeps each job once. Blocks from
        // jobs 3, 3 and 5 thus add two data objects to kept, not three. Blocks without a place add
        // none.
        std::set<JobNumber> jobs;
        for (std::uint32_t block = 0; block < geometry.blocksPerMegablock; ++block)
            if (const auto place = table.at(block)) jobs.insert(place->job);
        for (const JobNumber job : jobs) {
            const auto object = objects_.data.find({file.megablock, job});
            if (object == objects_.data.end()) return rc::partsMissing;
            pieces_.kept.push_back(object->second);
        }
        return {};
    }

    vmAPISendData& api_;
    const std::u16string& fs_;
    DiskPieces& pieces_;
    DiskObjects objects_;
};

// Creates the new full backup out of existing objects. On the way it overwrites snapshot, full and
// jobLeader of the shared vmBackupData_t, because its own later steps read them there;
// vmGenerateSyntheticFull resets them afterwards.
class NewGeneration {
public:
    NewGeneration(vmBackupData_t& backup, const BackupContents& last)
        : backup_(backup),
          last_(last),
          folder_(backup.session->options()->vmBackDir, backup.vmName, backup.machine.uuid) {}
    // Runs after a failure as well, so the local folder for the bitmaps does not outlive this
    // object. The result is ignored, since a destructor has nobody to tell.
    ~NewGeneration() { static_cast<void>(folder_.remove(folder)); }

    Rc create(const std::vector<DiskPieces>& disks) {
        backup_.snapshot = {backup_.vmName, vmNextSnapshotNumber(VmOperation::ifFull, backup_.previous),
                            VmFormatTimeStamp()};
        // The description of the last backup is carried over, and only its version and type are
        // changed.
        VmObjInfo info = last_.info;
        info.version = VmObjInfo::current;
        info.backupType = VmInfoBackupType::ifFull;
        const std::vector<std::uint8_t> record = vmSetObjInfoVM(info);
        const NewVmGroup group{backup_.snapshot, backup_.fsName, backup_.dataMgmtClass, record};
        if (const Rc rc = VmCreateFullGroup(backup_.api, group, backup_.full); rc.failed()) return rc;
        // These objects are assigned to the new group like the disks' data, not sent again. A
        // firmware id of 0 means that there is none.
        std::vector<std::uint64_t> shared{last_.configuration};
        if (last_.firmware) shared.push_back(last_.firmware);
        const VmObjectName leader = vmLeaderName(backup_.fsName, fullLeaderHl, backup_.vmName);
        if (const Rc rc = assign(leader, backup_.full.leader, shared); rc.failed()) return rc;
        if (const Rc rc = folder_.make(folder); rc.failed()) return rc;
        for (const DiskPieces& disk : disks)
            if (const Rc rc = addDisk(disk); rc.failed()) return rc;
        // Closing comes after all disks, so a failure in any earlier step returns with the group
        // still unclosed.
        return VmCloseFullGroup(backup_.api, backup_.vmName, backup_.fsName, backup_.full.leader);
    }

private:
    static constexpr std::u16string_view folder = u"CDF_Chain";

    Rc assign(const VmObjectName& group, std::uint64_t leader, std::span<const std::uint64_t> members) {
        std::uint16_t most = 1;
        static_cast<void>(backup_.api.getMaxObjPerTxn(most));
        // Rounded up: 2500 members with 1000 to a call give 3 batches, the last of 500. Without
        // members there are no batches.
        const std::size_t batches = (members.size() + most - 1) / most;
        // The number of batches that fit into one transaction: a limit of 4096 objects and 1000 to
        // a batch give 4. At least 1, because the byte share below is divided by it. With a byte
        // limit of 1000 each batch then counts as 251, so that four exceed the limit.
        const std::size_t together = std::max(backup_.session->attr.txnGroupLimit / most, 1);
        return inTransactions(backup_, batches, [&](std::size_t batch, std::uint64_t& bytes) {
            // So many fill a transaction.
            bytes = backup_.session->options()->txnByteLimit / together + 1;
            const std::size_t first = batch * most;
            return backup_.api.assignBatchOfObjectsToGroup(
                group, leader, members.subspan(first, std::min<std::size_t>(most, members.size() - first)));
        });
    }

    // Creating the group comes first, since it sets jobLeader, under which both the assigned
    // objects and the bitmap are then placed.
    Rc addDisk(const DiskPieces& pieces) {
        const std::uint32_t number = pieces.disk->diskNumber;
        const std::vector<std::uint8_t> record = vmSetObjInfoDiskData(pieces.disk->diskObjInfo);
        if (const Rc rc = VmCreateDiskGroup(backup_.api,
                                            {.snapshot = backup_.snapshot,
                                             .fs = backup_.fsName,
                                             .mgmtClass = backup_.dataMgmtClass,
                                             .diskName = diskName(number),
                                             .objInfo = record,
                                             .jobOffset = number,
                                             .closeLeader = backup_.full.leader,
                                             .snapshotLeader = backup_.full.snapshot},
                                            backup_.jobLeader);
            rc.failed())
            return rc;
        const VmObjectName group = inJob(backup_, number, backup_.vmName);
        if (const Rc rc = assign(group, backup_.jobLeader, pieces.kept); rc.failed()) return rc;
        // The bitmap is not among the kept objects; it is written out and sent as the new group's
        // own. The path is the same for each disk, so one disk has to be sent before the next is
        // written.
        const std::u16string file = folder_.below(folder) + u'\\' + std::u16string(bitmapName);
        if (const Rc rc = pieces.bitmap.write(file); rc.failed()) return rc;
        std::uint64_t size = 0;
        return VmSendViaFileAndUpdateFinalStats(backup_,
                                                {.name = inJob(backup_, number, bitmapName),
                                                 .mgmtClass = backup_.ctlMgmtClass,
                                                 .localPath = file,
                                                 .group = &group,
                                                 .groupLeader = backup_.jobLeader},
                                                size);
    }

    vmBackupData_t& backup_;
    const BackupContents& last_;
    const MachineFolder folder_;
};

}  // namespace

// Looks before it acts: the groups of all disks are found, then all their pieces are collected,
// and only then is anything created on the server. Returning success with isNew false means that
// there was nothing to combine.
Rc LastBackups::vmGenerateSyntheticFull(vmBackupData_t& backup, bool& isNew) {
    isNew = false;
    BackupContents last;
    Rc rc = vmGetRestoreDetails(backup.api, backup.vmName, std::nullopt, last, backup.fsName);
    if (rc == rc::nothingFound) return {};
    if (rc.failed()) return rc == rc::backupIncomplete ? rc::partsMissing : rc;
    std::vector<DiskPieces> disks;
    bool needsOthers = false;
    for (const DiskRestoreData& disk : last.disks) {
        if (disk.diskObjInfo.status != 0) continue;  // it was left out
        // The reference holds only until the next emplace_back, which may move the elements. The
        // pointer to the disk stays good, as last.disks is not changed.
        DiskPieces& pieces = disks.emplace_back();
        pieces.disk = &disk;
        if (rc = vmFindDiskGroups(backup.api, last, disk, pieces.groups); rc.failed()) return rc;
        // More than one group means that the disk's objects are spread over several backups. One
        // such disk is enough to rebuild the whole machine.
        needsOthers = needsOthers || pieces.groups.size() > 1;
    }
    if (!needsOthers) return {};
    for (DiskPieces& pieces : disks)
        if (rc = Collector(backup.api, backup.fsName, pieces).run(); rc.failed()) return rc;
    std::erase_if(disks, [](const DiskPieces& pieces) { return !pieces.disk; });
    // Not one disk has a bitmap, so a new backup would be empty.
    if (disks.empty()) return rc::partsMissing;
    // create puts the snapshot of the new full backup here. The caller's own comes back
    // afterwards, whether that worked or not, while full and jobLeader are emptied rather than
    // restored.
    const VmSnapshotName now = backup.snapshot;
    rc = NewGeneration(backup, last).create(disks);
    backup.snapshot = now;
    backup.full = {};
    backup.jobLeader = 0;
    isNew = rc.ok();
    return rc;
}

}  // namespace zar
