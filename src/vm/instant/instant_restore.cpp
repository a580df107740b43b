/*
 * Runs a machine straight from its backup, to be looked at or to move to its own disks meanwhile.
 * After reading the backup, start enters a record in the list, lets the mount agent show the
 * backup's disks, and makes a machine whose disks lie upon them. The record is saved before the
 * disk files are replaced and again before the machine is completed, so that a later run can clean
 * up after one that was killed. Moving and ending are left to MachineMove, which works on the same
 * list.
 */
#include "vm/instant/instant_restore.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/lock_file.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/shown_lines.h"
#include "base/text/uuid.h"
#include "base/text/words.h"
#include "base/trace/trace_flags.h"
#include "options/node_name.h"
#include "platform/names/path_map.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "settings/current_options.h"
#include "settings/step_news.h"
#include "system/machine/commands.h"
#include "system/paths/file_removal.h"
#include "vm/instant/codes.h"
#include "vm/machine/disk_removal.h"
#include "vm/machine/lookups.h"
#include "vm/machine/work_folders.h"
#include "vm/model/codes.h"
#include "vm/model/host_functions.h"
#include "vm/model/machine_folder.h"
#include "vm/mount/file_level_restore.h"
#include "vm/mount/mount_list.h"
#include "vm/mover/backup_queries.h"
#include "vm/restore/codes.h"
#include "vm/restore/directory_repair.h"
#include "vm/restore/disk_plan.h"
#include "vm/restore/new_machine.h"

namespace zar {
namespace {

constexpr MachineEvents accessEvents{14902, 14903, 14904}, restoreEvents{14905, 14906, 14907},
    endEvents{14908, 14909, 14910};

std::string uuidOf(const std::u16string& machine) {
    visdkVmDeviceOptions wanted;
    wanted.name = toUtf8(machine);
    Reference datacenter = nullptr, vm = nullptr;
    std::string uuid;
    if (visdkFindVmDatacenter(vimP(), wanted, datacenter).ok() &&
        visdkFindVmByName(vimP(), datacenter, wanted, vm).ok() && vm)
        (void)visdk()->visdkGetVmMoRefUUID(vimP(), vm, uuid);
    // findRecord compares this with VMUUID. An empty text would match the first record that has no
    // UUID yet, so a failed lookup gives a text that is no UUID.
    return uuid.empty() ? "-" : uuid;  // records of what never started have none
}

std::string newTargetName(const std::string& machine) {
    std::size_t longest = 64;
    // At most 64 characters of the name, a dash and 8 of a fresh UUID, 73 in all. The last part
    // keeps two starts of the same machine apart.
    return visdkMakeIscsiName(machine).substr(0, longest) + '-' + uuidCreate().text().substr(0, 8);
}

// Shows others that a start is still at work. endKilledStart takes a lock file that it can lock
// itself for the leftover of a start that was killed, and one that it can't lock for a start that
// goes on.
class StartLock {
public:
    explicit StartLock(const InstantRestoreDataSet& record) : file_(lockOfStart(record)) {
        if (lock_.open(file_).ok()) (void)lock_.lock(psLockFile::Wait::no);
    }
    // The body runs before lock_ is destroyed, so the file goes while the lock is still held.
    ~StartLock() { (void)psFileRemove(file_); }
    StartLock(const StartLock&) = delete;
    StartLock& operator=(const StartLock&) = delete;

private:
    const std::u16string file_;
    psLockFile lock_;
};

Rc readVariables(vmAPISendData& api, const BackupContents& backup, std::vector<std::uint8_t>& variables) {
    // Without firmware data this succeeds and leaves variables empty, and makeMachine then uploads
    // nothing.
    return backup.firmware ? readObject(api, backup.firmware, variables) : rc::success;
}

}  // namespace

Rc showBackupsAgain(const std::function<void(const std::string&)>& say) {
    InstantRestoreList list;
    if (const Rc rc = list.read(); rc.failed()) return rc;
    vmFileLevelRestoreMounter agent;
    if (const Rc rc = agent.init(); rc.failed()) return rc;
    // One target that fails doesn't keep the others from being shown; the first failure is what
    // the caller gets.
    FirstFailure failure;
    for (const InstantRestoreDataSet& record : list.records())
        for (const vmFileLevelRestoreDiskData& target : record.Disks) {
            // Its volumes can still be reached, so it is left as it is. Otherwise the remains are
            // hidden first and the target is shown anew.
            if (psFileExists(windowsPathOf(target.WindowsPath + "/volumes"))) continue;
            std::string why;
            Rc rc = agent.hideDisks(record.OriginalMachineName, target, InUse::goes);
            if (rc.ok()) rc = agent.showDisks(targetOf(record, target), why);
            say(rc.ok() ? nlMsgText(24745, record.NewVMName) : record.NewVMName + ": " + why);
            failure.note(rc);
        }
    return failure.result();
}

FullVMInstantRestore::FullVMInstantRestore(std::shared_ptr<SessionObject> session, InstantNews news)
    : session_(std::move(session)), news_(std::move(news)) {}

// The new disks are empty: in their place come some that lie upon those of the backup.
Rc FullVMInstantRestore::layUpon(Reference vm, const std::string& target) {
    std::vector<VmDiskDevice> disks;
    if (const Rc rc = visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), vm, disks, nullptr); rc.failed())
        return rc;
    // A single enciphered disk refuses the whole machine, before any disk file is noted or
    // replaced.
    if (std::ranges::any_of(disks, &VmDiskDevice::isEnciphered)) {
        news_.say(nlMsgText(24746, record_.NewVMName));
        return rc::machineBusy;
    }
    const MachineFolder folder(session_->options()->vmBackDir, toUtf16(record_.NewVMName),
                               toUtf16(uuidCreate().text()));
    if (const Rc rc = folder.make(); rc.failed()) return rc;
    // Saved before the first file is copied: if the process dies in between, the record already
    // names the files that lie upon the backup.
    for (const VmDiskDevice& disk : disks) record_.Changes.push_back({disk.path});
    if (const Rc rc = list_.save(record_); rc.failed()) return rc;
    FirstFailure failure;
    for (const VmDiskDevice& disk : disks) {
        const std::u16string file = folder.below(workDisk);
        // For the target /mnt/x and the disk number 2 the backing file is /mnt/x/disk2. QEMU reads
        // from it whatever the new qcow2 file doesn't hold and writes only to the new file. No
        // size is given, so qemu-img takes that of the backing file; the target must be shown by
        // then.
        const std::string backing = formatNarrow("%s/disk%d", target, diskNumberOf(disk.label));
        ProgramResult result;
        failure.note(psCmdExecute({.arguments = {u"qemu-img", u"create", u"-q", u"-f", u"qcow2", u"-F",
                                                 u"raw", u"-b", toUtf16(backing), toUtf16(typedPathOf(file))},
                                   .output = Program::Output::capture},
                                  result));
        // That the program could be run doesn't mean that it succeeded: its exit status is looked
        // at separately, and its own words are told.
        if (failure.result().ok() && result.status != 0) {
            news_.say(result.output);
            failure.note(rc::systemError);
        }
        // Each disk uses the same work file, so it must be copied before the next one is made.
        // After a failure no further disk is replaced, but the loop still removes each work file.
        if (failure.result().ok()) failure.note(visdk()->visdkCopyFileToDatastore(vimP(), file, disk.path));
        (void)psFileRemove(file);
    }
    (void)folder.remove();
    return failure.result();
}

// A domain controller that came up with its old directory would spread it. Machines in folders have no host
// that could run them from here.
Rc FullVMInstantRestore::checkKind(vmAPISendData& api, const BackupContents& backup) const {
    // All these checks come before the new record and the target exist, so a refusal leaves
    // nothing of this start to undo.
    if (const Rc rc = vmRestoreSanityCheck(backup); rc.failed()) return rc;
    bool isInFolder = false;
    if (const Rc rc = vmLiesInFolder(api, backup.fs, isInFolder); rc.failed()) return rc;
    if (isInFolder) {
        const std::string typed = nameForShell(toUtf8(backup.vmName));
        nlPrintf(27975, backup.vmName, typed, typed);
        return rc::invalidParameter;
    }
    return hasOutdatedDirectory(backup.info) ? rc::directoryOutdated : rc::success;
}

// Asked between the long steps, so that an interruption takes the same way out as a failure.
Rc FullVMInstantRestore::interrupted() const {
    return news_.isInterrupted() ? rc::abortedByUser : Rc();
}

// Which parts of the disks have data is asked only where whole disks would not fit.
Rc FullVMInstantRestore::checkRoom(std::uint64_t room, vmAPISendData& api,
                                   const BackupContents& backup) const {
    std::uint64_t needed = 0;
    for (const DiskRestoreData& disk : backup.disks) needed += disk.diskObjInfo.capacity;
    // With 120 GB free, two disks of 100 GB don't fit whole. If their plans come to 30 and 40 GB,
    // 70 GB are needed and the move may go ahead. Disks that take their room at once are refused
    // without asking for plans.
    if (needed <= room) return {};
    if (takesRoomAtOnce(*session_->options())) return rc::datastoreTooSmall;
    needed = 0;
    for (const DiskRestoreData& disk : backup.disks) {
        if (disk.diskObjInfo.status != 0) continue;  // it was left out
        DiskPlan plan;
        if (const Rc rc = plan.read(api, backup, disk); rc.failed()) return rc;
        needed += plan.bytes();
    }
    return needed > room ? rc::datastoreTooSmall : rc::success;
}

// Where its disks end up must be there, with room for them, before anything is made.
Rc FullVMInstantRestore::chooseDatastores(vmAPISendData& api, const visdkVmDeviceOptions& description,
                                          const BackupContents& backup) {
    const Options options = session_->options();
    // The option comes first, then the first disk that names a datastore, and last the one in the
    // machine's own path.
    std::string name = toUtf8(options->datastore);
    description.devices.eachDisk([&](const visdkVirtualDevice& disk) {
        if (name.empty()) name = disk.datastoreName;
    });
    if (name.empty()) name = datastoreOf(description.vmPathName);
    Reference datacenter = nullptr;
    if (const Rc rc = visdkFindVmDatacenter(vimP(), description, datacenter); rc.failed()) return rc;
    // Both datastores must be there and accessible, but room is checked only where the disks end
    // up. The temporary one gets just what is written until the move is over.
    for (const std::string& each : {name, toUtf8(options->vmTempDatastore)}) {
        FoundDatastore found;
        if (each.empty()) continue;
        if (const Rc rc = visdkFindVMDatastore(vimP(), datacenter, each, found);
            rc.failed() || !found.isAccessible) {
            tellMissingDatastore(each);
            return rc::datastoreUnusable;
        }
        if (each != name || testFlag(TEST_VMINSTREST_DISABLE_VMSIZE_CHECK)) continue;
        host::Answer<host::HostObject> answer;
        (void)visdk()->visdkGetAnyTypeMoRefProp(vimP(), found.datastore, "info", answer);
        // When the host doesn't tell the free space, the check is left out and the restore goes
        // on.
        if (const auto* const info = host::as<host::DatastoreInfo>(answer.get()))
            if (const Rc rc = checkRoom(static_cast<std::uint64_t>(info->freeSpace), api, backup);
                rc.failed())
                return rc;
    }
    // With no temporary datastore the disks are made where they will stay, so TargetDatastore
    // remains empty.
    if (options->vmTempDatastore.empty()) return {};
    record_.TargetDatastore = name;
    FoundDatastore target;
    // A query that fails leaves this false; only a clear yes from the host refuses the datastore.
    bool isExchangeable = false;
    if (name != toUtf8(options->vmTempDatastore) &&
        visdkFindVMDatastore(vimP(), datacenter, name, target).ok() && target.datastore)
        (void)visdk()->visdkGetBoolTypeMoRefProp(vimP(), target.datastore, "summary.exchangeable",
                                                 isExchangeable);
    if (isExchangeable) nlPrintf(17730, name);
    return isExchangeable ? rc::datastoreUnusable : rc::success;
}

// Needs the target to be shown already, because layUpon puts the new disks upon it. The machine is
// made, its disks are exchanged and its firmware variables uploaded, and only then is it completed
// and, if asked for, powered on.
Rc FullVMInstantRestore::makeMachine(const InstantRequest& request, visdkVmDeviceOptions& description,
                                     const std::vector<std::uint8_t>& variables) {
    const Options options = session_->options();
    const std::string& folder = record_.Disks.front().WindowsPath;
    tellStep(2440, record_.NewVMName);
    NewMachine machine(*options, description, request.mayReplace);
    if (const Rc rc = machine.vmCreateNewVmMachine(); rc.failed()) return rc;
    if (const Rc rc = layUpon(machine.vm(), folder); rc.failed()) return rc;
    if (!variables.empty()) {
        // Named after the target, not the machine. It is only needed for the upload and goes
        // whether that worked or not.
        const std::u16string file = mountListPath(record_.Disks.front().ShortName + ".nvram");
        Rc rc = writeWholeFile(file, {variables});
        if (rc.ok()) rc = machine.UploadNvramFile(file);
        (void)psFileRemove(file);
        if (rc.failed()) return rc;
    }
    if (const Rc rc = interrupted(); rc.failed()) return rc;
    // The old machine's disks are noted before complete. They are given up only once the new
    // machine has been powered on; when it isn't started here, the record keeps them for later.
    if (machine.keepsOld())
        for (const std::string& disk : machine.oldDisks()) record_.Replaced.push_back({disk});
    record_.VMUUID = machine.uuid();  // known before it is there: whoever is killed now finds it again
    if (const Rc rc = list_.save(record_); rc.failed()) return rc;
    Rc rc = machine.complete();
    if (rc.ok() && request.starts) {
        rc = interrupted();
        if (rc.ok()) tellStep(2441, record_.NewVMName);
        if (rc.ok()) rc = visdk()->visdkPowerOnVm(vimP(), machine.vm());
    }
    if (rc.ok()) {
        if (request.starts) (void)forgetReplaced(machine.vm(), textsOf(record_.Replaced));
        return rc;
    }
    // Tells why it failed, in the host's own words if it left any. After an interruption by the
    // user nothing is said.
    if (rc == rc::machineBusy)
        news_.say(nlMsgText(24747, record_.NewVMName));
    else if (const std::string said = visdk()->visdkGetLastSOAPError();
             !said.empty() && rc != rc::abortedByUser)
        news_.say(said);
    // The one before is there again. When the host does not answer, what is left still needs the backup.
    return visdk()->visdkDestroy(vimP(), machine.vm()).ok() ? rc : rc::stillNeedsBackup;
}

// One that was killed before its machine was there is in nobody's way.
Rc FullVMInstantRestore::endKilledStart() {
    const auto known =
        std::ranges::find(list_.records(), record_.NewVMName, &InstantRestoreDataSet::NewVMName);
    if (known == list_.records().end()) return {};
    // A copy, since known points into the list, and MachineMove gets that list to work with.
    const InstantRestoreDataSet left = *known;
    psLockFile start;
    const std::u16string lock = lockOfStart(left);
    // A file that is there but can't be locked belongs to a start at work, whose machine must be
    // left alone. Without a file, or with one that can be locked, makeWay deals with the record.
    if (psFileExists(lock) && (start.open(lock).failed() || start.lock(psLockFile::Wait::no).failed()))
        return rc::stillNeedsBackup;
    return MachineMove(list_, news_, left).makeWay();
}

Rc FullVMInstantRestore::start(const InstantRequest& request, std::uint32_t type) {
    tellStep(type == InstantRestoreDataSet::moving ? MessageNumber(2404) : MessageNumber(2405),
             request.machine);
    if (const Rc rc = hosts_.vmBackupInit(session_->optionSet, MachineTask::restore); rc.failed()) return rc;
    const Options options = session_->options();
    // The object may have been used before, and nothing of an earlier machine may get into the new
    // record.
    record_ = {};
    record_.RestoreType = type;
    record_.OriginalMachineName = toUtf8(request.machine);
    record_.DataMoverNodeName = toUtf8(options->nodeName);
    // A machine db1 runs again as db1 unless the options give another name. All later searches in
    // the list go by this name.
    record_.NewVMName = options->vmName.empty() ? record_.OriginalMachineName : toUtf8(options->vmName);
    const DateTexts now = dateToStrings(dateGetCurrent());
    record_.TimeStamp = {now.date, now.time};
    record_.ESXiHost = toUtf8(options->host.empty() ? optComputerName() : options->host);
    record_.iSCSIserverAddress = toUtf8(options->vmIscsiServerAddress);
    tellStep(2423, record_.ESXiHost);
    for (const std::u16string& setting : request.settings) record_.Settings.push_back({toUtf8(setting)});
    if (const Rc rc = list_.read(); rc.failed()) return rc;
    // Goes before the backup is queried: a leftover record under the same name would make add
    // refuse the new one.
    if (const Rc rc = endKilledStart(); rc.failed()) return rc;

    std::unique_ptr<vmAPISendData> api;
    if (const Rc rc = vmVddkQueryVMInit(session_, api); rc.failed()) return rc;
    BackupContents backup;
    visdkVmDeviceOptions description;
    std::vector<std::uint8_t> variables;
    Rc rc = vmGetRestoreDetails(*api, request.machine, request.notLater, backup);
    if (rc.ok()) rc = checkKind(*api, backup);
    if (rc.ok()) rc = readDescription(*api, backup, description, request.disks);
    if (rc.ok()) rc = readVariables(*api, backup, variables);
    if (rc.ok()) tellStep(2429, record_.ESXiHost);
    if (rc.ok()) leaveDevices(*options, description);
    // A machine that is only looked at doesn't move, so no datastore needs room for its whole
    // disks.
    if (rc.ok() && type == InstantRestoreDataSet::moving) rc = chooseDatastores(*api, description, backup);
    // The query session is ended on success and on failure alike. If both went wrong, the earlier
    // failure is returned.
    const Rc ended = vmVddkQueryVMTerm(std::move(api));
    if (rc.failed() || ended.failed()) return rc.failed() ? rc : ended;

    vmFileLevelRestoreMounter agent;
    if (rc = agent.init(); rc.failed()) return rc;
    record_.iSCSIinitiatorName = toUtf8(optComputerName());
    // One target carries all disks of the machine, which is why Disks.front() is used throughout.
    record_.Disks = {describeTarget(newTargetName(record_.NewVMName), record_.iSCSIinitiatorName)};
    record_.BackupDate = dateForAgent(backup.date);
    // The name of the lock comes from Disks, so they must be set by now. It is taken before the
    // record is added, or another process could find the record unlocked and take this start for a
    // killed one.
    const StartLock lock(record_);
    // Can still fail although endKilledStart found the name free: another start may have taken it
    // while the backup was read.
    if (rc = list_.add(record_); rc.failed()) return rc;
    std::string why;
    tellStep(2437, record_.OriginalMachineName, record_.Disks.front().ShortName);
    rc = agent.showDisks(targetOf(record_, record_.Disks.front()), why);
    if (rc.failed() && interrupted().ok()) news_.say(why);
    if (rc.ok()) rc = interrupted();
    if (rc.ok()) rc = makeMachine(request, description, variables);
    if (rc.ok()) {
        if (request.starts) (void)cuLogEvent(eventTo::server, session_.get(), 14911, record_.NewVMName);
        return rc;
    }
    // The new machine could not be removed and may still read from the target, so both the target
    // and the record stay.
    if (rc == rc::stillNeedsBackup) return rc;
    // The record is forgotten only once the disks are hidden. If they are still in use it stays,
    // and a later cleanup can find them.
    if (agent.hideDisks(record_.OriginalMachineName, record_.Disks.front(), InUse::stays).ok()) {
        // Also when it could not be shown: the server may have been told before that it is needed.
        (void)agent.letGo(targetOf(record_, record_.Disks.front()), why);
        (void)list_.forget(record_);
    }
    // Ctrl-C reaches the programs that were at work, too, and they fail.
    return interrupted().ok() ? rc : rc::abortedByUser;
}

// What was typed wrongly, or was interrupted, is told by who asked.
Rc FullVMInstantRestore::startAndTell(const InstantRequest& request, std::uint32_t type) {
    const Rc rc = start(request, type);
    if (rc.failed() && rc != rc::abortedByUser && rc != rc::nothingFound && rc != rc::invalidFileSystem)
        nlPrintf(2411, request.machine, rc);
    return rc;
}

Rc FullVMInstantRestore::startVerification(const InstantRequest& request) {
    // Ends with the machine running from its backup; no move follows, and it stays so until
    // startVMCleanup is called for it.
    return vmVddkFileLevelRestoreVM(session_.get(), request.machine, accessEvents,
                                    [&] { return startAndTell(request, InstantRestoreDataSet::lookedAt); });
}

Rc FullVMInstantRestore::startInstantRestore(const InstantRequest& request) {
    return vmVddkFileLevelRestoreVM(session_.get(), request.machine, restoreEvents, [&] {
        // Starting and moving are one piece of work for the events, so a move that fails counts as
        // a failed restore even though the machine was started.
        if (const Rc rc = startAndTell(request, InstantRestoreDataSet::moving); rc.failed()) return rc;
        news_.say(nlMsgText(2461, record_.NewVMName));
        InstantRestoreDataSet record;
        const Rc rc = findRecord(toUtf16(record_.NewVMName), record);
        return rc.ok() ? MachineMove(list_, news_, record).run(Cleanup::tidy) : rc;
    });
}

Rc FullVMInstantRestore::startVMCleanup(const std::u16string& name, Cleanup cleanup) {
    InstantRestoreDataSet record;
    if (const Rc rc = findRecord(name, record); rc.failed()) return rc;
    MachineMove move(list_, news_, record);
    const Rc rc = move.run(cleanup);
    // Asked after the run, since only then is it known whether the machine is there. A machine
    // that moved is never told as gone.
    const bool isGone = record.RestoreType == InstantRestoreDataSet::lookedAt && !move.isThere();
    if (rc.ok()) tellStep(isGone ? MessageNumber(2486) : MessageNumber(2518), record.NewVMName);
    return rc;
}

// Does no work of its own: the function it passes on just returns the result, so that the end of a
// cleanup done elsewhere gets its events.
void tellCleanup(SessionObject& session, const std::u16string& machine, Rc result) {
    (void)vmVddkFileLevelRestoreVM(&session, machine, endEvents, [result] { return result; });
}

void FullVMInstantRestore::wasReplaced(const std::u16string& machine) {
    // endKilledStart searches by this name, so it must be set first.
    record_.NewVMName = toUtf8(machine);
    // With no record for the machine there is nothing to clean up, and the host isn't set up for
    // nothing.
    if (list_.read().failed() ||
        std::ranges::find(list_.records(), record_.NewVMName, &InstantRestoreDataSet::NewVMName) ==
            list_.records().end())
        return;
    if (hosts_.vmBackupInit(optCurrentSet(), MachineTask::restore).ok()) (void)endKilledStart();
}

Rc FullVMInstantRestore::findRecord(const std::u16string& name, InstantRestoreDataSet& record) {
    // Must come first, because uuidOf asks the host when the name isn't in the list.
    if (const Rc rc = hosts_.vmBackupInit(optCurrentSet(), MachineTask::restore); rc.failed()) return rc;
    if (const Rc rc = list_.read(); rc.failed()) return rc;
    auto known = std::ranges::find(list_.records(), toUtf8(name), &InstantRestoreDataSet::NewVMName);
    if (known == list_.records().end())  // somebody has given it another name
        known = std::ranges::find(list_.records(), uuidOf(name), &InstantRestoreDataSet::VMUUID);
    if (known == list_.records().end()) return rc::notRestorable;
    record = *known;
    // On a disk a user works under the computer's name, at a server under his own.
    const auto isUsual = [](std::u16string_view node) {
        return node == optComputerName() || node == optOwnNodeName();
    };
    const std::u16string starter = toUtf16(record.DataMoverNodeName), ours = optGetCurrentOptions()->nodeName;
    // Say the computer is ALPHA and its own node name BETA. What ALPHA started, BETA may end, and
    // the other way round; what GAMMA started, neither may. A record without a starter is open to
    // all.
    if (!starter.empty() && starter != ours && !(isUsual(starter) && isUsual(ours))) {
        news_.say(nlMsgText(24748, record.NewVMName, record.DataMoverNodeName, record.DataMoverNodeName));
        return rc::startedByOtherNode;
    }
    return {};
}

}  // namespace zar
