#include "vm/instant/instant_restore.h"

#include <algorithm>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/uuid.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "system/machine/commands.h"
#include "system/paths/file_removal.h"
#include "vm/machine/codes.h"
#include "vm/machine/iscsi_disks.h"
#include "vm/machine/lookups.h"
#include "vm/model/codes.h"
#include "vm/model/host_functions.h"
#include "vm/model/machine_folder.h"
#include "vm/mount/mount_list.h"
#include "vm/mover/backup_queries.h"
#include "vm/restore/codes.h"
#include "vm/restore/machine_description.h"
#include "vm/restore/new_machine.h"

namespace zar {
namespace {

constexpr std::uint32_t moving = 2, lookedAt = 3;

std::string newTargetName(const std::string& machine) {
    constexpr std::size_t longest = 64;
    return visdkMakeIscsiName(machine).substr(0, longest) + '-' + uuidCreate().text().substr(0, 8);
}

Rc readVariables(vmAPISendData& api, const BackupContents& backup, std::vector<std::uint8_t>& variables) {
    return backup.firmware ? readObject(api, backup.firmware, variables) : rc::success;
}

}  // namespace

FullVMInstantRestore::FullVMInstantRestore(std::shared_ptr<SessionObject> session, News news)
    : session_(std::move(session)),
      news_(std::move(news)),
      list_(mountListPath("InstantRestoreDataSet.xml"), "InstantRestoreData") {}

// --- The list ---

Rc FullVMInstantRestore::save(const InstantRestoreDataSet& record) {
    return list_.change([&](std::vector<InstantRestoreDataSet>& all) {
        const auto old = std::ranges::find(all, record.NewVMName, &InstantRestoreDataSet::NewVMName);
        old == all.end() ? all.push_back(record) : void(*old = record);
    });
}

Rc FullVMInstantRestore::forget(const InstantRestoreDataSet& record) {
    return list_.change([&](std::vector<InstantRestoreDataSet>& all) {
        std::erase_if(all, [&](const auto& one) { return one.NewVMName == record.NewVMName; });
    });
}

// --- The way to the host ---

// Nothing when it is gone. It is known by its UUID: another one may have its name now.
Rc FullVMInstantRestore::find(const InstantRestoreDataSet& record, std::optional<Machine>& machine) {
    if (record.VMUUID.empty()) return {};  // it was never started
    Machine found;
    const Rc rc = visdk()->visdkFindVmByUuid(vimP(), toUtf16(record.VMUUID), found.vm, false);
    if (rc == rc::machineMissing) return {};
    if (rc.failed()) return rc;
    std::int32_t state = host::powerState::unknown;
    if (const Rc asked = visdk()->visdkGetVmPowerStateProp(vimP(), found.vm, state); asked.failed())
        return asked;
    std::vector<VmDiskDevice> disks;
    if (const Rc asked = visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), found.vm, disks, nullptr);
        asked.failed())
        return asked;
    found.runs = state != host::powerState::off;
    for (const VmDiskDevice& disk : disks)
        for (const vmFileLevelRestoreDiskData& target : record.Disks)
            found.needsBackup |= disk.backingFile.starts_with(target.WindowsPath + '/');
    machine = found;
    return {};
}

// The new disks are empty: in their place come some that lie upon those of the backup.
Rc FullVMInstantRestore::layUpon(Reference vm, const std::string& target) {
    std::vector<VmDiskDevice> disks;
    if (const Rc rc = visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), vm, disks, nullptr); rc.failed())
        return rc;
    const MachineFolder folder(session_->options()->vmBackDir, toUtf16(record_.NewVMName), toUtf16(target));
    if (const Rc rc = folder.make(); rc.failed()) return rc;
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

Rc FullVMInstantRestore::start(const InstantRequest& request, std::uint32_t type) {
    if (const Rc rc = hosts_.vmBackupInit(session_->optionSet, MachineTask::restore); rc.failed()) return rc;
    const Options options = session_->options();
    record_ = {};
    record_.RestoreType = type;
    record_.OriginalMachineName = toUtf8(request.machine);
    record_.NewVMName = options->vmName.empty() ? record_.OriginalMachineName : toUtf8(options->vmName);
    const DateTexts now = dateToStrings(dateGetCurrent());
    record_.Date = now.date;
    record_.Time = now.time;
    if (const Rc rc = list_.read(); rc.failed()) return rc;
    if (std::ranges::find(list_.records(), record_.NewVMName, &InstantRestoreDataSet::NewVMName) !=
        list_.records().end())
        return rc::vmNameInUse;

    std::unique_ptr<vmAPISendData> api;
    if (const Rc rc = vmVddkQueryVMInit(session_, api); rc.failed()) return rc;
    BackupContents backup;
    visdkVmDeviceOptions description;
    std::vector<std::uint8_t> variables;
    Rc rc = vmGetRestoreDetails(*api, request.machine, request.notLater, backup);
    if (rc.ok()) rc = readDescription(*api, backup, description);
    if (rc.ok()) rc = readVariables(*api, backup, variables);
    const Rc ended = vmVddkQueryVMTerm(std::move(api));
    if (rc.failed() || ended.failed()) return rc.failed() ? rc : ended;

    WardelforVEMounter agent;
    if (rc = agent.init(); rc.failed()) return rc;
    const std::string target = newTargetName(record_.NewVMName), folder = folderOfTarget(target);
    record_.Disks = {{target, target, folder}};
    if (rc = save(record_); rc.failed()) return rc;
    std::string why;
    rc = agent.createiSCSITarget({target, backup.vmName, backup.date, request.settings}, why);
    if (rc.failed()) news_.say(why);
    if (rc.ok()) {
        NewMachine machine(*options, description, request.mayReplace);
        rc = machine.vmCreateNewVmMachine();
        if (rc.ok()) rc = layUpon(machine.vm(), folder);
        if (rc.ok() && !variables.empty()) {
            const std::u16string file = mountListPath(target + ".nvram");
            rc = writeWholeFile(file, {variables});
            if (rc.ok()) rc = machine.UploadNvramFile(file);
            (void)psFileRemove(file);
        }
        if (rc.ok()) rc = machine.complete();
        if (rc.ok()) rc = visdk()->visdkGetVmMoRefUUID(vimP(), machine.vm(), record_.VMUUID);
        if (rc.ok()) rc = save(record_);
        if (rc.ok() && request.starts) rc = visdk()->visdkPowerOnVm(vimP(), machine.vm());
        if (rc.failed()) {
            if (const std::string said = visdk()->visdkGetLastSOAPError(); !said.empty()) news_.say(said);
            if (!record_.VMUUID.empty()) (void)visdk()->visdkDestroy(vimP(), machine.vm());
        }
    }
    if (rc.ok()) return rc;
    if (agent.removeiSCSITarget(target, InUse::stays).ok()) (void)forget(record_);
    return rc;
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

// The host does it, and goes on when this process ends.
Rc FullVMInstantRestore::move(Reference vm) {
    Reference task = nullptr;
    if (const Rc rc = visdk()->visdkRelocateVM(vimP(), vm, nullptr, task, true); rc.failed()) return rc;
    for (;;) {
        host::Answer<host::TaskInfo> info;
        const std::int32_t state = visdk()->visdkGetTaskStatus(vimP(), task, info, false);
        if (state == host::taskState::success) return {};
        if (state == host::taskState::error) return moveFailed;
        if (!news_.moves(info && info->progress ? *info->progress : 0)) return rc::abortedByUser;
        if (const Rc rc = psThreadDelay(std::chrono::milliseconds(500)); rc.failed()) return rc;
    }
}

// --- It ends ---

Rc FullVMInstantRestore::startVMCleanup(const std::u16string& name, Cleanup cleanup) {
    if (const Rc rc = hosts_.vmBackupInit(session_->optionSet, MachineTask::restore); rc.failed()) return rc;
    if (const Rc rc = list_.read(); rc.failed()) return rc;
    const auto known = std::ranges::find(list_.records(), toUtf8(name), &InstantRestoreDataSet::NewVMName);
    if (known == list_.records().end()) return noInstantRecord;
    const InstantRestoreDataSet record = *known;
    std::optional<Machine> machine;
    if (const Rc rc = find(record, machine); rc.failed()) return rc;
    if (machine && machine->needsBackup) {
        // Its UUID is in the list, and its disks hang on our target.
        if (cleanup == Cleanup::full) {
            if (const Rc rc = visdk()->visdkDestroy(vimP(), machine->vm); rc.failed()) return rc;
        } else if (record.RestoreType != moving || !machine->runs) {
            return stillNeedsBackup;
        } else if (const Rc rc = move(machine->vm); rc.failed()) {
            return rc;
        }
    } else if (machine && cleanup == Cleanup::full) {
        news_.say(record.NewVMName + " has disks of its own by now, so it stays.");
    }
    WardelforVEMounter agent;
    if (const Rc rc = agent.init(); rc.failed()) return rc;
    for (const vmFileLevelRestoreDiskData& target : record.Disks)
        if (const Rc rc = agent.removeiSCSITarget(target.ShortName, InUse::stays); rc.failed()) return rc;
    return forget(record);
}

}  // namespace zar
