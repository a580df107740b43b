// Which applications virtual machines have.
#include <atomic>

#include "backup/backup_controller.h"
#include "base/codes.h"
#include "base/threads/shutdown.h"
#include "options/node_name.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/commands/machine_runs.h"
#include "programs/shown_names.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "vm/guest/machine_scan.h"
#include "vm/machine/codes.h"
#include "vm/machine/machine_hosts.h"

namespace zar {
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
        else
            outcome.rc.failed() ? console.fail(one.machine + ": " + toUtf8(text))
                                : console.say(one.machine + ": " + toUtf8(text));
    }
    endAsPartly(rc);
    return rc;
}

}  // namespace zar
