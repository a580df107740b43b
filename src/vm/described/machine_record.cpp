/*
 * Takes back the choice of machines whose guid is in none of the known records and adds their
 * captions to the rejected ones.
 */
#include "vm/described/machine_record.h"

#include <algorithm>

#include "base/text/strings.h"

namespace zar {

void wmiVerifySelectedVMList(std::vector<HyperVComponentInfo>& chosen, const MachineRecords& known,
                             std::vector<std::u16string>& rejected) {
    for (HyperVComponentInfo& machine : chosen) {
        const auto isIt = [&](const auto& each) { return StriCmp(each->guidName, machine.guid) == 0; };
        // One that was not selected is not reported.
        if (!machine.selected || std::ranges::any_of(known, isIt)) continue;
        machine.selected = false;
        rejected.push_back(machine.caption);
    }
}

}  // namespace zar
