#include <algorithm>
#include <atomic>
#include <memory>

#include "backup/backup_controller.h"
#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/name_tests.h"
#include "base/text/shown_lines.h"
#include "base/text/words.h"
#include "base/threads/shutdown.h"
#include "options/node_name.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/commands/machine_runs.h"
#include "programs/shown_names.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "vm/backup/codes.h"
#include "vm/exported/description.h"
#include "vm/guest/codes.h"
#include "vm/guest/machine_scan.h"
#include "vm/machine/codes.h"
#include "vm/machine/machine_hosts.h"
#include "vm/mover/backup_queries.h"
#include "vm/mover/server_groups.h"
#include "vm/restore/codes.h"
#include "vm/tables/object_names.h"

namespace zar {
namespace {

// "web", or "web of Shop" where it was backed up together with others.
std::string titleOf(const std::u16string& fs) {
    const std::string name = toUtf8(vmNameOf(fs));
    if (!fs.starts_with(vappMemberPrefix)) return name;
    const std::u16string_view group = std::u16string_view(fs).substr(0, fs.rfind(u"::"));
    return name + " of " + toUtf8(group.substr(group.rfind(u':') + 1));
}

Rc checkMachine(vmAPISendData& api, Console& console, const CommandLine& line,
                const vmQueryEntry& fileSpace) {
    const std::u16string& fs = fileSpace.hl;
    BackupContents backup;
    Rc rc = vmGetRestoreDetails(api, vmNameOf(fs), line.options.pitDate, backup, fs);
    const std::string shown = titleOf(fs);
    if (rc == rc::nothingFound) {
        const std::string text = line.options.pitDate ? shown + ": there was no backup then."
                                                      : shown + ": there is no backup of it any more.";
        // Who checks all machines may know that one of them is gone.
        if (line.operands.empty() && !line.options.pitDate) return console.say(text), rc::success;
        console.failMissing(text);
        return rc::notFound;
    }
    SnapshotNews news = missingPartsOf(console, shown);
    news.isUnneeded = [&](std::uint32_t disk, const std::u16string& part) {
        console.say(shown + ", " + toUtf8(diskName(disk)) + ": " + toUtf8(part) +
                    " is there, and nothing needs it.");
        console.noteLeftOut();
    };
    if (rc.ok()) rc = vmVerifySnapshot(api, backup, news);
    VmFsInfo info;
    if (rc.ok() && vmGetFsInfo(fileSpace.objInfo, info).ok() && info.hypervisorType == 1)
        rc = checkConfiguration(api, backup);
    if (rc.ok()) console.say(shown + ": the backup of " + dateToString(backup.date) + " is whole.");
    if (rc == rc::backupIncomplete)
        console.failMissing(shown + ": the backup lacks its description, its configuration or its disks.");
    return rc == rc::backupIncomplete ? rc::partsMissing : rc;
}

}  // namespace

SnapshotNews missingPartsOf(Console& console, const std::string& machine) {
    return {.isMissing =
                [&console, machine](std::uint32_t disk, const std::u16string& part) {
                    console.failMissing(machine + ", " + toUtf8(diskName(disk)) + ": " + toUtf8(part) +
                                        " is missing or damaged.");
                },
            .isShort =
                [&console, machine](std::uint32_t disk, std::uint64_t had, std::uint64_t told) {
                    console.failMissing(nlMsgText(9921, machine, diskName(disk), utFormatByteCount(had),
                                                  utFormatByteCount(told)));
                }};
}

Rc findStoredMachines(const std::shared_ptr<SessionObject>& session, const std::string& typed,
                      std::vector<std::string>& names) {
    names = {typed};
    if (!clmHasWildcards(toUtf16(typed))) return {};
    names.clear();
    std::unique_ptr<vmAPISendData> api;
    if (const Rc rc = vmVddkQueryVMInit(session, api); rc.failed()) return rc;
    std::vector<vmQueryEntry> fileSpaces;
    FirstFailure failure;
    failure.note(vmVddkQueryMachines(*api, fileSpaces));
    for (const vmQueryEntry& fileSpace : fileSpaces)
        if (const std::u16string name = vmNameOf(fileSpace.hl); !name.empty() && isMachineOf(typed, name))
            names.push_back(toUtf8(name));
    std::ranges::sort(names);
    failure.note(vmVddkQueryVMTerm(std::move(api)));
    return failure.result();
}

Rc checkMachines(Client& client, Console& console, const CommandLine& line) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    readFromNode(*session, line);
    std::unique_ptr<vmAPISendData> api;
    if (const Rc rc = vmVddkQueryVMInit(session, api); rc.failed()) return rc;
    std::vector<vmQueryEntry> fileSpaces;
    FirstFailure failure;
    failure.note(vmVddkQueryMachines(*api, fileSpaces));
    std::vector<vmQueryEntry> members;
    const VmObjectName together{std::u16string(vappMemberPrefix) + u'*', {}, {}};
    failure.note(api->queryAll({.type = apiQuery::fileSpaces, .name = together}, members));
    const bool areListed = failure.result().ok();
    std::ranges::move(members, std::back_inserter(fileSpaces));
    std::ranges::sort(fileSpaces, {}, &vmQueryEntry::hl);
    std::vector<std::u16string> checked;
    for (const vmQueryEntry& fileSpace : fileSpaces) {
        const std::u16string name = vmNameOf(fileSpace.hl);
        if (name.empty() || !isNamedIn(line, name)) continue;
        checked.push_back(name);
        failure.note(checkMachine(*api, console, line, fileSpace));
    }
    if (areListed && checked.empty() && line.operands.empty())
        failure.note(console.refuseMissing("No virtual machine has been backed up yet."));
    if (areListed) failure.note(tellUnknownNames(console, line, "There is no backup of ", checked));
    failure.note(vmVddkQueryVMTerm(std::move(api)));
    return failure.result();
}

// --- Which applications they have ---

namespace {

struct Scanned {
    std::string machine;
    std::shared_ptr<ScanOutcome> outcome;
};

// What came of each machine is told when all are done.
class QuietOutput final : public QzcStatusOutput {
public:
    Rc ccOutputMsg(const QzcStatusBlock&, QzcTaskletMsg&) override { return goOn(); }
    Rc ccOutputProgress(const QzcStatusBlock&) override { return goOn(); }
    void stop() { stopped_ = true; }

private:
    Rc goOn() const { return stopped_ ? rc::abortedByUser : rc::success; }
    std::atomic<bool> stopped_ = false;
};

// Those whose guests can't be asked are told of by their messages; the others go on.
Rc scan(Console& console, const std::shared_ptr<SessionObject>& session, VmList& machines,
        std::vector<Scanned>& scanned) {
    ScanLimits limits;
    QuietOutput output;
    const StopAtInterrupt interrupt([&] { output.stop(); });
    QzcBackupController controller;
    controller.bacSetStatusOutput(&output, {});
    QzcBackupController::Run run;
    run.session = run.sharedSess = session;
    run.consumersOwnSession = true;
    run.kind = RunKind::vmBackup;
    run.dispatch = &limits;
    if (const Rc rc = controller.bacInit(run); rc.failed()) return rc;
    FirstFailure failure;
    const std::u16string manager = session->options()->vmcHost,
                         center = manager.empty() ? optComputerName() : manager;
    for (std::unique_ptr<vmEntry>& found : machines) {
        const std::shared_ptr<vmEntry> machine = std::move(found);
        if (machine->vmFinalRCInternal == rc::vmNotFound) {
            console.failMissing(noMachineText(toUtf8(machine->vi.vmName.view())));
            continue;
        }
        const Scanned& one =
            scanned.emplace_back(toUtf8(machine->vi.vmName.view()), std::make_shared<ScanOutcome>());
        if (machine->vmFinalRCInternal.failed()) {
            *one.outcome = {.message = vmScanRcMsg(machine->vmFinalRCInternal),
                            .rc = machine->vmFinalRCInternal};
            continue;
        }
        baSpec request = machineScanRequest({.machine = {machine, &machine->vi},
                                             .node = std::u16string(session->attr.names.node()),
                                             .center = center,
                                             .outcome = one.outcome});
        failure.note(controller.bacRequestHandler(request));
    }
    controller.bacSetAllRequestsIn();
    failure.note(controller.bacWaitTillComplete(false));
    return failure.result();
}

}  // namespace

Rc scanMachines(Client& client, Console& console, const CommandLine& line) {
    const std::u16string wanted = machinesNamedIn(line);
    if (wanted.empty())
        return console.refuse(
            "Which virtual machine? For example: zarc scan vm web. 'zarc query vm' lists them.");
    MachineRun host;
    if (const Rc rc = openHost(console, host, MachineTask::query); rc.failed()) return rc;
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    VmList machines;
    if (const Rc rc = host.vmGetVMList({.text = wanted, .session = session.get()}, machines); rc.failed())
        return rc;
    std::vector<Scanned> scanned;
    const Rc rc = scan(console, session, machines, scanned);
    for (const Scanned& one : scanned) {
        const ScanOutcome& outcome = *one.outcome;
        const std::u16string& text = outcome.applications.empty() ? outcome.message : outcome.applications;
        if (outcome.rc == rc::guestProgramsMissing)
            console.fail(one.machine +
                         ": The programs that look into Windows machines are not installed here. "
                         "zar's ./install adds them once there is a compiler for them: package "
                         "gcc-mingw-w64-x86-64-win32, or gcc-mingw-w64-i686-win32 for a machine of 32 bits.");
        else if (outcome.rc == rc::guestLoginMissing)
            console.fail(one.machine + ": It takes a login in this machine: zarc set password -type=guest " +
                         nameForShell(one.machine) + " NAME");
        else
            outcome.rc.failed() ? console.fail(one.machine + ": " + toUtf8(text))
                                : console.say(one.machine + ": " + toUtf8(text));
    }
    endAsPartly(rc);
    return rc;
}

}  // namespace zar
