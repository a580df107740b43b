#include "vm/instant/instant_restore.h"

#include <algorithm>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/uuid.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "options/node_name.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/machine/commands.h"
#include "system/paths/file_removal.h"
#include "vm/instant/codes.h"
#include "vm/instant/machine_status.h"
#include "vm/machine/codes.h"
#include "vm/machine/disk_removal.h"
#include "vm/machine/iscsi_disks.h"
#include "vm/machine/lookups.h"
#include "vm/model/codes.h"
#include "vm/model/host_functions.h"
#include "vm/model/machine_folder.h"
#include "vm/mount/mount_list.h"
#include "vm/mover/backup_queries.h"
#include "vm/restore/codes.h"
#include "vm/restore/disk_plan.h"
#include "vm/restore/machine_description.h"
#include "vm/restore/new_machine.h"

namespace zar {
namespace {

constexpr std::uint32_t moving = 2, lookedAt = 3;

constexpr char listRoot[] = "InstantRestoreData";

// Disks grow with what is written to them, unless people want their room taken at once.
bool takesRoomAtOnce(const clientOptions& options) {
    return options.vmDiskProvision == VmDiskProvision::thick &&
           options.setBy[static_cast<std::size_t>(OptionId::vmDiskProvision)] != 0;
}

std::string uuidOf(const std::u16string& machine) {
    visdkVmDeviceOptions wanted;
    wanted.name = toUtf8(machine);
    Reference datacenter = nullptr, vm = nullptr;
    std::string uuid;
    if (visdkFindVmDatacenter(vimP(), wanted, datacenter).ok() &&
        visdkFindVmByName(vimP(), datacenter, wanted, vm).ok() && vm)
        (void)visdk()->visdkGetVmMoRefUUID(vimP(), vm, uuid);
    return uuid.empty() ? "-" : uuid;  // records of what never started have none
}

std::string newTargetName(const std::string& machine) {
    constexpr std::size_t longest = 64;
    return visdkMakeIscsiName(machine).substr(0, longest) + '-' + uuidCreate().text().substr(0, 8);
}

Rc readVariables(vmAPISendData& api, const BackupContents& backup, std::vector<std::uint8_t>& variables) {
    return backup.firmware ? readObject(api, backup.firmware, variables) : rc::success;
}

std::vector<std::string> textsOf(const std::vector<InstantRestoreText>& records) {
    std::vector<std::string> texts;
    for (const InstantRestoreText& record : records) texts.push_back(record.Text);
    return texts;
}

}  // namespace

std::u16string instantRestoreList() {
    return mountListPath("InstantRestoreDataSet.xml");
}

std::map<std::string, std::string> machinesOnBackups() {
    RecordFile<InstantRestoreDataSet> list(instantRestoreList(), listRoot);
    std::map<std::string, std::string> machines;
    if (list.read().ok())
        for (const InstantRestoreDataSet& record : list.records())
            machines[record.VMUUID] = record.BackupDate;
    return machines;
}

Rc showBackupsAgain(const std::function<void(const std::string&)>& say) {
    RecordFile<InstantRestoreDataSet> list(instantRestoreList(), listRoot);
    if (const Rc rc = list.read(); rc.failed()) return rc;
    vmFileLevelRestoreMounter agent;
    if (const Rc rc = agent.init(); rc.failed()) return rc;
    FirstFailure failure;
    for (const InstantRestoreDataSet& record : list.records())
        for (const vmFileLevelRestoreDiskData& target : record.Disks) {
            if (psFileExists(windowsPathOf(target.WindowsPath + "/volumes"))) continue;
            MountTarget wanted{
                target, toUtf16(record.OriginalMachineName), dateOfAgent(record.BackupDate), {}};
            for (const InstantRestoreText& setting : record.Settings)
                wanted.settings.push_back(toUtf16(setting.Text));
            std::string why;
            Rc rc = agent.hideDisks(record.OriginalMachineName, target, InUse::goes);
            if (rc.ok()) rc = agent.showDisks(wanted, why);
            say(record.NewVMName + (rc.ok() ? " can be started: its backup is there again." : ": " + why));
            failure.note(rc);
        }
    return failure.result();
}

FullVMInstantRestore::FullVMInstantRestore(std::shared_ptr<SessionObject> session, News news)
    : session_(std::move(session)), news_(std::move(news)), list_(instantRestoreList(), listRoot) {}

// --- The list ---

Rc FullVMInstantRestore::readList() {
    return list_.read().ok() ? rc::success : rc::listUnusable;
}

Rc FullVMInstantRestore::save(const InstantRestoreDataSet& record) {
    const Rc rc = list_.change([&](std::vector<InstantRestoreDataSet>& all) {
        const auto old = std::ranges::find(all, record.NewVMName, &InstantRestoreDataSet::NewVMName);
        old == all.end() ? all.push_back(record) : void(*old = record);
    });
    return rc.ok() ? rc : rc::listUnusable;
}

Rc FullVMInstantRestore::forget(const InstantRestoreDataSet& record) {
    const Rc rc = list_.change([&](std::vector<InstantRestoreDataSet>& all) {
        std::erase_if(all, [&](const auto& one) { return one.NewVMName == record.NewVMName; });
    });
    return rc.ok() ? rc : rc::listUnusable;
}

// --- The way to the host ---

// Nothing when it is gone. It is known by its UUID: another one may have its name now.
Rc FullVMInstantRestore::find(const InstantRestoreDataSet& record, std::optional<Machine>& machine) {
    if (record.VMUUID.empty()) return {};  // it was never started
    const VirtualMachineStatus status(vimP(), record.VMUUID);
    if (status.result().failed() || !status.found()) return status.result();
    Machine found{.vm = status.vm(), .runs = status.powerState() != host::powerState::off};
    std::vector<VmDiskDevice> disks;
    if (const Rc asked = visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), found.vm, disks, nullptr);
        asked.failed())
        return asked;
    for (const VmDiskDevice& disk : disks) {
        if (!disk.liesUpon) return rc::readFailed;
        for (const vmFileLevelRestoreDiskData& target : record.Disks)
            found.needsBackup |= std::ranges::any_of(*disk.liesUpon, [&](const std::string& file) {
                return file.starts_with(target.WindowsPath + '/');
            });
    }
    machine = found;
    return {};
}

// The new disks are empty: in their place come some that lie upon those of the backup.
Rc FullVMInstantRestore::layUpon(Reference vm, const std::string& target) {
    std::vector<VmDiskDevice> disks;
    if (const Rc rc = visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), vm, disks, nullptr); rc.failed())
        return rc;
    if (std::ranges::any_of(disks, &VmDiskDevice::isEnciphered)) {
        news_.say(
            "A machine with an enciphered disk can't run from its backup; an ordinary restore brings it "
            "back.");
        return rc::machineBusy;
    }
    const MachineFolder folder(session_->options()->vmBackDir, toUtf16(record_.NewVMName),
                               toUtf16(uuidCreate().text()));
    if (const Rc rc = folder.make(); rc.failed()) return rc;
    for (const VmDiskDevice& disk : disks) record_.Changes.push_back({disk.path});
    if (const Rc rc = save(record_); rc.failed()) return rc;
    FirstFailure failure;
    for (const VmDiskDevice& disk : disks) {
        const std::u16string file = folder.below(u"disk.qcow2");
        const std::string backing = formatNarrow("%s/disk%d", target, diskNumberOf(disk.label));
        ProgramResult result;
        failure.note(psCmdExecute({.arguments = {u"qemu-img", u"create", u"-q", u"-f", u"qcow2", u"-F",
                                                 u"raw", u"-b", toUtf16(backing), toUtf16(typedPathOf(file))},
                                   .output = Program::Output::capture},
                                  result));
        if (failure.result().ok() && result.status != 0) {
            news_.say(result.output);
            failure.note(rc::systemError);
        }
        if (failure.result().ok()) failure.note(visdk()->visdkCopyFileToDatastore(vimP(), file, disk.path));
        (void)psFileRemove(file);
    }
    (void)folder.remove();
    return failure.result();
}

// --- It begins ---

Rc FullVMInstantRestore::interrupted() const {
    return news_.isInterrupted() ? rc::abortedByUser : Rc();
}

// Which parts of the disks have data is asked only where whole disks would not fit.
Rc FullVMInstantRestore::checkRoom(std::uint64_t room, vmAPISendData& api,
                                   const BackupContents& backup) const {
    std::uint64_t needed = 0;
    for (const DiskRestoreData& disk : backup.disks) needed += disk.diskObjInfo.capacity;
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
    std::string name = toUtf8(options->datastore);
    description.devices.eachDisk([&](const visdkVirtualDevice& disk) {
        if (name.empty()) name = disk.datastoreName;
    });
    if (name.empty()) name = datastoreOf(description.vmPathName);
    Reference datacenter = nullptr;
    if (const Rc rc = visdkFindVmDatacenter(vimP(), description, datacenter); rc.failed()) return rc;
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
        if (const auto* const info = host::as<host::DatastoreInfo>(answer.get()))
            if (const Rc rc = checkRoom(static_cast<std::uint64_t>(info->freeSpace), api, backup);
                rc.failed())
                return rc;
    }
    if (!options->vmTempDatastore.empty()) record_.TargetDatastore = name;
    return {};
}

Rc FullVMInstantRestore::makeMachine(const InstantRequest& request, visdkVmDeviceOptions& description,
                                     const std::vector<std::uint8_t>& variables) {
    const Options options = session_->options();
    const std::string& folder = record_.Disks.front().WindowsPath;
    NewMachine machine(*options, description, request.mayReplace);
    if (const Rc rc = machine.vmCreateNewVmMachine(); rc.failed()) return rc;
    if (const Rc rc = layUpon(machine.vm(), folder); rc.failed()) return rc;
    if (!variables.empty()) {
        const std::u16string file = mountListPath(record_.Disks.front().ShortName + ".nvram");
        Rc rc = writeWholeFile(file, {variables});
        if (rc.ok()) rc = machine.UploadNvramFile(file);
        (void)psFileRemove(file);
        if (rc.failed()) return rc;
    }
    if (const Rc rc = interrupted(); rc.failed()) return rc;
    if (machine.keepsOld())
        for (const std::string& disk : machine.oldDisks()) record_.Replaced.push_back({disk});
    record_.VMUUID = machine.uuid();  // known before it is there: whoever is killed now finds it again
    if (const Rc rc = save(record_); rc.failed()) return rc;
    Rc rc = machine.complete();
    if (rc.ok() && request.starts) {
        rc = interrupted();
        if (rc.ok()) rc = visdk()->visdkPowerOnVm(vimP(), machine.vm());
    }
    if (rc.ok()) {
        if (request.starts) (void)forgetOld(record_, machine.vm());
        return rc;
    }
    if (const std::string said = visdk()->visdkGetLastSOAPError(); !said.empty() && rc != rc::abortedByUser)
        news_.say(said);
    (void)visdk()->visdkDestroy(vimP(), machine.vm());  // the one before is there again
    return rc;
}

Rc FullVMInstantRestore::start(const InstantRequest& request, std::uint32_t type) {
    if (const Rc rc = hosts_.vmBackupInit(session_->optionSet, MachineTask::restore); rc.failed()) return rc;
    const Options options = session_->options();
    record_ = {};
    record_.RestoreType = type;
    record_.OriginalMachineName = toUtf8(request.machine);
    record_.DataMoverNodeName = toUtf8(options->nodeName);
    record_.NewVMName = options->vmName.empty() ? record_.OriginalMachineName : toUtf8(options->vmName);
    const DateTexts now = dateToStrings(dateGetCurrent());
    record_.Date = now.date;
    record_.Time = now.time;
    for (const std::u16string& setting : request.settings) record_.Settings.push_back({toUtf8(setting)});
    if (const Rc rc = readList(); rc.failed()) return rc;
    if (std::ranges::find(list_.records(), record_.NewVMName, &InstantRestoreDataSet::NewVMName) !=
        list_.records().end())
        return rc::stillNeedsBackup;

    std::unique_ptr<vmAPISendData> api;
    if (const Rc rc = vmVddkQueryVMInit(session_, api); rc.failed()) return rc;
    BackupContents backup;
    visdkVmDeviceOptions description;
    std::vector<std::uint8_t> variables;
    Rc rc = vmGetRestoreDetails(*api, request.machine, request.notLater, backup);
    if (rc.ok()) rc = readDescription(*api, backup, description);
    if (rc.ok()) rc = readVariables(*api, backup, variables);
    if (rc.ok() && type == moving) rc = chooseDatastores(*api, description, backup);
    const Rc ended = vmVddkQueryVMTerm(std::move(api));
    if (rc.failed() || ended.failed()) return rc.failed() ? rc : ended;

    vmFileLevelRestoreMounter agent;
    if (rc = agent.init(); rc.failed()) return rc;
    record_.iSCSIinitiatorName = toUtf8(optComputerName());
    record_.Disks = {describeTarget(newTargetName(record_.NewVMName), record_.iSCSIinitiatorName)};
    record_.BackupDate = dateForAgent(backup.date);
    if (rc = save(record_); rc.failed()) return rc;
    std::string why;
    rc = agent.showDisks({record_.Disks.front(), backup.vmName, backup.date, request.settings}, why);
    if (rc.failed() && interrupted().ok()) news_.say(why);
    if (rc.ok()) rc = interrupted();
    if (rc.ok()) rc = makeMachine(request, description, variables);
    if (rc.ok()) {
        if (request.starts) (void)cuLogEvent(eventTo::server, session_.get(), 14911, record_.NewVMName);
        return rc;
    }
    if (rc == rc::stillNeedsBackup) return rc;
    if (agent.hideDisks(record_.OriginalMachineName, record_.Disks.front(), InUse::stays).ok())
        (void)forget(record_);
    // Ctrl-C reaches the programs that were at work, too, and they fail.
    return interrupted().ok() ? rc : rc::abortedByUser;
}

Rc FullVMInstantRestore::startVerification(const InstantRequest& request) {
    return start(request, lookedAt);
}

Rc FullVMInstantRestore::startInstantRestore(const InstantRequest& request) {
    if (const Rc rc = start(request, moving); rc.failed()) return rc;
    news_.say(record_.NewVMName + " runs, and moves to its own disks meanwhile.");
    return startVMCleanup(toUtf16(record_.NewVMName), Cleanup::tidy);
}

// --- It moves ---

Rc FullVMInstantRestore::obey(StopWish wish, const InstantRestoreDataSet& record, Reference vm) const {
    if (wish == StopWish::move) return rc::abortedByUser;
    const Rc rc = remove(record, vm);
    return rc.failed() ? rc : rc::machineEnded;
}

// With its own disks, not with those that somebody has given it meanwhile.
Rc FullVMInstantRestore::remove(const InstantRestoreDataSet& record, Reference vm) {
    std::vector<std::string> disks;
    const Rc rc = disksThatGo(vm, textsOf(record.Changes), disks);
    return rc.ok() ? destroyWith(vm, disks) : rc;
}

Rc FullVMInstantRestore::forgetOld(const InstantRestoreDataSet& record, Reference vm) {
    return forgetReplaced(vm, textsOf(record.Replaced));
}

// A system that is just starting needs its disks for itself.
Rc FullVMInstantRestore::waitForGuest(const InstantRestoreDataSet& record, Reference vm) {
    constexpr int usual = 300, fewest = 60;
    const int most =
        testFlag(TEST_VMINSTREST_INSTANT_WAIT) ? testFlagNumber(TEST_VMINSTREST_INSTANT_WAIT) : usual;
    int needed = std::max(most / 10, fewest);
    bool hasStarted = false;
    for (int left = most; left > 0 && needed > 0; --left) {
        host::Answer<host::HostObject> answer;
        (void)visdk()->visdkGetAnyTypeMoRefProp(vimP(), vm, "guest", answer);
        const auto* const guest = host::as<host::GuestInfo>(answer.get());
        if (!guest || guest->toolsVersionStatus == "guestToolsNotInstalled") return {};
        std::int32_t state = host::powerState::unknown;
        if (visdk()->visdkGetVmPowerStateProp(vimP(), vm, state).ok() && state == host::powerState::off)
            return {};
        const bool answers = guest->toolsRunningStatus == "guestToolsRunning";
        if (answers && !std::exchange(hasStarted, true)) left = most;
        if (answers && guest->guestState == "running" && !guest->ipAddress.empty()) --needed;
        news_.progress(answers ? "Its system settles" : "Its system starts");
        if (const StopWish wish = news_.stops(); wish != StopWish::none) return obey(wish, record, vm);
        if (const Rc rc = psThreadDelay(std::chrono::seconds(1)); rc.failed()) return rc;
    }
    return {};
}

Rc FullVMInstantRestore::move(Reference vm, const InstantRestoreDataSet& record) {
    FoundDatastore place;
    if (!record.TargetDatastore.empty()) {
        Reference datacenter = nullptr;
        Rc rc = visdkFindVmDatacenter(vimP(), {}, datacenter);
        if (rc.ok()) rc = visdkFindVMDatastore(vimP(), datacenter, record.TargetDatastore, place);
        if (rc.failed() || !place.isAccessible) {
            tellMissingDatastore(record.TargetDatastore);
            return rc::datastoreUnusable;
        }
    }
    Reference task = nullptr;
    const bool thin = !takesRoomAtOnce(*optGetCurrentOptions());
    if (const Rc rc = visdk()->visdkRelocateVM(vimP(), vm, place.datastore, task, thin); rc.failed())
        return rc;
    for (;;) {
        host::Answer<host::TaskInfo> info;
        const std::int32_t state = visdk()->visdkGetTaskStatus(vimP(), task, info, false);
        if (state == host::taskState::success) return {};
        if (state == host::taskState::error) return rc::moveFailed;
        news_.progress(formatNarrow("%d %% moved", info && info->progress ? *info->progress : 0));
        if (const StopWish wish = news_.stops(); wish != StopWish::none) {
            const Rc rc = visdk()->visdkCancelTask(vimP(), task);
            return rc.failed() ? rc : obey(wish, record, vm);
        }
        if (const Rc rc = psThreadDelay(std::chrono::milliseconds(500)); rc.failed()) return rc;
    }
}

// --- It ends ---

// Its own disks stay; the files with what it wrote until it had them go, and what showed the backup.
Rc FullVMInstantRestore::end(const InstantRestoreDataSet& record, Reference vm) {
    std::vector<VmDiskDevice> disks;
    if (vm)
        if (const Rc rc = visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), vm, disks, nullptr); rc.failed())
            return rc;
    if (vm)
        if (const Rc rc = forgetOld(record, vm); rc.failed()) return rc;
    for (const InstantRestoreText& file : record.Changes)
        if (std::ranges::find(disks, file.Text, &VmDiskDevice::path) == disks.end() &&
            visdk()->visdkDeleteDatastoreFile(vimP(), nullptr, file.Text, nullptr) == rc::machineBusy) {
            news_.say(visdk()->visdkGetLastSOAPError() + " So the backup that it reads from stays, too.");
            return rc::machineBusy;
        }
    vmFileLevelRestoreMounter agent;
    if (const Rc rc = agent.init(); rc.failed()) return rc;
    for (const vmFileLevelRestoreDiskData& target : record.Disks)
        if (const Rc rc = agent.hideDisks(record.OriginalMachineName, target, InUse::stays); rc.failed())
            return rc;
    return forget(record);
}

Rc FullVMInstantRestore::startVMCleanup(const std::u16string& name, Cleanup cleanup) {
    if (const Rc rc = hosts_.vmBackupInit(optCurrentSet(), MachineTask::restore); rc.failed()) return rc;
    if (const Rc rc = readList(); rc.failed()) return rc;
    auto known = std::ranges::find(list_.records(), toUtf8(name), &InstantRestoreDataSet::NewVMName);
    if (known == list_.records().end())  // somebody has given it another name
        known = std::ranges::find(list_.records(), uuidOf(name), &InstantRestoreDataSet::VMUUID);
    if (known == list_.records().end()) return rc::notRestorable;
    const InstantRestoreDataSet record = *known;
    if (!record.DataMoverNodeName.empty() &&
        record.DataMoverNodeName != toUtf8(optGetCurrentOptions()->nodeName)) {
        news_.say(record.NewVMName + " was started by the node " + record.DataMoverNodeName +
                  ". -nodename=" + record.DataMoverNodeName + " speaks for it.");
        return rc::startedByOtherNode;
    }
    std::optional<Machine> machine;
    if (const Rc rc = find(record, machine); rc.failed()) return rc;
    Reference vm = machine ? machine->vm : nullptr;
    if (machine && machine->needsBackup) {
        // Its UUID is in the list, and its disks hang on our target.
        if (cleanup == Cleanup::full) {
            if (const Rc rc = remove(record, vm); rc.failed()) return rc;
            vm = nullptr;
        } else if (record.RestoreType != moving) {
            return rc::stillNeedsBackup;
        } else if (!machine->runs) {
            (void)move(vm, record);  // is refused, but what was there of new disks goes
            return rc::stillNeedsBackup;
        } else {
            Rc rc = waitForGuest(record, vm);
            if (rc.ok()) rc = move(vm, record);
            if (rc == rc::machineEnded) (void)end(record, nullptr);
            if (rc == rc::abortedByUser)
                news_.say(record.NewVMName + " goes on from its backup; -vmrestoretype=vmcleanup moves it.");
            if (rc.failed()) return rc;
            news_.say(record.NewVMName + " has its own disks now.");
        }
    } else if (machine && cleanup == Cleanup::full) {
        news_.say(record.NewVMName + " has disks of its own by now, so it stays.");
    }
    return end(record, vm);
}

}  // namespace zar
