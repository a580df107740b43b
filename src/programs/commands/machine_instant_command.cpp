// Virtual machines that run from their backups: "restore vm" with -vmrestoretype.
#include <atomic>

#include "base/threads/shutdown.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/commands/exposed_machines.h"
#include "programs/console.h"
#include "settings/current_options.h"
#include "vm/instant/instant_restore.h"
#include "vm/machine/codes.h"
#include "vm/restore/codes.h"

namespace zar {
namespace {

std::string command(const std::string& machine, const char* type) {
    return "'zarc restore vm " + machine + " -vmrestoretype=" + type + "'";
}

void explain(Console& console, Rc rc, const std::string& backup, const std::string& machine) {
    if (rc == rc::nothingFound)
        console.failMissing("There is no such backup of '" + backup + "'; 'zarc query vmbackup' lists them.");
    else if (rc == rc::vmNameInUse)
        console.fail(machine + " runs from a backup already, or there is another machine of this name. " +
                     command(machine, "vmfullcleanup") + " ends the first, -vmname=NAME makes another one.");
    else if (rc == noInstantRecord)
        console.failMissing("No virtual machine '" + machine + "' was started from a backup here.");
    else if (rc == agentMissing || rc == shellMissing)
        console.fail("The program zarmount is missing, which belongs beside zarc.");
    else if (rc == targetFailed)
        console.fail("The disks of the backup can't be shown.");
    else if (rc == stillNeedsBackup)
        console.fail(machine + " still runs from its backup. " + command(machine, "vmfullcleanup") +
                     " ends it; one that is to stay has to be running to get its own disks.");
    else if (rc == moveFailed)
        console.fail(machine + " still needs its backup: its disks did not move as wholes. " +
                     command(machine, "vmcleanup") + " goes on.");
    else if (rc == rc::abortedByUser)
        console.say(machine + " goes on, and so does its move. " + command(machine, "vmcleanup") +
                    " tidies up when that has ended.");
}

}  // namespace

Rc runFromBackup(Client& client, Console& console, const CommandLine& line) {
    const Options options = optGetCurrentOptions();
    const VmRestoreType type = options->vmRestoreType;
    const std::string& backup = line.operands.front();
    const std::string machine = options->vmName.empty() ? backup : toUtf8(options->vmName);
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    std::atomic<bool> stopped = false;
    const StopAtInterrupt interrupt([&] { stopped = true; });
    FullVMInstantRestore run(session,
                             {.say = [&](const std::string& text) { console.say(text); },
                              .moves =
                                  [&](int percent) {
                                      console.progress(machine + ": " + std::to_string(percent) + " % moved");
                                      return !stopped;
                                  }});
    const bool isToStart =
        options->vmAutoStartVm || options->setBy[std::size_t(OptionId::vmAutoStartVm)] == 0;
    const InstantRequest request{.machine = toUtf16(backup),
                                 .notLater = line.options.pitDate,
                                 .settings = settingsForAgent(),
                                 .mayReplace = options->replace == Replace::all,
                                 .starts = isToStart || type == VmRestoreType::instantRestore};
    Rc rc;
    if (type == VmRestoreType::instantRestore)
        rc = run.startInstantRestore(request);
    else if (type == VmRestoreType::instantAccess)
        rc = run.startVerification(request);
    else
        rc = run.startVMCleanup(toUtf16(machine),
                                type == VmRestoreType::vmFullCleanup ? Cleanup::full : Cleanup::tidy);
    console.endProgress();
    if (rc.failed())
        explain(console, rc, backup, machine);
    else if (type == VmRestoreType::instantRestore)
        console.say(machine + " has its own disks now.");
    else if (type == VmRestoreType::instantAccess)
        console.say(machine + (request.starts ? " runs from its backup. " : " is there, and off. ") +
                    command(machine, "vmfullcleanup") +
                    " ends that: the machine and all that it has written go.");
    return rc;
}

}  // namespace zar
