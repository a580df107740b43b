#include "base/codes.h"
#include "base/files/files.h"
#include "base/messages/global_rc.h"
#include "base/text/name_tests.h"
#include "base/threads/shutdown.h"
#include "options/node_name.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/commands/machine_runs.h"
#include "programs/stored_run.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "vm/described/folder_machines.h"
#include "vm/instant/instant_restore.h"
#include "vm/machine/codes.h"
#include "vm/machine/disk_selection.h"
#include "vm/machine/machine_hosts.h"
#include "vm/model/codes.h"
#include "vm/mover/server_groups.h"
#include "vm/restore/codes.h"
#include "vm/restore/new_machine.h"

namespace zar {
namespace {

enum class Present { no, off, runs };

Rc findPresent(Console& console, const std::u16string& name, Present& present) {
    present = Present::no;
    if (const std::u16string folder = folderForMachines(*optGetCurrentOptions()); !folder.empty()) {
        if (psFileExists(folder + u'\\' + folderNameOf(name))) present = Present::off;
        return {};
    }
    MachineRun run;
    if (const Rc rc = openHost(console, run, MachineTask::query); rc.failed()) return rc;
    VmList machines;
    if (const Rc rc = run.vmGetVMList({.text = u"all-vm", .isForAll = false, .isForBackup = false}, machines);
        rc.failed())
        return rc;
    for (const auto& machine : machines)
        if (machine->vi.vmName.view() == name)
            present = machine->vi.vmPowerState == host::powerState::off ? Present::off : Present::runs;
    return {};
}

// A machine of this name that is here: only who says yes loses it. `stays`: he has said that it does.
Rc askToReplace(Console& console, const std::u16string& name, bool hasAllDisks, bool& stays) {
    Present present = Present::no;
    stays = false;
    if (const Rc rc = findPresent(console, name, present); rc.failed() || present == Present::no) return rc;
    const std::string shown = toUtf8(name);
    const Replace replace = optGetCurrentOptions()->replace;
    if (replace == Replace::no) {
        console.say("The virtual machine '" + shown + "' is there already, and stays as it is.");
        stays = true;
        return {};
    }
    if (present == Present::runs)
        return console.refuse(
            rc::vmNameInUse,
            "The virtual machine '" + shown + "' runs. End it first, or restore beside it: -vmname=NAME");
    if (!hasAllDisks) return refusePartInPlace(console, shown);
    if (replace == Replace::all) return {};
    if (replace != Replace::yes &&
        !console.agrees("There is a virtual machine '" + shown + "'. Replace it and its disks?"))
        return console.refuse(
            rc::vmNameInUse,
            "Nothing was restored. -replace=all replaces it, -vmname=NAME makes another one beside it.");
    return optCurrentSet()->change([](clientOptions& options) {
        options.replace = Replace::all;
        return Rc();
    });
}

std::string noBackupOf(const std::string& machine) {
    return "There is no such backup of '" + machine + "'; 'zarc query vmbackup' lists them.";
}

}  // namespace

void failWithoutBackup(Console& console, const std::string& machine) {
    constexpr std::int32_t missing = 8;
    if (GlobalRC* const global = globalRC()) global->overrideMaxRCs(missing);
    console.failMissing(noBackupOf(machine));
}

Rc refusePartInPlace(Console& console, const std::string& machine) {
    return console.refuse(rc::vmNameInUse,
                          "The virtual machine '" + machine +
                              "' would lose its other disks. Nothing was restored: "
                              "-vmname=NAME, without -replace, brings these back beside it.");
}

void readFromNode(SessionObject& session, const CommandLine& line) {
    const std::u16string node = upperNode(toUtf16(line.options.value(u"FROMNODE")));
    if (!node.empty()) session.attr.names.setFromNode(node);
}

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

// "web,db". A yes for one is none for the next.
static Rc restoreEach(Client& client, Console& console, CommandLine line) {
    const std::string names = line.operands.front() + ',';
    const Replace typed = optGetCurrentOptions()->replace;
    if (!optGetCurrentOptions()->vmName.empty())
        return console.refuse("-vmname=NAME is for one virtual machine, and these are several.");
    FirstFailure failure;
    for (std::size_t at = 0, end; (end = names.find(',', at)) != names.npos; at = end + 1) {
        if (end == at) continue;
        if (shutdownIsWished()) {  // the last one may have been complete by then
            failure.note(rc::abortedByUser);
            break;
        }
        line.operands.front() = names.substr(at, end - at);
        (void)optCurrentSet()->change([&](clientOptions& options) {
            options.replace = typed;
            return Rc();
        });
        failure.note(restoreMachine(client, console, line));
    }
    return failure.result();
}

Rc restoreMachine(Client& client, Console& console, const CommandLine& line) {
    if (const Rc rc = askBeforeReplacing(); rc.failed()) return rc;
    if (optGetCurrentOptions()->vmRestoreType >= VmRestoreType::mount)
        return mountByRestore(client, console, line);
    if (line.operands.size() >= 2) return restoreIntoMachine(client, console, line);
    if (line.operands.size() != 1)
        return console.refuse("Which virtual machine? For example: zarc restore vm web");
    const std::u16string typed = toUtf16(line.operands[0]), other = optGetCurrentOptions()->vmName;
    const VmRestoreType type = optGetCurrentOptions()->vmRestoreType;
    const bool isCleanup = type == VmRestoreType::vmCleanup || type == VmRestoreType::vmFullCleanup;
    std::u16string_view front = typed;
    const std::u16string disks(DiskWords::cutOff(front).text()), name(front);
    if (disks.empty() && name.find(u',') != name.npos) return restoreEach(client, console, line);
    if (disks.empty() && clmHasWildcards(name) && !isCleanup) {
        std::shared_ptr<SessionObject> session;
        if (const Rc rc = client.openSession(session); rc.failed()) return rc;
        readFromNode(*session, line);
        std::vector<std::string> names;
        if (const Rc rc = findStoredMachines(session, line.operands[0], names); rc.failed()) return rc;
        if (names.empty()) return console.refuseMissing(noBackupOf(line.operands[0]));
        CommandLine each = line;
        each.operands[0] = names.front();
        for (std::size_t i = 1; i < names.size(); ++i) each.operands[0] += ',' + names[i];
        return restoreMachine(client, console, each);
    }
    if (type != VmRestoreType::nonInstant) return runFromBackup(client, console, line);
    bool stays = false;
    if (const Rc rc = askToReplace(console, other.empty() ? name : other, disks.empty(), stays);
        rc.failed() || stays)
        return rc;
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    readFromNode(*session, line);
    // The dates of machines' backups are this computer's.
    const Rc rc =
        runMachineRestore(client, console, session, vmFileSpaceOf(name), name, line.options.pitDate, disks);
    if (rc == Rc(abortReason::noMatch) || rc == rc::invalidFileSystem)  // also when none was ever backed up
        failWithoutBackup(console, line.operands[0]);
    if (rc == rc::vmDiskNotFound || rc == rc::vmNameInUse) console.noteTold(rc);
    if (rc == rc::datastoreUnusable || rc == rc::needsSecret || rc == rc::notRestorable) console.noteTold(rc);
    const std::u16string& made = other.empty() ? name : other;
    const std::u16string folder = optGetCurrentOptions()->targetPath;
    if (rc.ok() && folder.empty())
        FullVMInstantRestore(session, {.say = [](const std::string&) {}}).wasReplaced(made);
    // These messages have a name in them.
    if (rc == rc::diskFull) console.fail(rc, name);
    if (rc == rc::fileInUse) console.fail(rc, made);
    if (rc == rc::accessDenied || rc == rc::directoryExpected)
        console.fail(rc, folder.empty() ? made : windowsPathOf(toUtf8(folder)));
    return rc;
}

}  // namespace zar
