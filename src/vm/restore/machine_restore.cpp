/*
 * Restores whole virtual machines from their backups, with one Run for each. A Run finds the
 * backup, reads its description and plans the disks before it has a new machine made; then it
 * writes the disks and the firmware, repairs the directory of a domain controller if need be, and
 * finishes. Each step relies on fields that earlier ones filled: backup_, then folder_,
 * description_ and plans_. Up to the disks a failure ends the restore, while later ones become
 * messages. MachineRestore registers this for the session and turns away requests that it doesn't
 * serve.
 */
#include "vm/restore/machine_restore.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <map>
#include <optional>
#include <ranges>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/uuid.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"
#include "settings/step_news.h"
#include "vm/machine/descriptor.h"
#include "vm/machine/devices.h"
#include "vm/machine/lookups.h"
#include "vm/machine/machine_hosts.h"
#include "vm/model/codes.h"
#include "vm/model/host_functions.h"
#include "vm/model/machine_folder.h"
#include "vm/model/task_status.h"
#include "vm/mover/run_summary.h"
#include "vm/mover/server_groups.h"
#include "vm/mover/session_start.h"
#include "vm/restore/codes.h"
#include "vm/restore/directory_repair.h"
#include "vm/restore/disk_plan.h"
#include "vm/restore/disk_transfer.h"
#include "vm/restore/new_machine.h"
#include "vm/tables/whole_files.h"

namespace zar {
namespace {

// Owns the connection to the host's disks and gives it up in its destructor. Disks opened over it
// have to be closed before that, so it must be declared ahead of them.
class OpenConnection {
public:
    ~OpenConnection() {
        if (!connection_) return;
        (void)visdk()->vddksdkDisconnect(connection_);
        (void)visdk()->vddksdkCleanup(connection_);
    }
    Rc open(Reference vm, const std::string& transport) {
        return visdk()->vddksdkConnectEx(vm->value, "", transport, connection_, false);
    }
    DiskConnection* get() const { return connection_; }

private:
    DiskConnection* connection_ = nullptr;
};

// Where a disk of the host lies on this computer; empty when that can't be told.
std::string localFileOf(const std::string& path) {
    const std::string datastore(datastoreOf(path));
    // For "[ssd] web/web.vmdk" the search starts behind the bracket and skips the blank, so begin
    // points at "web/web.vmdk". A path with nothing behind the bracket gives npos and thereby an
    // empty result.
    const std::size_t begin = path.find_first_not_of(' ', path.find(']') + 1);
    Reference datacenter = nullptr;
    FoundDatastore found;
    if (visdkFindVmDatacenter(vimP(), {}, datacenter).failed() || begin == path.npos ||
        visdkFindVMDatastore(vimP(), datacenter, datastore, found).failed() || !found.datastore)
        return {};
    host::Answer<host::HostObject> answer;
    (void)visdk()->visdkGetAnyTypeMoRefProp(vimP(), found.datastore, "info", answer);
    // The result of the call above is not looked at: an answer that is no DatastoreInfo gives null
    // here, and the caller gets an empty path.
    const auto* const info = host::as<host::DatastoreInfo>(answer.get());
    return info ? info->url + '/' + path.substr(begin) : std::string();
}

// One machine on its way.
class Run {
public:
    Run(restoreObj& restObj, const restoreSpec& spec)
        : restObj_(restObj), spec_(spec), options_(restObj.options) {
        // Gives the session a way to be started again for the same machine. The callback holds
        // this Run's address, and api_ is a member, so the two end together.
        api_.reopensBy([this] {
            return VmRestartAPISession(api_, restObj_.sessP, vmNameOf(spec_.srcFileSpec.fs.str()),
                                       {.disableDedup = true});
        });
    }
    ~Run() {
        (void)api_.endSession();
        // Empty when the restore ended before begin() set it, or when only findBackup() was
        // called.
        if (folder_) (void)folder_->remove();
    }

    // Whether there is one.
    Rc findBackup();
    // The server's log and the host's tasks tell of it.
    Rc run();

private:
    Rc bringBack();
    bool needsDirectoryRepair() const;
    Rc repairDirectory(Reference vm) const;
    Rc tellProgress(std::uint64_t bytes, double time);

    Rc begin();
    Rc planDisks();
    Rc connect(OpenConnection& connection, Reference vm) const;
    Rc restoreDisks(Reference vm);
    Rc restoreFirmware(NewMachine& machine);
    void finish(NewMachine& machine);
    Rc renewUuid(const NewMachine& machine);

    restoreObj& restObj_;
    const restoreSpec& spec_;
    const Options options_;
    MachineRun hosts_;
    vmAPISendData api_;
    std::optional<MachineFolder> folder_;  // of this restore alone: another may bring the same machine
    BackupContents backup_;
    visdkVmDeviceOptions description_;
    // By disk number, which is also the order in which the disks are written. A disk without a
    // plan gets no data.
    std::map<std::uint32_t, DiskPlan> plans_;
    vmVSphereTaskStatus task_;
    std::chrono::steady_clock::time_point asked_ =
        std::chrono::steady_clock::now();      // whether it is cancelled
    std::atomic<std::uint64_t> restored_ = 0;  // bytes
    // Cleared when the directory repair fails, so that finish() doesn't start a domain controller
    // in that state.
    bool mayStart_ = true;
};

Rc Run::findBackup() {
    // Passed as a function because despiteLostLines() has to be able to start the session itself.
    const auto start = [this] { return VmStartAPISession(restObj_.sessP, api_, {.disableDedup = true}); };
    if (const Rc rc = api_.despiteLostLines(start); rc.failed()) return rc;
    const std::u16string name = vmNameOf(spec_.srcFileSpec.fs.str());
    return vmGetRestoreDetails(api_, name, spec_.pitDate, backup_, spec_.srcFileSpec.fs.str());
}

Rc Run::begin() {
    if (const Rc rc = vmRestoreSanityCheck(backup_); rc.failed()) return rc;
    const std::u16string name = vmNameOf(spec_.srcFileSpec.fs.str());
    constexpr std::uint8_t notQuiesced = 0x20;
    // The bit is looked at only in backups of version 5 or later. It brings a message and doesn't
    // stop the restore.
    if (backup_.info.version >= 5 && (backup_.info.snapshotType & notQuiesced)) nlPrintf(14068, name);
    // The new UUID keeps two restores of one machine out of each other's files. restoreFirmware()
    // and repairDirectory() use folder_ unchecked, so begin() must run before them.
    folder_.emplace(restObj_.sessP->options()->vmBackDir, name, toUtf16(uuidCreate().text()));
    return {};
}

// All that is needed must be there before anything is made.
Rc Run::planDisks() {
    Rc result;
    const auto* const wanted = spec_.extras.find<WantedDisks>();
    // Starts as true only if the request named disks. The first disk left in the description sets
    // it to false, so it stays true just when the request left none over.
    bool isComplete = wanted && !wanted->words.empty();  // nobody wants one
    description_.devices.eachDisk([&](const visdkVirtualDevice& disk) {
        isComplete = false;
        const DiskRestoreData* const data =
            backup_.disk(static_cast<std::uint32_t>(diskNumberOf(disk.label())));
        // The walk over the disks goes on after a failure. This return keeps the first failure
        // from being overwritten by a later disk.
        if (result.failed()) return;
        if (!data) {  // the others come back
            nlPrintf(24757, backup_.vmName, disk.label());
            return;
        }
        // The disk to be made must hold at least what was backed up, or its data would not fit.
        if (disk.capacity() < static_cast<std::int64_t>(data->diskObjInfo.capacity)) {
            nlPrintf(5231, disk.label());
            result = rc::diskTooSmall;
            return;
        }
        result = plans_[data->diskNumber].read(api_, backup_, *data);
    });
    // Complete means one of three things: the request wanted no disk, at least one disk has a
    // plan, or the backup itself left out each of its disks. Otherwise a machine without its data
    // would be made and reported as a success.
    isComplete =
        isComplete || !plans_.empty() || std::ranges::all_of(backup_.disks, [](const DiskRestoreData& disk) {
            return disk.diskObjInfo.status != 0;  // all were left out
        });
    if (result.ok() && !isComplete) result = rc::backupIncomplete;
    // Tells also of a plan whose read() found the backup incomplete, not only of the check above.
    if (result == rc::backupIncomplete) nlPrintf(24461, backup_.vmName);
    return result;
}

Rc Run::restoreFirmware(NewMachine& machine) {
    // A backup without firmware is no failure, and the new machine gets nothing uploaded.
    if (!backup_.firmware) return {};
    std::vector<std::uint8_t> bytes;
    const std::u16string file = folder_->below(u"firmware.nvram");
    Rc rc = folder_->make();
    // The upload takes a file and not bytes, so the object goes through the restore's folder,
    // which the destructor removes. Each step runs only if the one before went well.
    if (rc.ok()) rc = readObject(api_, backup_.firmware, bytes);
    if (rc.ok()) rc = writeWholeFile(file, {bytes});
    return rc.ok() ? machine.UploadNvramFile(file) : rc;
}

Rc Run::connect(OpenConnection& connection, Reference vm) const {
    // An empty option leaves ways empty too. It counts as possible use of the storage network,
    // which matters for the message below.
    const std::string wanted = asciiLower(toUtf8(options_->vmVstorTransport));
    std::string ways;
    bool usesStorageNetwork = wanted.empty();
    for (const auto part : std::views::split(wanted, ':')) {
        const std::string_view way(part.begin(), part.end());
        const bool isStorageNetwork = way == "san";
        // With "san:nbd" and a thin disk, "san" is dropped and "nbd" remains. With "san" alone it
        // is kept, because the user named no other way.
        usesStorageNetwork |= isStorageNetwork;
        // A thin disk grows while it is written to, which the host has to know.
        if (isStorageNetwork && description_.thinDiskFound && wanted != way) continue;
        ways += (ways.empty() ? "" : ":") + std::string(way);
    }
    const Rc rc = connection.open(vm, ways);
    if (rc.failed() && usesStorageNetwork && description_.vvolDatastore) nlPrintf(9914, backup_.vmName);
    return rc;
}

Rc Run::restoreDisks(Reference vm) {
    OpenConnection connection;
    if (const Rc rc = connect(connection, vm); rc.failed()) return rc;
    std::vector<VmDiskDevice> devices;
    // The description doesn't tell where the host put the new disks, so their paths and labels are
    // asked from the machine just made.
    if (const Rc rc = visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), vm, devices, nullptr); rc.failed())
        return rc;
    for (auto& [number, plan] : plans_) {
        // The number in the label ties a device to its plan. If the host shows no device for it,
        // the restore ends here, even if earlier disks are already written.
        const auto device = std::ranges::find_if(devices, [number = number](const VmDiskDevice& one) {
            return diskNumberOf(one.label) == static_cast<std::int32_t>(number);
        });
        if (device == devices.end()) return rc::backupIncomplete;
        restNotifyInfo& info = restObj_.notifyInfo;
        info.source = {backup_.fs, u'\\' + backup_.vmName, u'\\' + toUtf16(device->label)};
        if (const Rc rc = restObj_.report(RestoreNews::restoring, {}, plan.bytes()); rc.failed()) return rc;
        const bool isOnTop = backup_.info.backupType == VmInfoBackupType::incr;
        tellStep(isOnTop ? MessageNumber(12104) : MessageNumber(12103), backup_.vmName, device->label,
                 dateToString(backup_.date), utFormatByteCount(plan.bytes()));
        // Lives for one turn of the loop, so each disk is closed before the next is opened and
        // before the connection goes. Its callback lets an abort through while a write is being
        // retried.
        HostDisk disk([this] { return restObj_.report(RestoreNews::progress); });
        std::uint64_t dataSize = 0;
        std::uint32_t blockSizeMB = 0;
        description_.devices.eachDisk([&](const visdkVirtualDevice& one) {
            if (diskNumberOf(one.label()) != static_cast<std::int32_t>(number)) return;
            // The padding was added to fill the datastore's blocks and holds no data. A capacity
            // of 11534336 bytes with 1044480 of padding gives 10489856, which ends at sector
            // 20488.
            dataSize = static_cast<std::uint64_t>(one.capacity() - one.paddingInBytes);
            blockSizeMB = static_cast<std::uint32_t>(one.alignmentInMB);
        });
        if (const Rc rc = disk.open(connection.get(), device->path, dataSize, blockSizeMB); rc.failed())
            return rc;
        tellStep(12102, device->path, device->label, utFormatUInt64(device->capacity * diskSectorSize),
                 disk.transport());
        const auto progress = [this](std::uint64_t bytes, double time) { return tellProgress(bytes, time); };
        // Leaving here closes the disk and then the connection, as their destructors run in that
        // order.
        if (const Rc rc = restoreDisk(api_, restObj_, plan, disk, progress); rc.failed()) return rc;
    }
    return {};
}

// The next backup knows the machine by it.
Rc Run::renewUuid(const NewMachine& machine) {
    // A machine restored under another name is a different one, so the record of the backed-up
    // machine keeps its UUID.
    if (!options_->vmName.empty() && options_->vmName != backup_.vmName) return {};
    std::string uuid;
    if (const Rc rc = visdk()->visdkGetVmMoRefUUID(vimP(), machine.vm(), uuid); rc.failed() || uuid.empty())
        return rc;
    const VmObjectName name{backup_.fs, {}, {}};
    std::vector<vmQueryEntry> found;
    const Rc asked = api_.queryAll({.type = apiQuery::fileSpaces, .name = name}, found);
    // Without an entry on the server there is nothing to change, and asked is then a success.
    if (asked.failed() || found.empty()) return asked;
    VmFsInfo info;
    // When the UUID is already right, the server is spared an update.
    if (const Rc rc = vmGetFsInfo(found.front().objInfo, info); rc.failed() || toUtf8(info.uuid) == uuid)
        return rc;
    // The record was read first and is written back with this one value changed, so the other
    // values found in it are kept.
    info.uuid = toUtf16(uuid);
    const std::vector<std::uint8_t> record = vmSetFsInfo(info, true);
    return api_.updateFilespace(backup_.fs, {.info = record});
}

// Nothing that fails from here on costs the machine.
void Run::finish(NewMachine& machine) {
    (void)visdk()->visdkLogin(vimP(), options_->vmcUser, options_->vmcPw);  // hours may have gone by
    // Turns a failure into a message. That is why finish() returns nothing: the data is back, and
    // the restore still counts as a success.
    const auto warn = [this](Rc rc, const char* what) {
        if (rc.failed()) nlPrintf(24462, description_.name, what);
    };
    // Comes before the rest because its result decides whether the new machine takes the old one's
    // place, and so whether it may get the UUID and be started.
    const Rc completed = machine.complete();
    warn(completed, completed == rc::machineBusy ? oldIsInUse
                                                 : "the old one could not be replaced: it stands beside it.");
    if (!machine.isReplacing() &&
        std::ranges::any_of(description_.settings.extraConfig,
                            [](const auto* setting) { return setting->key == host::ownTpm; }))
        nlPrintf(
            24462, description_.name,
            "its TPM is new: what its system kept there is in no backup. Have its recovery keys at hand.");
    if (machine.isReplacing() && completed.failed()) return;  // the old one goes on, also with its backups
    warn(renewUuid(machine), "the server could not be told of it.");
    // Asked for by the option, and held back if the directory of a domain controller could not be
    // repaired.
    if (options_->vmAutoStartVm && mayStart_)
        warn(visdk()->visdkPowerOnVm(vimP(), machine.vm()), "it does not start.");
    (void)task_.vmAddVSphereTaskEventMsg(
        TaskMessage::info, options_->vmName.empty() ? nlMsgTextW(12333, backup_.vmName)
                                                    : nlMsgTextW(3172, backup_.vmName, options_->vmName));
}

Rc Run::tellProgress(std::uint64_t bytes, double time) {
    // Counted before the report, so bytes that arrived just before an abort are in the total that
    // run() tells.
    restored_ += bytes;
    if (const Rc rc = restObj_.report(RestoreNews::progress, {}, bytes, time, 1); rc.failed()) return rc;
    const auto now = std::chrono::steady_clock::now();
    // The host is asked at most once a second, however often data arrives.
    if (now - asked_ < std::chrono::seconds(1)) return {};
    asked_ = now;
    const Rc asked = task_.checkForVSphereTaskCancel();
    // Only a cancelled task ends the restore. If the question itself fails, the restore goes on,
    // and it is asked again a second later.
    return task_.isCancelled() ? asked : Rc();
}

bool Run::needsDirectoryRepair() const {
    if (testFlag(TEST_VMRESTORE_SKIP_ADPROTECTION) || backup_.info.version < 3 ||
        !(backup_.info.appProtection & domainControllerBit))
        return false;
    {
        // Held for the server's event and for the user's message, and released at the end of the
        // block before the guest is looked up.
        const SessionLock lock(*restObj_.sessP);
        (void)cuLogEvent(eventTo::server, restObj_.sessP.get(), 14301, backup_.vmName);
        tellStep(14301, backup_.vmName);
    }
    // Without a guest to repair the answer is no, although the messages about the domain
    // controller have been sent.
    return !guestToRepair(backup_.info.domainControllerGuest).empty();
}

Rc Run::repairDirectory(Reference vm) const {
    std::vector<VmDiskDevice> devices;
    if (const Rc rc = visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), vm, devices, nullptr); rc.failed())
        return rc;
    std::vector<std::string> disks;
    // The repair works on files that this computer can reach. Disks whose place can't be told are
    // left out of the list; if none remains, the repair fails below.
    for (const VmDiskDevice& device : devices)
        if (std::string file = localFileOf(device.path); !file.empty()) disks.push_back(std::move(file));
    // Null when nobody offers a repair, which is treated as a failure and not as a success without
    // work.
    DirectoryRepair* const repair = current<DirectoryRepair>();
    if (!repair || disks.empty()) return rc::directoryUnprotected;
    if (const Rc rc = folder_->make(u"Registry"); rc.failed()) return rc;
    return repair->PerformRegistryModification(description_.name, disks,
                                               guestToRepair(backup_.info.domainControllerGuest),
                                               folder_->below(u"Registry"));
}

Rc Run::run() {
    const Rc found = findBackup();
    // An incomplete backup is let through so that the summary tells its beginning and its failure.
    // Other failures return before a summary exists.
    if (found.failed() && found != rc::backupIncomplete) return found;
    if (const Rc rc = hosts_.vmBackupInit(restObj_.sessP->optionSet, MachineTask::restore); rc.failed())
        return rc;
    const RestoreSummary summary(*restObj_.sessP, vmNameOf(spec_.srcFileSpec.fs.str()));
    summary.tellBegin();
    const Rc rc = found.ok() ? bringBack() : found;
    // Told on failure too, with the bytes restored until then.
    summary.tellEnd(restored_, rc);
    // The host's task ends in one of three ways: cancelled after an abort, left alone if it was
    // already cancelled, or else marked as success or error.
    if (rc == rc::abortedByUser)
        (void)task_.cancelVSphereTask();
    else if (!task_.isCancelled())
        (void)task_.setVSphereTaskState(rc.ok() ? host::taskState::success : host::taskState::error);
    return rc;
}

Rc Run::bringBack() {
    if (const Rc rc = begin(); rc.failed()) return rc;
    tellStep(12105, backup_.vmName);
    const auto* const wanted = spec_.extras.find<WantedDisks>();
    if (const Rc rc = readDescription(api_, backup_, description_, wanted ? wanted->words : std::u16string());
        rc.failed())
        return rc;
    // Last check before the host is touched: a missing or too small disk must come to light before
    // a machine is made.
    if (const Rc rc = planDisks(); rc.failed()) return rc;
    const bool mayReplace = restObj_.shared.globalData->answerAtStart() == ReplaceAnswer::replaceForced;
    // Held in a variable declared before the machine, which is given a reference into it, so the
    // options outlive it.
    const Options settled = restObj_.sessP->options();
    NewMachine machine(*settled, description_, mayReplace);
    if (const Rc rc = machine.vmCreateNewVmMachine(); rc.failed()) return rc;
    (void)task_.vmCreateCustomVSphereTask(machine.vm(), TaskType::restore, "");
    if (const Rc rc = restoreDisks(machine.vm()); rc.failed()) return rc;
    // Without the old firmware data the machine is still of use, so this failure brings a message
    // and the restore continues.
    if (const Rc rc = restoreFirmware(machine); rc.failed())
        nlPrintf(24462, description_.name, "its firmware is new.");
    // Must follow restoreDisks(), since the repair changes files on the restored disks, and must
    // come before finish(), which may start the machine.
    if (needsDirectoryRepair()) {
        tellStep(2130, description_.name);
        const Rc repaired = repairDirectory(machine.vm());
        if (repaired.ok())
            tellStep(16024, description_.name);
        else
            nlPrintf(16025, description_.name);
        mayStart_ = repaired.ok();
    }
    finish(machine);
    return {};
}

}  // namespace

// One object can serve both kinds, because what belongs to a single restore lives in a Run and not
// here.
void MachineRestore::join(BackupKinds&, RestoreKinds& restores) {
    restores.kinds[RestoreFunc::vm] = this;
    restores.kinds[RestoreFunc::vmAgain] = this;  // the same
}

Rc MachineRestore::buildList(restoreObj&, restoreSpec& spec) {
    // No list is built: the unit already names its machines, and process() looks for each backup
    // itself.
    spec.objectsAdded = true;
    return {};
}

Rc MachineRestore::process(restoreObj& restObj, std::span<restoreSpec* const> unit) {
    // Other restore types are refused before a session for the machine is opened.
    if (restObj.options->vmRestoreType != VmRestoreType::nonInstant) {
        nlPrintf(1108, "VMRESTORETYPE", "restore vm");
        return rc::invalidParameter;
    }
    // They would be taken for a wish to replace the machine that is there, with its disks.
    const bool isToFolder = (restObj.options->setBy[static_cast<std::size_t>(OptionId::targetPath)] &
                             optionSource::application) != 0;
    const bool isForOthers = restObj.options->cfgOnly || isToFolder;
    for (const restoreSpec* const spec : unit) {
        Run run(restObj, *spec);
        // For requests that are turned away the backup is still looked for, so a machine without
        // one is reported as such and not as unfit for this kind of restore. The first failure
        // ends the unit, and the machines after it are not tried.
        if (const Rc rc = isForOthers ? run.findBackup() : run.run(); rc.failed()) return rc;
        if (!isForOthers) continue;
        nlPrintf(24494, isToFolder ? "targetpath" : "cfgonly");
        return rc::notRestorable;
    }
    return {};
}

}  // namespace zar
