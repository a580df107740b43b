/*
 * Sends the disks of a machine, one call of VmSendDisk for each. planDisk first decides whether a
 * disk goes on from its last backup or is read whole. DiskJob then chooses the extents, records
 * them in the disk's tables, creates its group and lets MegablockMovers send the data, one object
 * for each megablock, over several sessions at once. The tables follow only when all data has
 * arrived. SentDisks gathers the counts over all disks, which tellSent and noteSent turn into
 * messages and into what is kept with the backup.
 */
#include "vm/backup/disk_sending.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "backup/codes.h"
#include "base/files/log_file.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "base/threads/thread_manager.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "vm/model/codes.h"
#include "vm/mover/job_services.h"
#include "vm/mover/session_start.h"
#include "vm/mover/storage_policy.h"
#include "vm/tables/chain_queries.h"
#include "vm/tables/codes.h"
#include "vm/tables/control_files.h"
#include "vm/tables/extents.h"
#include "vm/tables/transactions.h"
#include "vm/tables/volume_control.h"

namespace zar {
namespace {

// --- What is sent ---

struct DiskPlan {
    // Counted in sectors, while sizes from the reader and from VmDiskInfo are in bytes.
    std::uint64_t capacity = 0;  // sectors
    DiskGeometry geometry;
    bool goesOn = false;  // from the last backup: `changed` is what has happened since
    Areas changed;
    VmDiskInfo last;
};

// A change id means something only for the same content, and where the last backup has saved all of it.
std::optional<MessageNumber> whyWhole(const VmDiskInfo& last, const DiskToSend& disk, MegablockNames names,
                                      DiskPlan& plan) {
    // The order matters: the host is asked for changes only when the content is known to be the
    // same, the disk has not shrunk and the old geometry still suits it.
    if (!disk.tracksChanges) return MessageNumber(9386);
    if (last.status != 0) return MessageNumber(9382);
    if (last.uuid != disk.uuid || disk.reader->size() < last.capacity) return MessageNumber(9383);
    if (geometryOf(last, plan.geometry).failed()) return MessageNumber(9387);
    if (hasOutgrown(disk.reader->size(), plan.geometry, names)) return MessageNumber(9923);
    const std::optional<Areas> changed = disk.reader->areas(toUtf8(last.changeId));
    // No answer means the host can't tell what changed since that id, which is not the same as an
    // empty list: that one says nothing has changed.
    if (!changed) return MessageNumber(9387);
    plan.changed = *changed;
    plan.goesOn = true;
    // Where the disk ended within a block, that block goes on now.
    const std::uint64_t end = last.capacity / diskSectorSize, ofBlock = end % plan.geometry.sectorsPerBlock();
    // With blocks of 128 sectors and an old end at sector 1000, 1000 % 128 is 104, so the 24
    // sectors from 1000 on are added. The block is then complete, whatever the host reports.
    if (end < plan.capacity && ofBlock != 0)
        plan.changed.push_back({end, plan.geometry.sectorsPerBlock() - ofBlock});
    return std::nullopt;
}

// With 0 a disk whose changes are unknown ends the backup, where it would be read whole.
bool endsForTest(TestFlag flag) {
    // True only if the flag is set and its number is 0; an unset flag or another number lets the
    // backup go on.
    if (!testFlag(flag) || testFlagNumber(flag) != 0) return false;
    (void)errorLogWrite(formatNarrow("Testflag %s set to false so failing backup.\n", testFlagName(flag)));
    return true;
}

// Fills plan in one of two ways: with the last geometry and the changes since, or with a new
// geometry and all that is in use. A disk that the last backup didn't have takes the second way
// without a message.
Rc planDisk(vmBackupData_t& backup, const DiskToSend& disk, DiskPlan& plan) {
    plan.capacity = disk.reader->size() / diskSectorSize;
    if (isIncremental(backup.operation)) {
        std::optional<VmDiskInfo> last;
        if (Rc rc = lastDiskInfo(backup, disk.number, last); rc.failed()) return rc;
        if (last) {
            plan.last = *last;
            const auto why = whyWhole(*last, disk, static_cast<MegablockNames>(backup.mblkNameLength), plan);
            // Past this line why holds a number, since whyWhole gives none only when it has set
            // goesOn.
            if (plan.goesOn) return rc::success;
            if (Rc rc = vmPostStatusMessage(backup, VmMessageKind::information, *why, diskName(disk.number),
                                            backup.vmName);
                rc.failed())
                return rc;
            if (endsForTest(TEST_VMCBTINCRFAILOVER)) return rc::vmBackupFailed;
        }
    }
    // Replaces what whyWhole may have put there: a disk read whole isn't bound to its old block
    // sizes.
    plan.geometry = geometryOfNewDisk(disk.reader->size());
    std::optional<Areas> inUse = disk.reader->areas("*");
    if (!inUse) inUse = disk.reader->areas("*");  // a host may stumble once
    if (!inUse)
        if (Rc rc = vmPostStatusMessage(backup, VmMessageKind::information, 24755, diskName(disk.number),
                                        backup.vmName);
            rc.failed())
            return rc;
    if (!inUse && endsForTest(TEST_VMCBTFULLFAILOVER)) return rc::vmBackupFailed;
    // If the host can't tell what is in use, one extent covers the whole disk: more is read, but
    // nothing is left out.
    plan.changed = inUse.value_or(Areas{{0, plan.capacity}});
    return rc::success;
}

// --- Data ---

struct MegablockToSend {
    Megablock number;
    Areas extents;
};

// Expects extents in order and already cut at megablock borders, as choose leaves them, since only
// the start of each is looked at. Starts in megablocks 0, 0 and 3 give two entries; in the order
// 0, 3, 0 they would give three, and megablock 0 would be sent as two objects.
std::vector<MegablockToSend> byMegablock(const Areas& extents, const DiskGeometry& geometry) {
    std::vector<MegablockToSend> megablocks;
    for (const vmExtent& extent : extents) {
        const Megablock megablock = geometry.megablockOf(extent.start);
        if (megablocks.empty() || megablocks.back().number != megablock)
            megablocks.push_back({megablock, {}});
        megablocks.back().extents.push_back(extent);
    }
    return megablocks;
}

// Reads the next blocks while the API packs and sends the last ones.
class MegablockSender {
public:
    MegablockSender(vmBackupData_t& backup, vmAPISendData& api, DiskReader& reader,
                    const std::atomic<bool>& ends)
        : backup_(backup), api_(api), reader_(reader), ends_(ends) {}

    // `copy`: where its bytes stay, too.
    Rc send(const vmAPISendData::NewObject& object, const Areas& extents, const std::u16string& copy) {
        // Opened before the object begins, so a failure here leaves nothing to end at the server.
        if (!copy.empty())
            if (Rc rc = psFileOpen(copy_, copy, GENERIC_WRITE, 0, CREATE_ALWAYS); rc.failed()) return rc;
        if (Rc rc = api_.initSendData(object); rc.failed()) return rc;
        FirstFailure failure;
        failure.note(sendAll(extents));
        if (copy_.isOpen() && copy_.close().failed()) failure.note(rc::controlFileCutShort);
        vmAPISendData::Sent sent;
        // Runs after a failed sendAll too, so that an object once begun is also ended. The
        // statistics count only objects that went through.
        failure.note(api_.termSendData(&sent));
        if (failure.result().ok()) VmUpdateFinalStats(backup_, sent);
        return failure.result();
    }

private:
    // Hosts fetch the parts of one large request side by side.
    static std::uint64_t readSize() {
        constexpr std::uint64_t usual = std::uint64_t{2} << 20, step = std::uint64_t{256} << 10;
        if (!testFlag(TEST_VMBACKUP_READ_IO_SIZE)) return usual;
        const auto sectors =
            static_cast<std::uint64_t>(std::max(testFlagNumber(TEST_VMBACKUP_READ_IO_SIZE), 1));
        // Rounds up to whole steps of 256 KB: a wish for 300,000 bytes gives 524,288. The number
        // is at least 1 sector, so the size can't become 0, with which sendAll would never get on.
        return (sectors * diskSectorSize + step - 1) / step * step;
    }

    Rc sendAll(const Areas& extents) {
        for (const vmExtent& extent : extents)
            for (std::uint64_t at = extent.start * diskSectorSize, end = extent.end() * diskSectorSize;
                 at < end;) {
                // Looked at before each read, so when one mover fails the others stop after at
                // most the piece in hand. The code returned here doesn't hide the cause, because
                // move keeps the first failure.
                if (ends_) return rc::abortedByUser;
                // An extent of 5 MB is read as 2, 2 and 1 MB with the usual size.
                const std::uint64_t size = std::min(readSize_, end - at);
                // The buffer only grows. Growing may move it, so the span is taken anew in each
                // round.
                block_.resize(std::max(block_.size(), size));
                const std::span<std::uint8_t> bytes = std::span(block_).first(size);
                if (Rc rc = reader_.read(at, std::as_writable_bytes(bytes)); rc.failed()) return unread(rc);
                if (Rc rc = travel(bytes); rc.failed()) return rc;
                at += size;
            }
        return rc::success;
    }

    // Hosts of running machines tell themselves why.
    Rc unread(Rc rc) const {
        // An abort keeps its own code. Other failures on Hyper-V become diskUnread, for which
        // VmSendDisk has its own message.
        if (!backup_.isHyperV || rc == rc::abortedByUser) return rc;
        ZAR_TRACE(TR_VMBACK, "a disk of %s can't be read, rc = %d\n", backup_.vmName, rc);
        return rc::diskUnread;
    }

    Rc travel(ByteView bytes) {
        if (testFlag(TEST_VMBACKUP_DAT_TXN_FORCE_TIMEOUT)) delayOnce(bytes.size());
        if (copy_.isOpen() && psFileWrite(copy_, bytes).failed()) return rc::controlFileCutShort;
        const auto begin = std::chrono::steady_clock::now();
        if (Rc rc = api_.sendData(bytes); rc.failed()) return rc;
        // The time covers sendData alone, without reading the disk or writing the copy.
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - begin;
        // Several movers report to the same host object, so they take turns.
        const std::lock_guard lock(backup_.statsMutex);
        return backup_.host.objectGoesOn(bytes.size(), time.count());
    }

    // Delays a sender once, in the piece that crosses the limit. With 10 MB, a step from 9 to 11
    // delays; the next begins at 11, above the limit, and passes.
    void delayOnce(std::uint64_t bytes) {
        constexpr std::int32_t usual = 10;  // MB
        const std::int32_t wanted = testFlagNumber(TEST_VMBACKUP_DAT_TXN_TIMEOUT_THRESHOLD);
        const auto limit = static_cast<std::uint64_t>(wanted > 0 ? wanted : usual) << 20;
        const std::uint64_t before = std::exchange(sent_, sent_ + bytes);
        if (before <= limit && sent_ > limit) vmDelayForTest(TEST_VMBACKUP_DAT_TXN_FORCE_TIMEOUT);
    }

    vmBackupData_t& backup_;
    vmAPISendData& api_;
    DiskReader& reader_;
    // Belongs to MegablockMovers and is shared by all its senders.
    const std::atomic<bool>& ends_;
    const std::uint64_t readSize_ = readSize();
    // Counts over all objects of one sender, and only while the timeout flag is set.
    std::uint64_t sent_ = 0;
    FileHandle copy_;
    std::vector<std::uint8_t> block_;
};

// Several sessions share the megablocks of a disk, each in transactions of its own.
class MegablockMovers {
public:
    // Keeps references only, so the disk, the tables and the list of megablocks must outlive run.
    MegablockMovers(vmBackupData_t& backup, const DiskToSend& disk, const VolumeControl& tables,
                    const std::vector<MegablockToSend>& megablocks)
        : backup_(backup), disk_(disk), job_(tables.job()), megablocks_(megablocks) {}

    Rc run() {
        // The calling thread moves megablocks as well, so one helper fewer is needed: 4 wanted and
        // 2 megablocks give 1 helper. Taking at least 1 for an empty list keeps the unsigned
        // subtraction from wrapping around.
        std::vector<ManagedThread> helpers(std::min(wanted(), std::max<std::size_t>(megablocks_.size(), 1)) -
                                           1);
        for (ManagedThread& helper : helpers)
            if (BeginNamedThread(helper, u"megablock mover", [this] { return help(); }).failed()) break;
        move(backup_.api);
        for (ManagedThread& helper : helpers) {
            if (ends_) helper.requestStop();
            helper.join();
        }
        // Read only after the helpers are joined, so no lock is needed.
        return failure_;
    }

private:
    static std::size_t wanted() {
        constexpr std::size_t usual = 4;
        if (!testFlag(TEST_VMBACKUP_OVERLAPPED_IO)) return usual;
        return static_cast<std::size_t>(std::max(testFlagNumber(TEST_VMBACKUP_OVERLAPPED_IO), 1));
    }

    // A server that has no session left for it is no failure: the others do its part.
    Rc help() {
        vmAPISendData api;
        const Rc rc = VmStartAPISession(
            backup_.session, api, {.application = backup_.application(), .options = backup_.sessionOptions});
        // Helpers follow the main session, so that all objects of a disk are treated alike.
        if (backup_.api.compressesData()) api.setCompressionAllowedForData();
        if (rc.ok()) move(api);
        (void)api.endSession();
        return rc;
    }

    // Runs in each thread with its own session and sender, until no megablock is left or somebody
    // has failed.
    void move(vmAPISendData& api) {
        MegablockSender sender(backup_, api, *disk_.reader, ends_);
        const TakeObject take = [this] {
            // The atomic counter hands each index out once. After a failure the answer is the end
            // of the list, so nobody begins another megablock.
            const std::size_t next = ends_ ? megablocks_.size() : next_++;
            return next < megablocks_.size() ? std::optional(next) : std::nullopt;
        };
        const Rc rc = inTransactions(backup_, api, take, [&](std::size_t index, std::uint64_t& bytes) {
            const MegablockToSend& megablock = megablocks_[index];
            if (Rc joined = joinJob(backup_, api, disk_.number); joined.failed()) return joined;
            // Tells inTransactions the size of the object before any of it is sent.
            bytes = lengthOf(megablock.extents) * diskSectorSize;
            const std::u16string ll = dataName(megablock.number, job_.names);
            return sender.send(
                {.name = inJob(backup_, disk_.number, ll), .mgmtClass = backup_.dataMgmtClass, .size = bytes},
                megablock.extents, testFlag(TEST_VMBACKUP_SAVE_LOCAL) ? job_.file(job_.job, ll) : u"");
        });
        // exchange gives the old value, so only the mover that finds false goes on to write
        // failure_. Later ones, often just abortedByUser, are dropped.
        if (rc.ok() || ends_.exchange(true)) return;  // the first failure is the one that counts
        failure_ = rc;
    }

    vmBackupData_t& backup_;
    const DiskToSend& disk_;
    const vmVolCtlHandle& job_;
    const std::vector<MegablockToSend>& megablocks_;
    std::atomic<std::size_t> next_{0};
    std::atomic<bool> ends_{false};
    Rc failure_;
};

// --- One disk ---

class DiskJob {
public:
    // Each disk has a job number of its own: snapshot 100 and disk 2 give 102. createGroup passes
    // the same disk number as the job's offset.
    DiskJob(vmBackupData_t& backup, const DiskToSend& disk, std::u16string_view folder, const DiskPlan& plan)
        : backup_(backup),
          disk_(disk),
          plan_(plan),
          tables_({std::u16string(folder) + u'\\' + diskName(disk.number),
                   JobNumber(backup.snapshot.number + disk.number), plan.geometry,
                   static_cast<MegablockNames>(backup.mblkNameLength)}) {}

    Rc send(SentDisks& sent) {
        if (Rc rc = VmCreateLocalJobDir(backup_, tables_.job()); rc.failed()) return rc;
        // Must come before the next steps, which work on the extents it chooses.
        if (Rc rc = choose(sent); rc.failed()) return rc;
        const std::vector<MegablockToSend> megablocks = byMegablock(extents_, plan_.geometry);
        // Comes before createGroup, which stores the size on disk that is worked out here.
        if (Rc rc = noteExtents(); rc.failed()) return rc;
        if (Rc rc = createGroup(); rc.failed()) return rc;
        const std::uint64_t bytes = lengthOf(extents_) * diskSectorSize;
        const fileSpec_t object =
            fmNewFileSpec(backup_.fsName, backup_.snapshot.hl(), diskName(disk_.number));
        if (Rc rc = vmPostStatusMessage(backup_, VmMessageKind::information, 12100, backup_.vmName,
                                        diskName(disk_.number), disk_.location,
                                        utFormatByteCount(disk_.reader->size()), utFormatByteCount(bytes));
            rc.failed())
            return rc;
        if (Rc rc = backup_.host.objectBegins(object, bytes); rc.failed()) return rc;
        if (Rc rc = MegablockMovers(backup_, disk_, tables_, megablocks).run(); rc.failed()) return rc;
        // Cleared as it is read, so the refusal happens once and a further try can succeed.
        if (std::exchange(backup_.losesChunkForTest, false)) return rc::dedupRefused;
        if (Rc rc = backup_.host.objectIsDone(object); rc.failed()) return rc;
        // The tables must be on disk before their files are sent, or the server would get an older
        // state.
        if (Rc rc = tables_.flush(); rc.failed()) return rc;
        if (Rc rc = VmBackupControlFiles(backup_, disk_.number, tables_, earlier_.objects); rc.failed())
            return rc;
        if (Rc rc = VmCheckSentData(backup_, disk_.number); rc.failed()) return rc;
        // These counts grow only when the disk has arrived completely; those of the triggers were
        // already added in choose.
        ++sent.disks;
        sent.dataObjects += static_cast<std::uint32_t>(megablocks.size());
        sent.capacity += plan_.capacity * diskSectorSize;
        sent.bytes += lengthOf(extents_) * diskSectorSize;
        sent.onDisk += onDisk_;
        return rc::success;
    }

private:
    // Which extents travel, and what of the last backup stays.
    Rc choose(SentDisks& sent) {
        const Areas changed = withinDisk(plan_.changed, plan_.capacity);
        if (plan_.goesOn) {
            for (const vmExtent& extent : changed)
                for (Megablock megablock = plan_.geometry.megablockOf(extent.start);
                     megablock <= plan_.geometry.megablockOf(extent.end() - 1); ++megablock)
                    touched_.insert(megablock);
            // Only tables of touched megablocks are asked for; the others stay as the last backup
            // left them.
            const Rc rc = VmRetrieveCTLFiles(backup_, disk_.number, touched_, tables_, earlier_);
            if (rc == rc::tablesDamaged) return rc::vmBackupFailed;  // people have been told
            if (rc.failed()) return rc;
            if (!earlier_.found) {
                (void)vmPostStatusMessage(backup_, VmMessageKind::error, 9919, backup_.vmName);
                return rc::vmBackupFailed;
            }
        }
        // Periodic backups and disks read whole send just their extents, cut at megablock borders.
        // Only an ifIncr that goes on may also send megablocks anew, when the two limits from the
        // options call for it.
        if (backup_.operation != VmOperation::ifIncr || !plan_.goesOn) {
            extents_ = splitAlongMblks(changed, plan_.geometry, plan_.capacity);
        } else {
            const Options options = backup_.session->options();
            const TriggerLimits limits{options->mbObjRefreshThresh, options->mbPctRefreshThresh};
            ScatterCounts counts;
            refreshed_ = VmApplyIncrForeverTriggers(changed, earlier_.objects.sorted(), limits,
                                                    plan_.geometry, counts);
            // If the host doesn't answer, the whole disk counts as in use.
            const Areas inUse = disk_.reader->areas("*").value_or(Areas{{0, plan_.capacity}});
            extents_ = VmCreateFinalExtentVector(changed, inUse, refreshed_, plan_.geometry, plan_.capacity);
            sent.dataObjects += counts.dataObjects;
            sent.megablocks += counts.megablocks + counts.newMegablocks;
            sent.changed += lengthOf(changed);
            // Sectors, like changed and inUse; VmCalculateChangeRatios only compares them with
            // each other.
            sent.joined += lengthOf(extents_);
            sent.inUse += lengthOf(inUse);
        }
        return rc::success;
    }

    // Stores with the group what whyWhole needs next time: capacity, change id, uuid and block
    // sizes.
    Rc createGroup() {
        const std::vector<std::uint8_t> info =
            vmSetObjInfoDiskData({.capacity = plan_.capacity * diskSectorSize,
                                  .label = diskName(disk_.number),
                                  .changeId = disk_.changeId,
                                  .uuid = disk_.uuid,
                                  .location = disk_.location,
                                  .sizeOnDisk = onDisk_,
                                  .incrementalSize = lengthOf(extents_) * diskSectorSize,
                                  .blocksPerMblk = plan_.geometry.blocksPerMegablock,
                                  .blockSize = plan_.geometry.blockSize});
        return VmCreateDiskGroup(backup_.api,
                                 {.snapshot = backup_.snapshot,
                                  .fs = backup_.fsName,
                                  .mgmtClass = backup_.dataMgmtClass,
                                  .diskName = diskName(disk_.number),
                                  .objInfo = info,
                                  .jobOffset = disk_.number,
                                  .closeLeader = backup_.backupLeader(),
                                  .snapshotLeader = backup_.snapshotLeader()},
                                 backup_.jobLeader);
    }

    Rc noteExtents() {
        std::uint64_t before = 0, after = 0;
        // Those of earlier versions have not noted it.
        const bool isKnown = plan_.last.sizeOnDisk != 0 || tables_.controlFiles().empty();
        // Measured before anything is recorded, as the recorder changes the same tables.
        if (Rc rc = tables_.covered(touched_, plan_.last.capacity, before); rc.failed()) return rc;
        // Their old entries go first, so that only the extents sent now remain in them.
        for (const MblkTrigger& trigger : refreshed_)
            if (Rc rc = tables_.beginAnew(trigger.megablock); rc.failed()) return rc;
        ExtentRecorder recorder(tables_);
        for (const vmExtent& extent : extents_) {
            bool isNew = false;
            if (Rc rc = recorder.VmProcessExtent(extent, isNew); rc.failed()) return rc;
        }
        // A disk read whole has no earlier size to correct: what is sent is all there is.
        if (!plan_.goesOn) {
            onDisk_ = lengthOf(extents_) * diskSectorSize;
            return rc::success;
        }
        const Rc rc = tables_.covered(touched_, plan_.capacity * diskSectorSize, after);
        // Only touched megablocks can differ, so the rest needs no count. With 500 MB last time,
        // and 40 MB before and 55 MB after in the touched ones, it is 515 MB.
        if (isKnown) onDisk_ = plan_.last.sizeOnDisk + after - before;
        return rc;
    }

    vmBackupData_t& backup_;
    const DiskToSend& disk_;
    const DiskPlan& plan_;
    VolumeControl tables_;
    EarlierJob earlier_;
    std::set<Megablock> touched_;
    std::vector<MblkTrigger> refreshed_;
    Areas extents_;
    std::uint64_t onDisk_ = 0;  // bytes that the tables tell; 0: nobody knows
};

std::uint8_t roundedUp(double ratio) {
    return static_cast<std::uint8_t>(std::min(std::ceil(ratio), 255.0));
}

// How much more than the changes was sent, in a hundred of what is in use; and how many objects a megablock
// has. Each at most 255.
void VmCalculateChangeRatios(const SentDisks& sent, VmObjInfo& info) {
    // With 100 sectors changed, 150 sent and 1000 in use, cbtRatio is 50 / 1000 * 100 = 5. Ten
    // objects in 4 megablocks give 2.5, so fragRatio is 3. Where nothing was counted the ratio is
    // 0, which avoids a division by zero.
    const auto joined = static_cast<double>(sent.joined), changed = static_cast<double>(sent.changed);
    info.cbtRatio = sent.inUse == 0
                        ? 0
                        : roundedUp(std::max(joined - changed, 0.0) / static_cast<double>(sent.inUse) * 100);
    info.fragRatio =
        sent.megablocks == 0 ? 0 : roundedUp(static_cast<double>(sent.dataObjects) / sent.megablocks);
}

}  // namespace

// Turns failures that need explaining into a message and a code for the caller; others pass
// unchanged. Should posting fail, the backup's own failure still counts.
Rc VmSendDisk(vmBackupData_t& backup, const DiskToSend& disk, std::u16string_view folder, SentDisks& sent) {
    DiskPlan plan;
    if (Rc rc = planDisk(backup, disk, plan); rc.failed()) return rc;
    const Rc rc = DiskJob(backup, disk, folder, plan).send(sent);
    if (rc == rc::diskUnread) {
        (void)vmPostStatusMessage(backup, VmMessageKind::error, 26555, diskName(disk.number), backup.vmName,
                                  typedPathOf(disk.location));
        // The caller gets the same code as for a local file cut short, but the message names the
        // disk and its path.
        return rc::controlFileCutShort;
    }
    if (rc == rc::controlFileCutShort) {
        (void)vmPostStatusMessage(backup, VmMessageKind::error, 14169, backup.vmName, folder);
        return rc;
    }
    if (rc != rc::diskFull) return rc;
    // The server tells of its own disk in other words: this is the one with the tables.
    (void)vmPostStatusMessage(backup, VmMessageKind::error, 24477, backup.vmName, folder);
    return rc::vmBackupFailed;
}

Rc tellSent(vmBackupData_t& backup, const SentDisks& sent) {
    const auto capacity = utFormatByteCount(sent.capacity), changed = utFormatByteCount(sent.bytes),
               travelled = utFormatByteCount(backup.stats.transferred);
    {
        // Held for the log entry only and released at the end of the block, before the message is
        // posted.
        const SessionLock lock(*backup.session);
        (void)cuLogEvent(eventTo::server, backup.session.get(), 12109, backup.vmName, capacity, changed,
                         travelled);
    }
    return vmPostStatusMessage(backup, VmMessageKind::information, 12109, backup.vmName, capacity, changed,
                               travelled);
}

void noteSent(const SentDisks& sent, VmOperation operation, VmObjInfo& info) {
    info.objCount = sent.dataObjects;
    info.totalIncrementalSize = sent.bytes;
    info.numberOfDisks = static_cast<std::uint16_t>(sent.disks);
    // The counts behind the ratios are gathered in choose for ifIncr only, so other operations
    // leave both fields of info untouched.
    if (operation == VmOperation::ifIncr) VmCalculateChangeRatios(sent, info);
}

}  // namespace zar
