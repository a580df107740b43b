/*
 * Opens and closes the connection to a machine host through its loadable library, and lists the
 * machines there. begin loads the library, connects, and clears away unfinished machines once that
 * has worked; list relies on the binding made on the way. Failures while loading or connecting are
 * mostly stored by fail instead of being printed, so that tellWhyNot can report them when the
 * caller wants it.
 */
#include <set>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/trace/trace_flags.h"
#include "image/plugin_start.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "system/machine/installation.h"
#include "vm/machine/codes.h"
#include "vm/machine/machine_hosts.h"
#include "vm/machine/unfinished_machine.h"
#include "vm/model/codes.h"
#include "vm/model/host_functions.h"

namespace zar {
namespace {

// The library as a whole is set up before the instance, and the binding is only requested once
// that has succeeded.
Rc initialise(const clientOptions& options, HostLibrary& library) {
    const visdkFunctionTable& host = *library.functions();
    if (const Rc rc = host.visdkInitDLL(
            toUtf8(psGetZarDir().value_or(u"")), toUtf8(options.languageCode), toUtf8(options.traceFile),
            toUtf8(options.traceFlags), toUtf8(options.errorLogName),
            static_cast<std::int32_t>(options.errorLogMax), "zarerlog.pru", options.errorLogRetention.days,
            options.errorLogRetention.savePruned ? 'S' : 'D', 0, &clientUtil(), options.dateFormat,
            options.timeFormat, options.numberFormat);
        rc.failed())
        return rc;
    return host.visdkInitInstance(&library.binding);
}

}  // namespace

// Hands the code back unchanged, so that a caller can store the reason and return in one
// statement.
Rc LibraryHost::fail(Rc rc, MessageNumber message, std::string said) {
    whyNot_ = message;
    said_ = std::move(said);
    return rc;
}

// Prints nothing unless a failure was stored. The host's own words are passed along only if there
// are some.
void LibraryHost::tellWhyNot() const {
    if (!whyNot_) return;
    if (said_.empty())
        nlPrintf(*whyNot_);
    else
        nlPrintf(*whyNot_, said_);
}

// Each failure has its sentence, and later tries work.
Rc LibraryHost::load(HostLibrary& library) {
    switch (library.load()) {
        case HostLibrary::Problem::none:
            return {};
        case HostLibrary::Problem::isMissing:
            return fail(rc::libraryMissing, 24451);
        case HostLibrary::Problem::lacksOthers:
            return fail(rc::libraryMissing, 24450);
        default:
            return fail(rc::hostIncomplete, 24452);
    }
}

// Most hosts on this computer have no accounts: a login is only missed where one is asked for.
Rc LibraryHost::connect(const clientOptions& options, HostLibrary& library) {
    const visdkFunctionTable& host = *library.functions();
    // A binding that is already there is used again rather than initialised twice.
    if (!library.binding)
        if (const Rc rc = initialise(options, library); rc.failed()) return fail(rc, 24452);
    // A call that succeeds but leaves no service content counts as a failure too, and then gets
    // rc::noMachineHost since there is no failing code to pass on.
    if (const Rc rc = host.visdkGetServiceContent(library.binding, options.vmcHost);
        rc.failed() || !library.binding->serviceContent)
        return fail(rc.failed() ? rc : rc::noMachineHost, 24453, host.visdkGetLastSOAPError());
    const Rc rc = host.visdkLogin(library.binding, options.vmcUser, options.vmcPw);
    // The disk library is opened only after the login has worked, and only if this binding does
    // not have it yet.
    if (rc.ok() && !library.binding->diskLibrary)
        return host.vddksdkInitInstance(options.vmcHost, options.vmcUser, options.vmcPw,
                                        &library.binding->diskLibrary);
    if (rc.ok()) return rc;
    if (options.vmcUser.empty() || options.vmcPw.empty()) return fail(rc::vmLoginMissing, 9332);
    return fail(rc, 24453, host.visdkGetLastSOAPError());
}

Rc LibraryHost::begin(const clientOptions& options, MachineTask) {
    HostLibrary* const library = current<HostLibrary>();
    if (!library) return rc::libraryMissing;
    if (const Rc rc = load(*library); rc.failed()) return rc;
    const Rc rc = connect(options, *library);
    // Unloading after a failure keeps a half-made connection from being taken up by the next
    // attempt.
    if (rc.failed())
        library->unload();
    else
        UnfinishedMachine::removeLeft(options);
    return rc;
}

void LibraryHost::end() {
    UnLoadKRVApi();
}

Rc LibraryHost::list(const clientOptions& options, VmList& machines) {
    if (!vimP()) return rc::invalidParameter;
    std::vector<viEntry> found;
    // The limit is given in units of 2^40 bytes: 2 becomes 2199023255552, and 999 is taken as 8.
    // The value is widened first, as the shift would not fit into 32 bits.
    const std::int64_t largest =
        std::int64_t{options.vmMaxVirtualDisks == 999 ? 8 : options.vmMaxVirtualDisks} << 40;
    // Told at once, unlike the failures in begin. The caller's list has not been touched at this
    // point.
    if (const Rc rc = visdk()->visdkAllVmProperties(vimP(), found, largest); rc.failed()) {
        nlPrintf(24453, visdk()->visdkGetLastSOAPError());
        return rc;
    }
    std::set<std::u16string_view> pairs;  // of fault-tolerant machines the first counts
    for (viEntry& one : found) {
        // The name is only recorded for fault-tolerant machines while the test flag is off. Two of
        // them called "db" give one entry, but two ordinary machines of that name give two.
        if (one.faultTolerant && !testFlag(TEST_VMBACKUP_ALLOW_FT) && !pairs.insert(one.vmName.view()).second)
            continue;
        // Appends, so entries that the caller already has stay in front.
        machines.push_back(std::make_unique<vmEntry>());
        machines.back()->vi = std::move(one);
    }
    return {};
}

}  // namespace zar
