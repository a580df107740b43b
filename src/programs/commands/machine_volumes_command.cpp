// Single files of running machines are backed up, where a site still has the tool that mounts their volumes.
#include "base/codes.h"
#include "platform/text/text.h"
#include "programs/backup_run.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/commands/machine_runs.h"
#include "settings/current_options.h"
#include "system/paths/operands.h"
#include "system/paths/path_parsing.h"
#include "vm/backup/offload_mount.h"
#include "vm/machine/codes.h"
#include "vm/machine/machine_hosts.h"

namespace zar {
namespace {

// The volume is read where it is mounted; at the server it is the machine's drive.
Rc requestOfVolume(const vmFSEntry& volume, baSpec& request) {
    fileSpec_t spec;
    if (const Rc rc = parseBackOperand(volume.fsName + u":\\*", spec, OperandParsing::lite); rc.failed())
        return rc;
    spec.fs = volume.fsKrvFS;
    FileSpaceFacts& space = spec.space.edit();
    space.origFsName = volume.fsKrvFS;
    space.volAlias = volume.fsAccess;
    space.volAliasId = 1;
    fmSetSpecUseVolAlias(spec, true);
    request = requestOf(std::move(spec), RequestType::incremental, true);
    request.journaled = false;
    return {};
}

Rc backUpFilesOf(Client& client, Console& console, vmEntry& machine) {
    const Options options = optGetCurrentOptions();
    const std::string name = toUtf8(machine.vi.vmName.view());
    if (const Rc rc = vmStartOffloadMount(*options, machine, VmBackupType::file); rc.failed()) {
        if (rc == rc::otherPlatform)
            console.fail(
                "Single files of " + name +
                " can't be backed up from here. 'zarc backup vm' takes all of it, and 'zarc expose vm' "
                "shows the files in that.");
        else
            console.fail("The volumes of " + name + " can't be mounted.");
        return rc;
    }
    BackupCommand command{.type = RequestType::incremental, .kind = RunKind::incremental};
    Rc rc = vmGetVMAllLocal(machine);
    for (const vmFSEntry& volume : machine.extras.get<MountedVolumes>().vmFSListP)
        if (rc.ok()) rc = requestOfVolume(volume, command.requests.emplace_back());
    if (rc.ok() && command.requests.empty()) {
        console.fail(name + " has no volumes that can be read here.");
        rc = rc::notFound;
    }
    if (rc.ok()) rc = runBackup(client, console, {}, command);
    const Rc ended = vmEndOffloadMount(*options, machine);
    if (ended.failed()) console.fail("The volumes of " + name + " are still mounted.");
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
            console.failMissing("There is no virtual machine '" + toUtf8(machine->vi.vmName.view()) + "'.");
        else if (rc.failed())
            console.fail(rc, machine->vi.vmName.view());
        failure.note(rc.failed() ? rc : backUpFilesOf(client, console, *machine));
    }
    if (machines.empty()) console.say("No virtual machine fits.");
    return failure.result();
}

}  // namespace zar
