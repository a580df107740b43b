#include "vm/described/chosen_machines.h"

#include <algorithm>

#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "vm/described/codes.h"
#include "vm/described/hyperv_api.h"

namespace zar {
namespace {

WMIVM* machineOf(const HyperVComponentInfo& chosen, const MachineRecords& machines) {
    const auto found = std::ranges::find_if(
        machines, [&](const auto& machine) { return StriCmp(machine->guidName, chosen.guid) == 0; });
    return found == machines.end() ? nullptr : found->get();
}

}  // namespace

std::vector<std::u16string> wmiVerifySelectedVMList(ChosenMachines chosen, const MachineRecords& machines) {
    std::vector<std::u16string> rejected;
    for (HyperVComponentInfo& each : chosen) {
        if (!each.selected || machineOf(each, machines)) continue;
        each.selected = false;
        rejected.push_back(each.caption);
    }
    return rejected;
}

Rc psSetHyperVIncremental(HyperVApi& host, ChosenMachines chosen, const MachineRecords& machines, bool on) {
    Rc result;
    for (const HyperVComponentInfo& each : chosen) {
        if (!each.selected) continue;
        WMIVM* const machine = machineOf(each, machines);
        if (machine) machine->IncrementalOn = on;
        if (!machine)
            result = rc::machineNotListed;
        else if (result != rc::machineNotListed)
            result = host.ModifyVirtualMachine(*machine);
        ZAR_TRACE(TR_WMI, "incremental backups of '%s' set to %d, rc = %d\n", each.caption, on, result);
    }
    return result;
}

}  // namespace zar
