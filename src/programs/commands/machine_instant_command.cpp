// Virtual machines that run from their backups: "restore vm" with -vmrestoretype.
#include <atomic>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/shown_lines.h"
#include "base/text/words.h"
#include "base/threads/shutdown.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/commands/exposed_machines.h"
#include "programs/commands/machine_runs.h"
#include "programs/console.h"
#include "programs/run_output.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "system/codes.h"
#include "vm/instant/codes.h"
#include "vm/instant/instant_restore.h"
#include "vm/machine/codes.h"
#include "vm/machine/disk_selection.h"
#include "vm/model/codes.h"
#include "vm/mount/codes.h"
#include "vm/mount/file_level_restore.h"
#include "vm/restore/codes.h"

namespace zar {
namespace {

// Quotes one command for a message. The machine goes through nameForShell, so that the line can be
// typed as it is shown.
std::string command(const std::string& machine, const char* type) {
    return "'zarc restore vm " + nameForShell(machine) + " -vmrestoretype=" + type + "'";
}

// Gives each known failure its words. A code without a branch here passes in silence, so a new one
// needs its own. machineEnded comes this way too, but is told as news with say and not as a
// failure. `backup` and `machine` differ when -vmname was given.
void explain(Console& console, Rc rc, const std::string& backup, const std::string& machine) {
    if (rc == rc::nothingFound || rc == rc::invalidFileSystem)
        failWithoutBackup(console, backup);
    else if (rc == rc::notRestorable)
        console.failMissing("No virtual machine '" + machine + "' was started from a backup here.");
    else if (rc == rc::agentMissing || rc == rc::shellMissing)
        console.fail("The program zarmount is missing, which belongs beside zarc.");
    else if (rc == rc::targetFailed)
        console.fail("The disks of the backup can't be shown.");
    else if (rc == rc::stillNeedsBackup)
        console.fail(machine + " still runs from its backup. " + command(machine, "vmfullcleanup") +
                     " ends it; one that is to stay has to be running to get its own disks.");
    else if (rc == rc::moveFailed)
        console.fail(machine + " still needs its backup: its disks did not move as wholes. " +
                     command(machine, "vmcleanup") + " goes on.");
    else if (rc == rc::datastoreTooSmall)
        console.fail("The datastore has not enough room for the disks of " + backup +
                     ": nothing was made. -datastore=NAME chooses another one.");
    else if (rc == rc::listUnusable)
        console.fail(
            "'" + typedPathOf(InstantRestoreList::path()) +
            "' lists the machines that run from backups, and can't be read or changed. Once it can, " +
            command(machine, "vmcleanup") + " does what is left.");
    else if (rc == rc::machineBusy || rc == rc::startedByOtherNode || rc == rc::vmNameInUse ||
             rc == rc::datastoreUnusable || rc == rc::noMachineHost || rc == rc::moveNotCancelled ||
             rc == rc::vmDiskNotFound || rc == rc::invalidParameter)
        console.noteTold(rc);
    else if (rc == rc::machineEnded)
        console.say(machine + " is gone, with all that it had written.");
}

// There is no backup of what a machine has written since. One that moves is in use, and "vmcleanup" says
// little of what it ends where a machine was only to be looked at.
bool mayRemove(Console& console, const std::string& machine, VmRestoreType type) {
    // -replace=all has answered already, so nothing is asked.
    if (optGetCurrentOptions()->replace == Replace::all) return true;
    const bool isMoving = type == VmRestoreType::vmFullCleanup;
    if (console.agrees(machine +
                       (isMoving ? " was to stay, and has not got all of its disks yet."
                                 : " runs from its backup only to be looked at.") +
                       " Delete it, with all that it has written?"))
        return true;
    // Only a machine that moves has a second way out, so only then is "vmcleanup" named beside
    // -replace=all.
    console.fail("Nothing was deleted. " +
                 (isMoving ? command(machine, "vmcleanup") + " goes on with its move; " : std::string()) +
                 "-replace=all deletes it without asking.");
    return false;
}

// Ctrl-C. While the machine runs its person is asked what that means.
class Interrupts {
public:
    // Both arguments are kept as references and have to outlive this object.
    Interrupts(Console& console, const std::string& machine) : console_(console), machine_(machine) {
        listen();
    }

    bool came() const { return came_; }
    // Without an interrupt it returns at once, so the run may call it as often as it likes. No
    // answer at all means StopWish::move, an answer that begins with a lowercase y ends the
    // machine, and anything else, such as "no" or an empty line, lets it run on. Only that last
    // case clears the flag; after the other two came() stays true.
    StopWish ask() {
        if (!came_) return StopWish::none;
        console_.endProgress();
        const std::optional<std::string> answer =
            console_.ask("Shall " + machine_ + " go again, with all that it has written? (yes, no)");
        if (!answer) return StopWish::move;
        if (answer->starts_with('y')) return StopWish::machine;
        listen();
        return StopWish::none;
    }

private:
    // The flag is cleared before the handlers change places: an interrupt that the old one still
    // catches sets it again and is not lost.
    void listen() {
        came_ = false;
        stop_.reset();
        stop_.emplace([this] { came_ = true; });
    }

    Console& console_;
    const std::string& machine_;
    std::atomic<bool> came_ = false;
    // Declared last, so it is destroyed first: its handler writes came_ through `this`.
    std::optional<StopAtInterrupt> stop_;
};

}  // namespace

// Refuses what does not fit together before a session is opened, then runs one of the three kinds
// of work and tells its end. The result is that of the work itself; what becomes of the news to
// the server does not change it.
Rc runFromBackup(Client& client, Console& console, const CommandLine& line) {
    const Options options = optGetCurrentOptions();
    const VmRestoreType type = options->vmRestoreType;
    // This leans on the order of the enumerators. A new one placed before vmFullCleanup would pass
    // here and end in the last else below, as a tidy cleanup.
    if (type > VmRestoreType::vmFullCleanup) {
        nlPrintf(1108, "VMRESTORETYPE", "restore vm");
        return rc::invalidParameter;
    }
    // "web:-vmdk=Hard Disk 2": what stands behind the name says which disks.
    const std::u16string typed = toUtf16(line.operands.front());
    // cutOff shortens `front`, so the name may be read from it only afterwards: "web" is left of
    // the example above. `front` looks into `typed`, which has to stay unchanged until then.
    std::u16string_view front = typed;
    const std::u16string disks(DiskWords::cutOff(front).text());
    const std::string backup = toUtf8(front);
    // With the backup "web" and -vmname=web2 the request asks for web, while messages and cleanup
    // speak of web2.
    const std::string machine = options->vmName.empty() ? backup : toUtf8(options->vmName);
    if (type == VmRestoreType::instantAccess && options->replace == Replace::all)
        return console.refuse(
            "What is only to be looked at replaces no machine: -vmname=NAME makes it beside " + machine +
            ", without -replace.");
    if (!disks.empty() && options->replace == Replace::all) return refusePartInPlace(console, machine);
    std::shared_ptr<SessionObject> session;
    // A cleanup goes without a server: `session` stays null for it, and one is sought only at the
    // end, for the news.
    const bool isCleanup = type == VmRestoreType::vmCleanup || type == VmRestoreType::vmFullCleanup;
    if (!isCleanup)
        if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    if (session) readFromNode(*session, line);
    // Made before `run`, whose callbacks hold references to it, and so destroyed after it.
    Interrupts interrupts(console, machine);
    FullVMInstantRestore run(
        session, {.say = [&](const std::string& text) { console.say(text); },
                  .progress = [&](const std::string& text) { console.progress(machine + ": " + text); },
                  .isInterrupted = [&] { return interrupts.came(); },
                  .stops = [&] { return interrupts.ask(); },
                  .mayRemove = [&] { return mayRemove(console, machine, type); }});
    // Nobody having set the option counts as yes. Only an explicit no leaves the machine off, and
    // then only for instantAccess, as instantRestore starts it in any case.
    const bool isToStart =
        options->vmAutoStartVm || options->setBy[std::size_t(OptionId::vmAutoStartVm)] == 0;
    const InstantRequest request{.machine = toUtf16(backup),
                                 .notLater = line.options.pitDate,
                                 .settings = settingsForRunning(),
                                 .mayReplace = options->replace == Replace::all,
                                 .starts = isToStart || type == VmRestoreType::instantRestore,
                                 .disks = disks};
    const MachineStatistics statistics(session, wantedDetail() == Detail::verbose);
    // The two starts take the request, which names the backup. Cleanup takes the name of the
    // machine that was made from it.
    Rc rc;
    if (type == VmRestoreType::instantRestore)
        rc = run.startInstantRestore(request);
    else if (type == VmRestoreType::instantAccess)
        rc = run.startVerification(request);
    else
        rc = run.startVMCleanup(toUtf16(machine),
                                type == VmRestoreType::vmFullCleanup ? Cleanup::full : Cleanup::tidy);
    console.endProgress();
    // notRestorable means that there was no such machine, so there is nothing to tell. If no
    // session can be had, the news is dropped without a word.
    if (isCleanup && rc != rc::notRestorable)
        if (const auto found = sessionForNews(client)) tellCleanup(*found, toUtf16(machine), rc);
    if (rc.failed())
        explain(console, rc, backup, machine);
    else if (type == VmRestoreType::instantAccess)
        console.say(machine + (request.starts ? " runs from its backup. " : " is there, and off. ") +
                    command(machine, "vmfullcleanup") +
                    " ends that: the machine and all that it has written go.");
    return rc;
}

}  // namespace zar
