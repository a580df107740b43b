// Makes a machine anew, or gives an existing one its old settings back: where it is to live is looked up, and
// all that is known of it becomes one order to the host.
#pragma once

#include "base/rc.h"
#include "vm/machine/creation_wishes.h"
#include "vm/machine/device_options.h"
#include "vm/model/machine_records.h"

namespace zar {

// `vm` is the machine to update, or receives the new one. rc::vmNameInUse, rc::datacenterMissing,
// rc::hostMissing, rc::datastoreUnusable (options.inaccessibleDatastore tells which), or what the host says.
Rc visdkCreateOrUpdateVmWithDeviceOptions(VimBinding* binding, visdkVmDeviceOptions& options, Reference& vm,
                                          MachineOrderKind kind, const CreationWishes& wishes);

}  // namespace zar
