#include "base/codes.h"
#include "base/messages/global_rc.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/commands/machine_runs.h"
#include "programs/stored_run.h"
#include "session/conversation/server_clock.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "vm/machine/codes.h"
#include "vm/machine/disk_selection.h"
#include "vm/machine/machine_hosts.h"
#include "vm/model/codes.h"
#include "vm/mover/server_groups.h"
#include "vm/restore/codes.h"
#include "vm/restore/machine_description.h"

namespace zar {
namespace {

// A machine of this name that is here: only who says yes loses it.
Rc askToReplace(Console& console, const std::u16string& name) {
    if (!optGetCurrentOptions()->targetPath.empty()) return {};  // into a folder: what is there counts
    MachineRun run;
    if (const Rc rc = run.vmBackupInit(optCurrentSet(), MachineTask::query); rc.failed()) {
        console.noteTold(rc);
        return rc;
    }
    VmList machines;
    if (const Rc rc = run.vmGetVMList({u"all-vm"}, machines); rc.failed()) return rc;
    const std::string shown = toUtf8(name);
    for (const auto& machine : machines) {
        if (machine->vi.vmName.view() != name) continue;
        if (machine->vi.vmPowerState != host::powerState::off) {
            console.fail("The virtual machine '" + shown +
                         "' runs. End it first, or restore beside it: -vmname=NAME");
            return rc::vmNameInUse;
        }
        if (optGetCurrentOptions()->replace == Replace::all) return {};
        const std::optional<std::string> answer =
            console.ask("There is a virtual machine '" + shown + "'. Replace it and its disks? (yes, no)");
        if (!answer || !answer->starts_with('y')) {
            console.fail(
                "Nothing was restored. -replace=all replaces it, -vmname=NAME makes another one beside it.");
            return rc::vmNameInUse;
        }
        return optCurrentSet()->change([](clientOptions& options) {
            options.replace = Replace::all;
            return Rc();
        });
    }
    return {};
}

}  // namespace

Rc runMachineRestore(Client& client, Console& console, const std::shared_ptr<SessionObject>& session,
                     const std::u16string& fs, const std::u16string& name, std::optional<dsDate> notLater,
                     std::u16string disks) {
    const auto request = std::make_shared<restoreSpec>();
    if (!disks.empty()) request->extras.get<WantedDisks>().words = std::move(disks);
    const VmObjectName backup = vmLeaderName(fs, fullLeaderHl, name);
    fileSpec_t spec;
    spec.fs = backup.fs;
    spec.hl = backup.hl;
    spec.ll = backup.ll;
    request->initSpec(*session, spec, std::nullopt, RestoreFunc::vm);
    request->pitDate = notLater;
    const Options options = optGetCurrentOptions();
    const std::u16string& made = options->vmName.empty() ? name : options->vmName;
    RunOutput output(console, client.store(),
                     options->targetPath.empty() ? "the virtual machine '" + toUtf8(made) + "'"
                                                 : toUtf8(options->targetPath));
    QzcRestoreController::Run run;
    run.session = session;
    return runRequests(output, run, [&](QzcRestoreController& controller) {
        return controller.addRequest(request, LastOfUnit::yes);
    });
}

Rc restoreMachine(Client& client, Console& console, const CommandLine& line) {
    if (const Rc rc = askBeforeReplacing(); rc.failed()) return rc;
    if (optGetCurrentOptions()->vmRestoreType >= VmRestoreType::mount)
        return mountByRestore(client, console, line);
    if (line.operands.size() == 2 || line.operands.size() == 3)
        return restoreIntoMachine(client, console, line);
    if (line.operands.size() != 1) {
        console.fail("Which virtual machine? For example: zarc restore vm web");
        return rc::invalidParameter;
    }
    if (optGetCurrentOptions()->vmRestoreType != VmRestoreType::nonInstant)
        return runFromBackup(client, console, line);
    const std::u16string typed = toUtf16(line.operands[0]), other = optGetCurrentOptions()->vmName;
    std::u16string_view front = typed;
    const std::u16string disks(DiskWords::cutOff(front).text()), name(front);
    if (const Rc rc = askToReplace(console, other.empty() ? name : other); rc.failed()) return rc;
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    std::optional<dsDate> notLater = line.options.pitDate;
    if (notLater) {
        const SessionLock lock(*session);
        notLater = ServerClock(*session).toTheirs(*notLater);
    }
    const Rc rc = runMachineRestore(client, console, session, vmFileSpaceOf(name), name, notLater, disks);
    if (rc == Rc(abortReason::noMatch) ||
        rc == rc::invalidFileSystem) {  // also when no machine was ever backed up
        constexpr std::int32_t missing = 8;
        if (GlobalRC* const global = current<GlobalRC>()) global->overrideMaxRCs(missing);
        console.failMissing("There is no such backup of '" + line.operands[0] +
                            "'; 'zarc query vmbackup' lists them.");
    }
    if (rc == rc::vmDiskNotFound) console.noteTold(rc);
    if (rc == rc::datastoreUnusable || rc == rc::needsSecret || rc == rc::notRestorable) console.noteTold(rc);
    const std::u16string& made = other.empty() ? name : other;
    const std::u16string folder = optGetCurrentOptions()->targetPath;
    // These messages have a name in them.
    if (rc == rc::diskFull) console.fail(rc, name);
    if (rc == rc::vmNameInUse || rc == rc::fileInUse) console.fail(rc, made);
    if (rc == rc::accessDenied || rc == rc::directoryExpected)
        console.fail(rc, folder.empty() ? made : windowsPathOf(toUtf8(folder)));
    return rc;
}

}  // namespace zar
