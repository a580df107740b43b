/*
 * Finds the running machine that a host name means and has a login checked in it. The name is
 * compared in full first and in its short form only if that finds nothing; two machines that match
 * are an error, not a choice. What is found points into the list of machines, which must live as
 * long as it is used.
 */
#include "vm/restore/guest_login.h"

#include "base/codes.h"
#include "base/text/strings.h"
#include "filedata/codes.h"
#include "session/session.h"
#include "session/transport/tcp_connect.h"
#include "vm/machine/codes.h"
#include "vm/machine/machine_hosts.h"
#include "vm/model/codes.h"
#include "vm/restore/codes.h"

namespace zar {
namespace {

bool equals(std::u16string_view a, std::u16string_view b) {
    // An unknown name or address matches nothing, not even another empty one.
    return !a.empty() && StriCmp(a, b) == 0;
}

Rc findRunning(const VmList& machines, auto&& answers, const vmEntry*& found) {
    found = nullptr;
    for (const auto& machine : machines) {
        if (machine->vi.guestState.view() != u"running" || !answers(*machine)) continue;
        // `found` still names the first match then, so callers have to go by the result.
        if (found) return rc::vmDupShortHostname;
        found = machine.get();
    }
    return found ? Rc() : rc::machineMissing;
}

}  // namespace

Rc VmFindVmByHostname(std::u16string_view hostName, std::u16string_view address, const VmList& machines,
                      const vmEntry*& found) {
    const Rc rc = findRunning(
        machines,
        [&](const vmEntry& one) {
            return equals(one.vi.hostAddress.view(), hostName) || equals(one.vi.ipAddress.view(), hostName) ||
                   equals(one.vi.ipAddress.view(), address);
        },
        found);
    // Two full matches end the search here as well. A name with a dot is already complete, so its
    // short form is not tried.
    if (rc != rc::machineMissing || hostName.find(u'.') != npos) return rc;
    return findRunning(
        machines,
        [&](const vmEntry& one) {
            const std::u16string_view full = one.vi.hostAddress.view();
            // "web1" finds a machine called "web1.example.org"; a name without a dot is compared
            // whole.
            return equals(one.krvNodeName, hostName) || equals(full.substr(0, full.find(u'.')), hostName);
        },
        found);
}

Rc vmAuthenticateVm(SessionObject& session, const GuestLogin& login, const GuestCheck& check,
                    GuestFound& found) {
    if (login.hostName.empty() || login.user.empty() || login.password.empty()) return rc::invalidParameter;
    MachineRun run;
    if (const Rc rc = run.vmBackupInit(session.optionSet, MachineTask::query); rc.failed()) return rc;
    VmList machines;
    if (const Rc rc = run.vmGetVMList({.text = u"all-vm", .keepsAll = true, .isForBackup = false}, machines);
        rc.failed())
        return rc;
    const std::u16string address = hostAddress(login.hostName, CommMethod::tcpip);
    const vmEntry* machine = nullptr;
    if (const Rc rc = VmFindVmByHostname(login.hostName, address, machines, machine); rc.failed()) return rc;
    // Copied, since the list of machines ends with this function. Filled in before the checks
    // below, so the caller learns which machine it was even when they fail.
    found = {vmGetGuestOsFamily(*machine), std::u16string(machine->vi.vmName.view()),
             std::u16string(machine->vi.uuid.view())};
    if (found.family == GuestFamily::unknown) return rc::otherPlatform;
    // Without a check to call the login counts as uncheckable, not as good.
    return check ? check(*machine, login) : rc::guestUncheckable;
}

}  // namespace zar
