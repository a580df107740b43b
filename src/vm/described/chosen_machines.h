// Machines that somebody has chosen for a snapshot, and what their host has of them.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "vm/described/machine_record.h"

namespace zar {

class HyperVApi;

struct HyperVComponentInfo {
    std::u16string guid, caption;
    bool selected = false;
};
using ChosenMachines = std::span<HyperVComponentInfo>;

// Those that the host does not have are chosen no longer; their captions come back.
std::vector<std::u16string> wmiVerifySelectedVMList(ChosenMachines chosen, const MachineRecords& machines);

// Whether the host notes what changes in the chosen machines. From the first one on that it does not have
// nothing is set there: rc::machineNotListed.
Rc psSetHyperVIncremental(HyperVApi& host, ChosenMachines chosen, const MachineRecords& machines, bool on);

}  // namespace zar
