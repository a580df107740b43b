// Reads all that the host knows of a machine.
#pragma once

#include "base/rc.h"
#include "vm/machine/device_options.h"
#include "vm/model/machine_records.h"

namespace zar {

// The lowest address of its cards, by which the server knows it again, goes into `lowest`; that may be null.
Rc visdkQueryVmForDeviceOptions(VimBinding* binding, Reference vm, visdkVmDeviceOptions& options,
                                MacAddress* lowest);

// Adds the devices that can be made again. What has its content from elsewhere, as a CD that lies in a file,
// becomes an empty drive.
Rc visdkProcessVmDeviceVector(VimBinding* binding, const std::vector<host::VirtualDevice*>& devices,
                              visdkVmDeviceOptions& options, MacAddress* lowest);

}  // namespace zar
