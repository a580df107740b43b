#include <algorithm>
#include <string>
#include <vector>

#include "backup/backup_controller.h"
#include "base/codes.h"
#include "base/messages/global_rc.h"
#include "base/text/name_tests.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "base/threads/shutdown.h"
#include "base/trace/trace_flags.h"
#include "image/codes.h"
#include "image/quenby/quenby_backup.h"
#include "options/codes.h"
#include "platform/text/text.h"
#include "programs/backup_operands.h"
#include "programs/backup_run.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/commands/exposed_machines.h"
#include "programs/commands/machine_runs.h"
#include "programs/earlier_key.h"
#include "programs/numbered_volumes.h"
#include "programs/shown_names.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "system/paths/operands.h"
#include "system/paths/path_parsing.h"
#include "vm/backup/machine_kind.h"
#include "vm/backup/offload_mount.h"
#include "vm/backup/pre_checks.h"
#include "vm/machine/codes.h"
#include "vm/machine/machine_hosts.h"
#include "vm/model/codes.h"
#include "vm/mount/offloaded_volumes.h"
#include "vm/mover/backup_context.h"
#include "vm/mover/job_services.h"

namespace zar {
namespace {

// --- Single files of running machines ---
//
// Their volumes are mounted here as they are at one moment, or by the tool that a site still has.

// The volume is read where it is mounted; at the server it is the machine's drive.
Rc requestOfVolume(const vmFSEntry& volume, baSpec& request) {
    fileSpec_t spec;
    if (const Rc rc = parseBackOperand(u"C:\\*", spec, OperandParsing::lite); rc.failed()) return rc;
    spec.fs = volume.fsKrvFS;
    FileSpaceFacts& space = spec.space.edit();
    space.origFsName = volume.fsKrvFS;
    space.useDriveLetter = space.useVolumeName = false;  // what is said of "/srv" here means this computer's
    fmUseVolAlias(spec, volume.fsAccess);
    request = requestOf(std::move(spec), RequestType::incremental, true);
    request.journaled = false;
    return {};
}

// What failed before has been told.
Rc backUpVolumes(Client& client, Console& console, vmEntry& machine) {
    BackupCommand command{.type = RequestType::incremental, .kind = RunKind::incremental};
    for (const vmFSEntry& volume : machine.extras.get<MountedVolumes>().vmFSListP)
        if (const Rc rc = requestOfVolume(volume, command.requests.emplace_back()); rc.failed()) return rc;
    if (!command.requests.empty()) return runBackup(client, console, {}, command);
    return console.refuse(rc::notFound,
                          toUtf8(machine.vi.vmName.view()) + " has no volumes that can be read here.");
}

Rc backUpByTool(Client& client, Console& console, vmEntry& machine) {
    const Options options = optGetCurrentOptions();
    const std::string name = toUtf8(machine.vi.vmName.view());
    if (const Rc rc = vmStartOffloadMount(*options, machine, VmBackupType::file); rc.failed())
        return console.refuse(rc, "The volumes of " + name + " can't be mounted.");
    Rc rc = vmGetVMAllLocal(machine);
    if (rc.ok()) rc = backUpVolumes(client, console, machine);
    const Rc ended = vmEndOffloadMount(*options, machine);
    if (ended.failed()) console.fail("The volumes of " + name + " are still mounted.");
    return rc.ok() ? ended : rc;
}

// They are of one moment already.
Rc wantNoSnapshots() {
    return optCurrentSet()->change([](clientOptions& options) {
        options.snapshotProviderFs = SnapshotProvider::none;
        options.setBy[static_cast<std::size_t>(OptionId::snapshotProviderFs)] |= optionSource::application;
        return Rc();
    });
}

// Says whether there are any.
bool tellLeftOut(Console& console, const std::string& name, const OffloadedVolumes& volumes) {
    bool any = false;
    for (const vmFileLevelRestoreVolumeData& volume : volumes.dataSet().Volumes)
        if (volume.VolumeMountStatus == volumeStatus::unsupported ||
            volume.VolumeMountStatus == volumeStatus::failed) {
            console.fail("The files on " + volume.DeviceName + " of " + name +
                         " are not backed up: " + volume.mountErrorText);
            any = true;
        }
    return any;
}

Rc backUpFilesOf(Client& client, Console& console, vmEntry& machine) {
    if (testFlag(TEST_VMBACKUSEVCB)) return backUpByTool(client, console, machine);
    const std::string name = toUtf8(machine.vi.vmName.view());
    OffloadedVolumes volumes;
    if (const Rc rc = volumes.vmVddkStartOffloadMount(machine, settingsForAgent()); rc.failed()) {
        (void)tellLeftOut(console, name, volumes);
        return console.refuse(rc, "The volumes of " + name + " can't be mounted. " + volumes.errorText());
    }
    if (tellLeftOut(console, name, volumes)) console.noteLeftOut();
    for (const std::string& place : volumes.missing())
        console.fail(
            place + " of " + name +
            " can't be seen now. What was backed up of it stays. If its disk is gone for good, remove "
            "the line of it from " +
            OffloadedVolumes::fileOfSeen() + ".");
    Rc rc = wantNoSnapshots();
    std::vector<std::string> left;
    const MountedVolumes& mounted = machine.extras.get<MountedVolumes>();
    if (rc.ok()) rc = renameNumberedVolumes(client, mounted, volumes.dataSet(), left);
    for (const std::string& place : left) {
        volumes.keep(place);
        console.warn(place + " of " + name +
                     " stays as it was backed up: a disk is away, and nobody can tell whose files these "
                     "are. If it is gone for good, this removes them: zarc delete backup " +
                     forShell("{" + toUtf8(mounted.vmFSListP.front().fsKrvFS) + "}" + place + "/"));
    }
    if (rc.ok()) rc = backUpVolumes(client, console, machine);
    const Rc ended = volumes.vmVddkEndOffloadMount();
    if (ended.failed())
        console.fail("The volumes of " + name + " are still mounted. 'zarc unexpose " +
                     forShell(volumes.dataSet().MountPoint) + "' ends that.");
    if (rc.ok())
        console.inform("These files come back by 'zarc restore " +
                       forShell(toUtf8(machine.krvNodeName) + ":/") + " FOLDER/'.");
    return rc.ok() ? ended : rc;
}

// Who backs up all that there are each night hears when there is none: another user may have them.
void tellNoneFits(Console& console, MachineRun& host) {
    VmList all;
    if (host.vmGetVMList({.text = u"all-vm", .isForBackup = false}, all).ok() && all.empty())
        console.warn("There are no virtual machines." + rootSeesMore());
    else
        console.warn("No virtual machine fits.");
}

// "all-linux" passes over machines of which nobody has written down what runs in them.
void tellUnknownSystems(Console& console, MachineRun& host, std::u16string wanted, const VmList& machines) {
    std::string word;
    for (const std::u16string_view family : {u"all-linux", u"all-windows"})
        for (std::size_t at = 0; at + family.size() <= wanted.size(); ++at)
            if (StriCmp(std::u16string_view(wanted).substr(at, family.size()), family) == 0) {
                wanted.replace(at, family.size(), u"all-vm");
                word = toUtf8(family);
            }
    VmList all;
    if (word.empty() || host.vmGetVMList({.text = wanted}, all).failed()) return;
    for (const std::unique_ptr<vmEntry>& one : all) {
        const auto isSame = [&](const std::unique_ptr<vmEntry>& other) {
            return one->vi.vmName.view() == other->vi.vmName.view();
        };
        if (vmGetGuestOsFamily(*one) == GuestFamily::unknown && std::ranges::none_of(machines, isSame))
            console.warn(toUtf8(one->vi.vmName.view()) + " is left out: its description does not say which " +
                         "system it has. Name it beside '" + word + "', or take 'all-vm'.");
    }
}

// With VMBACKUPTYPE FILE: the files of their volumes, not the machines.
Rc backUpMachineFiles(Client& client, Console& console, MachineRun& host, const std::u16string& wanted) {
    VmList machines;
    if (const Rc rc = host.vmGetVMList({.text = wanted}, machines); rc.failed()) return rc;
    FirstFailure failure;
    for (const std::unique_ptr<vmEntry>& machine : machines) {
        const bool isInFolder = machine->vmBackupType == VmBackupType::hyperVFull;
        const Rc rc =
            machine->vmFinalRCInternal.ok() && isInFolder ? rc::notOffered : machine->vmFinalRCInternal;
        if (rc == rc::notOffered)
            console.fail(nlMsgText(26560, machine->vi.vmName.view()));
        else if (rc == rc::vmNotFound)
            console.failMissing(noMachineText(toUtf8(machine->vi.vmName.view())));
        else if (rc == rc::hostMissing)
            console.fail(
                toUtf8(machine->vi.vmName.view()) +
                " does not tell its name in the network. Its guest agent (qemu-guest-agent) has to run.");
        else if (rc.failed())
            console.fail(rc, machine->vi.vmName.view());
        failure.note(rc.failed() ? rc : backUpFilesOf(client, console, *machine));
    }
    if (machines.empty()) tellNoneFits(console, host);
    return failure.result();
}

// --- Machines that Quenby protects ---
//
// The last snapshot of each of their volumes is mounted here.

bool wantsQuenby(const clientOptions& options) {
    return !options.qjPolicyName.empty() || !options.qjServer.empty() || !options.qjClientName.empty();
}

Rc backUpQuenbyMachine(Client& client, Console& console, QuenbyMachine& machine) {
    vmEntry entry;
    entry.vi.vmName = {};
    (void)machine.vmName.copy(entry.vi.vmName.units, std::size(entry.vi.vmName.units) - 1);
    entry.krvNodeName = machine.krvNodeName;
    entry.vmMountpointDirStringfilelevel = machine.vmMountpointDirStringfilelevel;
    Rc rc = vmGetVMAllLocal(entry);
    for (const vmFSEntry& volume : entry.extras.get<MountedVolumes>().vmFSListP)
        machine.vmFSList.push_back({volume.fsName, volume.fsKrvFS, volume.fsAccess});
    if (rc.ok()) rc = wantNoSnapshots();
    if (rc.ok()) rc = backUpVolumes(client, console, entry);
    const Rc ended = qjEndOffloadMount(machine);  // says of which
    return rc.ok() ? ended : rc;
}

Rc backUpQuenbyMachines(Client& client, Console& console) {
    QjRequest request;
    std::vector<QuenbyMachine> machines;
    Rc rc = qjBackupInit(request);
    if (rc == rc::quenbyMissing)
        return console.refuse(rc,
                              "The options QJ... name machines that Quenby protects, and its shell and mount "
                              "program are not installed here.");
    if (rc.ok()) rc = qjGetQJClientList(request, machines);
    if (rc.failed()) return rc;  // has been told
    FirstFailure failure;
    for (QuenbyMachine& machine : machines) failure.note(backUpQuenbyMachine(client, console, machine));
    if (machines.empty()) return console.refuseMissing("Quenby protects no machine that QJPOLICYNAME means.");
    return failure.result();
}

// --- Whole machines ---

RequestType folderTypeOf(RequestType type) {
    return type == RequestType::vmForeverFull || type == RequestType::vmFull ? RequestType::hyperVFull
                                                                             : RequestType::hyperVIncremental;
}

Rc typeOf(Console& console, const CommandLine& line, RequestType& type) {
    const std::string typed = line.options.value(u"BACKUPTYPE");
    constexpr std::pair<std::string_view, RequestType> types[] = {
        {"", RequestType::vmForeverIncremental},
        {"incremental", RequestType::vmForeverIncremental},
        {"full", RequestType::vmForeverFull},
        {"periodicfull", RequestType::vmFull},
        {"periodicincremental", RequestType::vmIncremental}};
    const auto found = std::ranges::find(types, typed, &std::pair<std::string_view, RequestType>::first);
    if (found != std::end(types)) {
        type = found->second;
        return {};
    }
    return console.refuse("-backuptype is full or incremental, or periodicfull or periodicincremental.");
}

// Machines that can't be backed up are told of; the others go on.
void handIn(QzcBackupController& controller, Console& console, SessionObject& session, VmList& machines,
            RequestType type, const ChooseMachine& choose, FirstFailure& failure) {
    for (std::unique_ptr<vmEntry>& found : machines) {
        const std::shared_ptr<vmEntry> machine = std::move(found);
        const std::u16string name(machine->vi.vmName.view());
        if (machine->vmFinalRCInternal == rc::vmNotFound) {
            console.failMissing(noMachineText(toUtf8(name)));
            continue;
        }
        if (std::ranges::any_of(machine->disks(), [](const VmDisk& disk) { return disk.status != 0; }))
            console.noteLeftOut();
        Rc rc = vmVddkBackupPreChecks(&session, *machine);
        if (VmCheckPlaceholderVmRc(rc)) {  // it runs elsewhere, and is backed up there
            console.fail(rc, name);
            continue;
        }
        if (rc.ok()) {
            const bool isInFolder = machine->vmBackupType == VmBackupType::hyperVFull;
            baSpec request = machineRequest({machine, &machine->vi}, isInFolder ? folderTypeOf(type) : type);
            choose(name, request.extras.get<MachineRequest>());
            rc = controller.bacRequestHandler(request);
        }
        if (rc.failed()) console.fail(rc, name);
        failure.note(rc);
    }
}

}  // namespace

std::u16string machinesNamedIn(const CommandLine& line) {
    std::u16string wanted;
    for (const std::string& operand : line.operands) wanted += toUtf16(operand) + u';';
    if (!wanted.empty()) return wanted;
    const Options options = optGetCurrentOptions();
    if (!options->vmList.empty()) return options->vmList;
    return options->vmBackupType == VmBackupType::file ? options->domainVmFile : options->domainVmFull;
}

bool isMachineOf(const std::string& typed, const std::u16string& machine) {
    const std::u16string wanted = toUtf16(typed);
    return machine == wanted || (clmHasWildcards(wanted) && StrWildMatch(machine, wanted, u'*', u'?', true));
}

bool isNamedIn(const CommandLine& line, const std::u16string& machine) {
    return line.operands.empty() || std::ranges::any_of(line.operands, [&](const std::string& typed) {
               return isMachineOf(typed, machine);
           });
}

Rc tellUnknownNames(Console& console, const CommandLine& line, std::string_view words,
                    const std::vector<std::u16string>& known) {
    Rc rc;
    for (const std::string& typed : line.operands)
        if (std::ranges::none_of(known, [&](const std::u16string& name) { return isMachineOf(typed, name); }))
            rc = console.refuseMissing(std::string(words) + typed + ".");
    return rc;
}

Rc openHost(Console& console, MachineRun& host, MachineTask task) {
    const Rc rc = host.vmBackupInit(optCurrentSet(), task);
    if (rc.failed()) console.noteTold(rc);
    return rc;
}

void endAsPartly(Rc result) {
    constexpr std::int32_t partly = 8;
    GlobalRC* const global = globalRC();
    if (result != rc::abortedByUser && global && global->getMax() > partly) global->overrideMaxRCs(partly);
}

Rc runMachineBackups(Client& client, Console& console, const std::shared_ptr<SessionObject>& session,
                     VmList& machines, RequestType type, const ChooseMachine& choose) {
    const Options options = optGetCurrentOptions();
    MachineLimits limits(*options, session->attr.maxMountPoints);
    RunOutput output(console, client.store());
    const StopAtInterrupt interrupt([&] { output.stop(); });
    if (isPeriodic(static_cast<VmOperation>(type))) {  // the others are not enciphered
        if (const Rc rc = useEarlierKey(client, session, console); rc.failed()) return rc;
        chooseKeyNow(*session, console, output);
    }
    QzcBackupController controller;
    controller.bacSetStatusOutput(&output, {.console = wantedDetail() == Detail::verbose});
    QzcBackupController::Run run;
    run.session = run.sharedSess = session;
    run.consumersOwnSession = true;
    run.kind = RunKind::vmBackup;
    // Each machine has two: one for itself, and one to its data.
    run.resourceUtil = std::max(run.resourceUtil, 2 * options->vmMaxParallel + 10);
    run.dispatch = &limits;
    if (const Rc rc = controller.bacInit(run); rc.failed()) return rc;
    FirstFailure failure;
    handIn(controller, console, *session, machines, type, choose, failure);
    controller.bacSetAllRequestsIn();
    failure.note(controller.bacWaitTillComplete(wantedDetail() == Detail::verbose));
    endAsPartly(failure.result());
    return failure.result();
}

Rc backUpMachines(Client& client, Console& console, const CommandLine& line) {
    RequestType type{};
    if (const Rc rc = typeOf(console, line, type); rc.failed()) return rc;
    std::u16string wanted = machinesNamedIn(line);
    if (line.operands.empty() && wantsQuenby(*optGetCurrentOptions())) {
        const Rc rc = backUpQuenbyMachines(client, console);
        if (rc.failed() || wanted.empty()) return rc;
    }
    if (wanted.empty() && optGetCurrentOptions()->vmBackupType == VmBackupType::hyperVFull)
        wanted = u"all-vm";
    if (wanted.empty())
        return console.refuse(
            "Which virtual machine? For example: zarc backup vm web. 'zarc query vm' lists them.");
    MachineRun host;
    if (const Rc rc = openHost(console, host, MachineTask::backup); rc.failed()) return rc;
    OffloadedVolumes::endLeft(*optGetCurrentOptions());
    if (optGetCurrentOptions()->vmBackupType == VmBackupType::file)
        return backUpMachineFiles(client, console, host, wanted);
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    VmList machines;
    if (const Rc rc = host.vmGetVMList({.text = wanted, .session = session.get()}, machines); rc.failed())
        return rc;
    tellUnknownSystems(console, host, wanted, machines);
    if (machines.empty()) {
        tellNoneFits(console, host);
        return {};
    }

    const bool takesOver = line.options.has(u"VMBACKUPUPDATEGUID");
    return runMachineBackups(
        client, console, session, machines, type,
        [&](const std::u16string&, MachineRequest& machine) { machine.takesOverName = takesOver; });
}

}  // namespace zar
