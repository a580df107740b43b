// Reads all that the host knows of a machine.
#pragma once

#include "base/rc.h"
#include "vm/machine/device_options.h"
#include "vm/model/machine_records.h"

namespace zar {

// The lowest address of its cards, by which the server knows it again, goes into `lowest`; that may be null.
Rc visdkQueryVmForDeviceOptions(VimBinding* binding, Reference vm, visdkVmDeviceOptions& options,
                                MacAddress* lowest);

}  // namespace zar
