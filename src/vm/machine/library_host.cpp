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

// Each failure has its sentence, and later tries work.
Rc load(HostLibrary& library) {
    switch (library.load()) {
        case HostLibrary::Problem::none:
            return {};
        case HostLibrary::Problem::isMissing:
            nlPrintf(24451);
            return rc::libraryMissing;
        case HostLibrary::Problem::lacksOthers:
            nlPrintf(24450);
            return rc::libraryMissing;
        default:
            nlPrintf(24452);
            return rc::hostIncomplete;
    }
}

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

// Most hosts on this computer have no accounts: a login is only missed where one is asked for.
Rc connect(const clientOptions& options, HostLibrary& library) {
    const visdkFunctionTable& host = *library.functions();
    if (!library.binding)
        if (const Rc rc = initialise(options, library); rc.failed()) return rc;
    if (const Rc rc = host.visdkGetServiceContent(library.binding, options.vmcHost);
        rc.failed() || !library.binding->serviceContent) {
        nlPrintf(24453, host.visdkGetLastSOAPError());
        return rc.failed() ? rc : rc::noMachineHost;
    }
    const Rc rc = host.visdkLogin(library.binding, options.vmcUser, options.vmcPw);
    if (rc.ok() && !library.binding->diskLibrary)
        return host.vddksdkInitInstance(options.vmcHost, options.vmcUser, options.vmcPw,
                                        &library.binding->diskLibrary);
    if (rc.ok()) return rc;
    if (options.vmcUser.empty() || options.vmcPw.empty()) {
        nlPrintf(9332);
        return rc::vmLoginMissing;
    }
    nlPrintf(24453, host.visdkGetLastSOAPError());
    return rc;
}

}  // namespace

Rc LibraryHost::begin(const clientOptions& options, MachineTask) {
    HostLibrary* const library = current<HostLibrary>();
    if (!library) return rc::libraryMissing;
    if (const Rc rc = load(*library); rc.failed()) return rc;
    const Rc rc = connect(options, *library);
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
    const std::int64_t largest =
        std::int64_t{options.vmMaxVirtualDisks == 999 ? 8 : options.vmMaxVirtualDisks} << 40;
    if (const Rc rc = visdk()->visdkAllVmProperties(vimP(), found, largest); rc.failed()) {
        nlPrintf(24453, visdk()->visdkGetLastSOAPError());
        return rc;
    }
    std::set<std::u16string_view> pairs;  // of fault-tolerant machines the first counts
    for (viEntry& one : found) {
        if (one.faultTolerant && !testFlag(TEST_VMBACKUP_ALLOW_FT) && !pairs.insert(one.vmName.view()).second)
            continue;
        machines.push_back(std::make_unique<vmEntry>());
        machines.back()->vi = std::move(one);
    }
    return {};
}

}  // namespace zar
