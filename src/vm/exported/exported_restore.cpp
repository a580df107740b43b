/*
 * Brings a machine back from its backup into a folder: a new folder is filled under a name of its
 * own and takes the old one's place at the end. ExportedRestore::process makes a Run for each
 * spec; begin() settles whether the backup is of this kind, and run() loads its details and goes
 * on to bringBack(). Later steps there rest on what earlier ones left in members: chooseFolder()
 * sets parent_, folderName_ and name_, checkPlace() fills replaced_, and planDisks() fills plans_.
 * Where only the configuration is wanted and the folder exists, files are written straight into
 * it. Specs of another kind go to MachineRestore::process.
 */
#include "vm/exported/exported_restore.h"

#include <algorithm>
#include <map>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/log_file.h"
#include "base/files/private_files.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "disks/vhdx/hyperv_disk.h"
#include "platform/files/home.h"
#include "platform/files/links.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"
#include "vm/described/folder_machines.h"
#include "vm/described/hyperv_api.h"
#include "vm/described/new_folder.h"
#include "vm/exported/codes.h"
#include "vm/exported/description.h"
#include "vm/exported/replaced_files.h"
#include "vm/mover/run_summary.h"
#include "vm/mover/server_groups.h"
#include "vm/mover/session_start.h"
#include "vm/restore/backup_contents.h"
#include "vm/restore/codes.h"
#include "vm/restore/disk_plan.h"
#include "vm/restore/disk_transfer.h"
#include "vm/restore/new_machine.h"

namespace zar {
namespace {

// A new file for a disk, of the kind that it had.
class NewDisk final : public DiskPlace {
public:
    // An early return in restoreDisks() still detaches the disk this way. The result is dropped,
    // as a destructor can't hand it on.
    ~NewDisk() override { static_cast<void>(close()); }

    // Sizes arrive as decimal text. On success the disk is left attached, ready for write().
    Rc create(const std::u16string& path, const CIM_StorageAllocationSettingData& disk, bool isThick) {
        const auto number = [](const std::string& text) {
            return static_cast<std::uint32_t>(StrToUI64(text));
        };
        // Path and identifiers are set before CreateHypervVhd(), which takes no argument for the
        // identifiers.
        disk_.SetVhdDiskPath(path);
        disk_.m_page83Data = toUtf16(disk.page83Data);
        disk_.m_diskInstanceId = toUtf16(disk.instanceId);
        // With capacity "3145728" and populatedSize "3145728" the disk becomes fixed; with
        // "1048576" populated it becomes dynamic, unless isThick asks for fixed.
        const DiskStyle style =
            isThick || disk.capacity == disk.populatedSize ? DiskStyle::fixed : DiskStyle::dynamic;
        // Some programs make smaller ones than this host does.
        const std::uint64_t size = std::max(StrToUI64(disk.capacity), smallestHypervDisk);
        // Whatever the cause, the caller gets rc::diskNotCreated.
        if (const Rc rc =
                disk_.CreateHypervVhd(path, size, number(disk.blockSize), number(disk.logicalSectorSize),
                                      number(disk.physicalSectorSize), DiskFileKind::vhdx, style);
            rc.failed())
            return rc::diskNotCreated;
        // Metadata that can't be set is logged and left out; the disk's contents matter more than
        // these items, so the restore goes on.
        for (const UserMetadata& item : disk.userMetadata)
            if (const Rc rc = disk_.SetVirtualDiskMetadata(item.guid, item.data()); rc.failed())
                (void)errorLogWrite(nlMsgTextW(2872, path, item.guid, rc));
        // The handle from the creation is given up. write() and close() work with the one opened
        // here.
        disk_.CloseDiskHandle();
        if (const Rc rc = disk_.OpenHypervVhd(path, disk_.m_vhdDiskHandle); rc.failed()) return rc;
        return disk_.AttachHypervVhd(disk_.m_vhdDiskHandle, false);
    }
    // A failed write is tried once more at the same sector with the same bytes, so a first try
    // that got halfway is simply written over. A full disk isn't tried again.
    Rc write(std::uint64_t sector, std::span<const std::uint8_t> bytes) override {
        Rc rc = disk_.WriteHypervVhd(disk_.m_vhdDiskHandle, sector, bytes);
        if (rc.failed() && rc != rc::diskFull)
            rc = disk_.WriteHypervVhd(disk_.m_vhdDiskHandle, sector, bytes);
        // Under this test flag a write that failed twice counts as done, and the restore goes on.
        return testFlag(TEST_VMRESTORE_CONTINUE_ON_WRITE_FAILURE) ? Rc() : rc;
    }
    // With an invalid handle there is nothing to detach, and that is a success.
    Rc close() override {
        return disk_.m_vhdDiskHandle == INVALID_HANDLE_VALUE ? rc::success
                                                             : disk_.DetachHypervVhd(disk_.m_vhdDiskHandle);
    }

private:
    HyperVDisk disk_;
};

// One machine's restore, with its own session. It keeps references to restObj and spec, so both
// must outlive it.
class Run {
public:
    explicit Run(restoreObj& restObj, const restoreSpec& spec)
        : restObj_(restObj), spec_(spec), options_(restObj.options) {
        // A reopened session must name the same application as the second one in begin(), or the
        // server would look among another product's data. The callback holds this, so a Run can't
        // be moved once it is built.
        api_.reopensBy([this] {
            return VmRestartAPISession(api_, restObj_.sessP, vmNameOf(spec_.srcFileSpec.fs.str()),
                                       {.disableDedup = true, .application = hyperVApplication});
        });
    }

    // Whether it is a machine of this kind.
    Rc begin(bool& isOurs);
    // An incomplete backup still gets its begin and end in the summary, with rc::backupIncomplete
    // as the result, but bringBack() isn't called. Other failures to get the details return before
    // the summary begins.
    Rc run() {
        const std::u16string name = vmNameOf(spec_.srcFileSpec.fs.str());
        const Rc found = vmGetRestoreDetails(api_, name, spec_.pitDate, backup_, spec_.srcFileSpec.fs.str());
        if (found.failed() && found != rc::backupIncomplete) return found;
        const RestoreSummary summary(*restObj_.sessP, name, u"Hyper-V");
        summary.tellBegin();
        const Rc rc = found.ok() ? bringBack() : found;
        summary.tellEnd(restored_, rc);
        return rc;
    }

private:
    Rc bringBack();
    Rc findNamesakes(const std::vector<FolderMachine>& present) const;
    Rc refuseOfHosts() const;
    Rc chooseFolder();
    Rc checkPlace(const std::u16string& place);
    Rc planDisks();
    // Hands back the code it was given, so that it can stand in a return statement; only
    // rc::backupIncomplete prints the message.
    Rc tellIncomplete(Rc rc) const {
        if (rc == rc::backupIncomplete) nlPrintf(24461, backup_.vmName);
        return rc;
    }
    Rc restoreConfiguration(std::u16string_view folder) const;
    Rc reportConfiguration();
    Rc restoreDisks(const NewFolder& folder);
    Rc makeConfiguration(const std::u16string& folder) const;
    void fitToHost(const std::u16string& place) const;

    restoreObj& restObj_;
    const restoreSpec& spec_;
    const Options options_;
    vmAPISendData api_;
    BackupContents backup_;
    MachineDescription machine_;
    // parent_ is the folder that holds machines, folderName_ the machine's folder in it, and name_
    // the machine's name as that folder name yields it.
    std::u16string parent_, name_, folderName_;
    std::uint64_t restored_ = 0;  // bytes
    FilesBelow replaced_;         // of the machine that is there
    // Read whole into memory before the first file is written.
    std::vector<ConfigurationFile> configuration_;
    // By disk number. restoreDisks() looks plans up with [], which would make an empty one for an
    // unknown number, so planDisks() must have gone through the same disks first.
    std::map<std::uint32_t, DiskPlan> plans_;
};

// Two sessions are needed: the first, without an application, only asks whether the machine lies
// in a folder. For another kind the result is success with isOurs false, and the second session is
// never started.
Rc Run::begin(bool& isOurs) {
    isOurs = false;
    const auto start = [this] { return VmStartAPISession(restObj_.sessP, api_, {.disableDedup = true}); };
    if (const Rc rc = api_.despiteLostLines(start); rc.failed()) return rc;
    if (const Rc rc = vmLiesInFolder(api_, std::u16string(spec_.srcFileSpec.fs.str()), isOurs);
        rc.failed() || !isOurs)
        return rc;
    static_cast<void>(api_.endSession());  // the server takes it for another product's
    return VmStartAPISession(restObj_.sessP, api_, {.disableDedup = true, .application = hyperVApplication});
}

// Configuration and tables are there before anything is touched.
Rc Run::bringBack() {
    if (const Rc rc = vmRestoreSanityCheck(backup_); rc.failed()) return rc;
    if (const Rc rc = readDescription(api_, backup_, machine_); rc.failed()) return rc;
    if (const Rc rc = readConfigurationFiles(api_, backup_, machine_, configuration_); rc.failed())
        return tellIncomplete(rc);
    if (const Rc rc = chooseFolder(); rc.failed()) return rc;
    // The name must differ from the backup's for this; otherwise description and configuration
    // stay as they were read. It needs name_ from chooseFolder() and must come before
    // checkPlace(), which compares machine_ with the machine that is there.
    if (!options_->vmName.empty() && options_->vmName != backup_.vmName)
        becomeAnother(machine_, configuration_, name_);
    // Refused while nothing has been written yet.
    if (const std::string exposed = exposedPlaceText(typedPathOf(parent_)); !exposed.empty()) {
        nlPrintf(27780, typedPathOf(parent_), exposed);
        return rc::notRestorable;
    }
    // What a killed restore left is put in order first, so that the look at folder.place() below
    // sees the outcome.
    NewFolder::settleLeft(parent_);
    NewFolder folder(parent_, folderName_);
    // A machine that is there keeps its disks.
    const bool inPlace = options_->cfgOnly && psFileExists(folder.place());
    // make() comes before checkPlace() because it lets in one restore at a time: a second one for
    // the same place gets rc::fileInUse here.
    if (const Rc rc = inPlace ? rc::success : folder.make(); rc.failed()) {
        if (rc == rc::fileInUse) nlPrintf(24481, typedPathOf(folder.place()));
        return rc;
    }
    if (const Rc rc = checkPlace(folder.place()); rc.failed()) return rc;
    // Here the folder keeps its name and its disks, so there is nothing to exchange and complete()
    // isn't called.
    if (inPlace) {
        Rc rc = restoreConfiguration(folder.place());
        if (rc.ok()) rc = makeConfiguration(folder.place());
        if (rc.ok()) fitToHost(folder.place());
        return rc.ok() ? reportConfiguration() : rc;
    }
    // Until complete() below, a failure leaves the old machine as it was, and the destructor of
    // folder removes the unfinished one.
    if (!options_->cfgOnly)
        if (const Rc rc = planDisks(); rc.failed()) return rc;
    if (const Rc rc = restoreConfiguration(folder.path()); rc.failed()) return rc;
    if (!options_->cfgOnly)
        if (const Rc rc = restoreDisks(folder); rc.failed()) return rc;
    // It reads the folder back, so what was restored must already lie in it.
    if (const Rc rc = makeConfiguration(folder.path()); rc.failed()) return rc;
    FilesBelow kept;
    // Files named in replaced_ go with the old folder. Others found there move to the new one and
    // come back in kept, so that the user hears of each.
    if (const Rc rc = folder.complete(replaced_, kept); rc.failed()) return rc;
    for (const std::u16string& name : kept) nlPrintf(24480, typedPathOf(folder.place() + u'\\' + name));
    nlPrintf(24472, name_, typedPathOf(folder.place()));
    if (machine_.isClustered && !options_->cfgOnly) nlPrintf(2873, name_);
    fitToHost(folder.place());
    return options_->cfgOnly ? reportConfiguration() : rc::success;
}

// What is for machines that a host can run.
Rc Run::refuseOfHosts() const {
    // Options set by other sources, such as defaults, refuse nothing.
    const auto isTyped = [this](OptionId id) {
        return (options_->setBy[static_cast<std::size_t>(id)] & optionSource::application) != 0;
    };
    // A datastore is refused only if it gives no folder for machines, and automatic start only if
    // it is switched on. When both apply, the message names datastore.
    const char* const typed = isTyped(OptionId::datastore) && folderForMachines(*options_).empty()
                                  ? "datastore"
                              : isTyped(OptionId::vmAutoStartVm) && options_->vmAutoStartVm ? "vmautostartvm"
                                                                                            : nullptr;
    if (!typed) return {};
    nlPrintf(26557, typed, name_);
    return rc::notRestorable;
}

// Picks the parent folder in this order: the one asked for, the one where a machine of this name
// lies, the one the backup came from, the first known one. With none of these the result is
// rc::placeMissing.
Rc Run::chooseFolder() {
    folderName_ = folderNameOf(options_->vmName.empty() ? backup_.vmName : options_->vmName);
    // The name is taken from the folder name, not from the option, so that it equals what a later
    // reading of the folder gives.
    name_ = nameOfMachineIn(u"C:\\" + folderName_);
    if (const Rc rc = refuseOfHosts(); rc.failed()) return rc;
    const std::u16string wanted = folderForMachines(*options_);
    const std::vector<std::u16string> folders = machineFolders();
    const std::vector<FolderMachine> present = readFolderMachines();
    // Only without a wanted folder does the name decide the place, so only then must it be
    // unambiguous.
    if (wanted.empty())
        if (const Rc rc = findNamesakes(present); rc.failed()) return rc;
    const auto old = std::ranges::find(present, name_, &FolderMachine::name);
    const std::u16string before = toUtf16(machine_.folder);
    // A machine from D:\VMs\web looks for D:\VMs among the known folders. The find counts only if
    // the machine keeps its name.
    const auto first = std::ranges::find(folders, before.substr(0, before.rfind(u'\\')));
    if (!wanted.empty())
        parent_ = wanted;
    else if (old != present.end())
        parent_ = old->folder.substr(0, old->folder.rfind(u'\\'));
    else if (!folders.empty())
        parent_ = options_->vmName.empty() && first != folders.end() ? *first : folders.front();
    else {
        nlPrintf(24473, name_);
        return rc::placeMissing;
    }
    return {};
}

// Which of several is meant nobody can tell, and no two may have one identifier.
Rc Run::findNamesakes(const std::vector<FolderMachine>& present) const {
    const auto isNamed = [this](const FolderMachine& one) { return one.name == name_; };
    if (std::ranges::count_if(present, isNamed) > 1) return rc::severalOfName;
    // Under another folder name, or where a machine of this name will be replaced, the identifier
    // isn't compared here; checkPlace() looks at the one to be replaced.
    if (folderName_ != folderNameOf(backup_.vmName) || std::ranges::any_of(present, isNamed)) return {};
    // A folder without a configuration doesn't count as holding the identifier.
    for (const FolderMachine& one : present)
        if (!one.configuration.empty() && StriCmp(one.id, toUtf16(machine_.id)) == 0) {
            nlPrintf(24758, one.name, typedPathOf(one.folder), name_);
            return rc::identifierTaken;
        }
    return {};
}

// A machine goes only when both its name and its identifier are those of the backup, and somebody has agreed.
Rc Run::checkPlace(const std::u16string& place) {
    // Nothing to replace: replaced_ stays empty.
    if (!psFileExists(place)) return {};
    FolderMachine there;
    // A folder that can't be read as a machine is treated like somebody else's.
    if (!readFolderMachine(place, there) || !isMachineOf(there, machine_)) {
        nlPrintf(24474, typedPathOf(place));
        return rc::anotherMachine;
    }
    if (restObj_.shared.globalData->answerAtStart() != ReplaceAnswer::replaceForced) {
        nlPrintf(24475, typedPathOf(place));
        return rc::alreadyExists;
    }
    // replaced_ serves complete() alone, which isn't reached when the configuration is written in
    // place.
    if (options_->cfgOnly) return {};
    // A mounted file system can't change its folder.
    const std::string folder = typedPathOf(followLinks(place));
    // Links were followed first, because mount directories are compared with the real path. A file
    // system mounted at /vms/web/disks stops a restore to /vms/web.
    for (const MountedFileSystem& mount : mountsOf(folder))
        if (isBelow(mount.directory, folder)) {
            nlPrintf(24499, typedPathOf(place), mount.directory);
            return rc::anotherMachine;
        }
    Rc unread;
    // The files of other machines must be known before any are marked as replaced, so one machine
    // that can't be read ends the restore.
    const std::vector<FolderMachine> all = readFolderMachines(&unread);
    return unread.failed() ? unread
                           : findReplacedFiles(there, all, machine_, configuration_.size() > 1, replaced_);
}

// Tables of all disks are read before the first disk is made, so a gap in the last one shows
// early. A disk in the description without data in the backup counts as incomplete.
Rc Run::planDisks() {
    for (const DescribedDisk& disk : machine_.disks) {
        const DiskRestoreData* const data = backup_.disk(disk.number);
        Rc rc = data ? plans_[disk.number].read(api_, backup_, *data) : Rc(rc::backupIncomplete);
        if (rc.failed()) return tellIncomplete(rc);
    }
    return {};
}

Rc Run::restoreConfiguration(std::u16string_view folder) const {
    for (const ConfigurationFile& file : configuration_) {
        // Names come from the backup; one that leads out of the folder, such as ..\..\etc, gives
        // an empty path and ends the restore.
        const std::u16string path = fileBelow(folder, file.name);
        if (path.empty()) return rc::accessDenied;
        if (const Rc rc = replaceFile(path, file.bytes, FileReplacement::Readers::owner); rc.failed())
            return rc;
    }
    return {};
}

// Where it comes back alone, it is what was restored.
Rc Run::reportConfiguration() {
    restNotifyInfo& news = restObj_.notifyInfo;
    // For a machine called web both parts after the file system are \web.
    news.source = {backup_.fs, u'\\' + backup_.vmName, u'\\' + backup_.vmName};
    const Rc rc = restObj_.report(RestoreNews::restoring);
    return rc.ok() ? restObj_.report(RestoreNews::restored) : rc;
}

Rc Run::restoreDisks(const NewFolder& folder) {
    // Thick counts only if somebody set the option; otherwise NewDisk::create() goes by the sizes
    // of each disk.
    const bool isThick = options_->vmDiskProvision == VmDiskProvision::thick &&
                         options_->setBy[static_cast<std::size_t>(OptionId::vmDiskProvision)] != 0;
    for (const DescribedDisk& disk : machine_.disks) {
        const DiskPlan& plan = plans_[disk.number];
        // Two disks may have had one name, in different folders.
        std::u16string path = fileBelow(folder.path(), toUtf16(disk.settings.href));
        // Three disks called a.vhdx become a.vhdx, 2-a.vhdx and 3-a.vhdx. An empty path ends the
        // search too and is refused below.
        for (int i = 2; !path.empty() && psFileExists(path); ++i)
            path = fileBelow(folder.path(), formatText(u"%d-%s", i, toUtf16(disk.settings.href)));
        if (path.empty()) return rc::accessDenied;
        restNotifyInfo& news = restObj_.notifyInfo;
        news.source = {backup_.fs, u'\\' + backup_.vmName, path.substr(path.rfind(u'\\'))};
        // Reported under the final name: C:\vms\.unfinished-web\a.vhdx is told as
        // C:\vms\web\a.vhdx.
        news.destinationFullName = folder.place() + path.substr(folder.path().size());
        if (const Rc rc = restObj_.report(RestoreNews::restoring, {}, plan.bytes()); rc.failed()) return rc;
        // Declared inside the loop, so each disk is detached before the next is made, and the last
        // before the folder changes its name.
        NewDisk file;
        if (const Rc rc = file.create(path, disk.settings, isThick); rc.failed()) return rc;
        // Done before any of the machine's data is written to the file.
        psMakePrivate(path);
        // The sum in restored_ is what run() gives to the summary at the end.
        const auto progress = [this](std::uint64_t bytes, double time) {
            restored_ += bytes;
            return restObj_.report(RestoreNews::progress, {}, bytes, time, 1);
        };
        if (const Rc rc = restoreDisk(api_, restObj_, plan, file, progress); rc.failed()) return rc;
    }
    return {};
}

// A machine that came without one gets one, with what hosts give a new machine.
Rc Run::makeConfiguration(const std::u16string& folder) const {
    FolderMachine machine;
    // Does nothing if the description names a configuration, if the folder can't be read, or if a
    // configuration is found in it.
    if (!machine_.configuration.empty() || !readFolderMachine(folder, machine) ||
        !machine.configuration.empty())
        return {};
    machine.id = toUtf16(machine_.id);
    machine.name = name_;
    machine.processors = 1;
    machine.memory = 1024;
    // For C:\vms\web and the identifier 1f2e this is C:\vms\web\Virtual Machines\1f2e.xml.
    machine.configuration = formatText(u"%s\\Virtual Machines\\%s.xml", folder, machine.id);
    return writeConfiguration(machine);
}

// A host can't start what needs more than it has. The machine is back: this fails no restore.
void Run::fitToHost(const std::u16string& place) const {
    std::unique_ptr<HyperVApi> host;
    MachineRecords machines;
    // The order matters: host is empty until psCreateHyperVWMIObject() has filled it. Any failure
    // here just leaves the machine unfitted.
    if (!haveFolderMachines() || psCreateHyperVWMIObject(host).failed() ||
        host->QueryVirtualMachines(name_, {}, machines).failed())
        return;
    for (const auto& machine : machines) {
        // The query goes by name alone, so the folder tells the restored machine from namesakes.
        if (machine->ConfigDir != place) continue;
        HyperVApi::Fitted processors, memory;
        const Rc rcs[] = {host->ModifyCPUsIfNeeded(*machine, processors),
                          host->ModifyMemoryIfNeeded(*machine, memory)};
        for (const Rc rc : rcs) ZAR_TRACE(TR_VMBACK, "fitted to the host, rc = %d\n", rc);
        // The message appears only if a number really changed.
        if (processors.now != processors.before || memory.now != memory.before)
            nlPrintf(2353, name_, processors.now, memory.now);
    }
}

}  // namespace

// Works through the specs in order and stops at the first failure, leaving the rest of the unit
// undone.
Rc ExportedRestore::process(restoreObj& restObj, std::span<restoreSpec* const> unit) {
    for (restoreSpec* const spec : unit) {
        Rc rc;
        bool isOurs = false;
        {
            // The block ends the Run, and with it its api_, before MachineRestore::process starts
            // on the same spec.
            Run run(restObj, *spec);
            rc = run.begin(isOurs);
            // Single disks can't be picked from such a machine; it comes back whole or not at all.
            if (rc.ok() && isOurs && spec->extras.find<WantedDisks>()) {
                nlPrintf(26500, vmNameOf(spec->srcFileSpec.fs.str()));
                return rc::notRestorable;
            }
            if (rc.ok() && isOurs) rc = run.run();
        }
        if (rc.ok() && !isOurs) rc = MachineRestore::process(restObj, {&spec, 1});
        if (rc.failed()) return rc;
    }
    return {};
}

}  // namespace zar
