// Makes a machine anew, or gives an existing one its old settings back: where it is to live is looked up, and
// all that is known of it becomes one order to the host.
#pragma once

#include <string>

#include "base/rc.h"
#include "vm/machine/device_options.h"
#include "vm/model/machine_records.h"

namespace zar {

struct CreationWishes {
    // Disks on whole disks of the host become files.
    bool noPhysicalMappings = false, noVirtualMappings = false;
    // For cards whose place in the network is missing here.
    std::string defaultSwitch, defaultPortGroup, defaultNetwork;
};
enum class MachineOrderKind : std::int32_t { create = 0, update = 2 };

// `vm` is the machine to update, or receives the new one. rc::vmNameInUse, rc::datacenterMissing,
// rc::hostMissing, rc::datastoreUnusable (options.inaccessibleDatastore tells which), or what the host says.
Rc visdkCreateOrUpdateVmWithDeviceOptions(VimBinding* binding, visdkVmDeviceOptions& options, Reference& vm,
                                          MachineOrderKind kind, const CreationWishes& wishes);

}  // namespace zar
