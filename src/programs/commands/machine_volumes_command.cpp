// Single files of running machines are backed up: their volumes are mounted here as they are at one moment,
// or by the tool that a site still has.
#include "base/codes.h"
#include "base/text/words.h"
#include "base/trace/trace_flags.h"
#include "platform/text/text.h"
#include "programs/backup_run.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/commands/exposed_machines.h"
#include "programs/commands/machine_runs.h"
#include "programs/numbered_volumes.h"
#include "programs/shown_names.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "system/paths/operands.h"
#include "system/paths/path_parsing.h"
#include "vm/backup/offload_mount.h"
#include "vm/machine/codes.h"
#include "vm/machine/machine_hosts.h"
#include "vm/model/codes.h"
#include "vm/mount/offloaded_volumes.h"

namespace zar {
namespace {

// The volume is read where it is mounted; at the server it is the machine's drive.
Rc requestOfVolume(const vmFSEntry& volume, baSpec& request) {
    fileSpec_t spec;
    if (const Rc rc = parseBackOperand(u"C:\\*", spec, OperandParsing::lite); rc.failed()) return rc;
    spec.fs = volume.fsKrvFS;
    spec.space.edit().origFsName = volume.fsKrvFS;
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
        console.complain(place + " of " + name +
                         " stays as it was backed up: a disk is away, and nobody can tell whose files these "
                         "are. If it is gone for good, this removes them: zarc delete backup " +
                         forShell("{" + toUtf8(mounted.vmFSListP.front().fsKrvFS) + "}" + place + "/"));
        console.noteLeftOut();
    }
    if (rc.ok()) rc = backUpVolumes(client, console, machine);
    const Rc ended = volumes.vmVddkEndOffloadMount();
    if (ended.failed())
        console.fail("The volumes of " + name + " are still mounted. 'zarc unexpose " +
                     volumes.dataSet().MountPoint + "' ends that.");
    if (rc.ok())
        console.say("These files come back by 'zarc restore " + toUtf8(machine.krvNodeName) + ":/'.");
    return rc.ok() ? ended : rc;
}

}  // namespace

Rc backUpMachineFiles(Client& client, Console& console, MachineRun& host, const std::u16string& wanted) {
    VmList machines;
    if (const Rc rc = host.vmGetVMList({.text = wanted}, machines); rc.failed()) return rc;
    FirstFailure failure;
    for (const std::unique_ptr<vmEntry>& machine : machines) {
        const Rc rc = machine->vmFinalRCInternal;
        if (rc == rc::vmNotFound)
            console.failMissing(noMachineText(toUtf8(machine->vi.vmName.view())));
        else if (rc == rc::hostMissing)
            console.fail(
                toUtf8(machine->vi.vmName.view()) +
                " does not tell its name in the network. Its guest agent (qemu-guest-agent) has to run.");
        else if (rc.failed())
            console.fail(rc, machine->vi.vmName.view());
        failure.note(rc.failed() ? rc : backUpFilesOf(client, console, *machine));
    }
    if (machines.empty()) console.say("No virtual machine fits.");
    return failure.result();
}

}  // namespace zar
