// The descriptor of a machine: the text that travels with its backup, from which it can be made anew.
//
// The envelope is laid out as
//
//     <Envelope …>
//       <References>, <DiskSection>, <NetworkSection>
//       <VirtualSystem ovf:id="NAME">
//         names and places, allocations, flags, boot order, extra configuration
//         <OperatingSystemSection>
//         <VirtualHardwareSection>   an <Item krv:id="KIND"> for each device
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "vm/machine/device_options.h"
#include "vm/model/machine_records.h"

namespace zar {

// What a host of another kind says of a machine's devices in lines of its own; it takes the place of theirs.
struct ReadySections {
    std::string references, disks, hardware;
};

// rc::noMemory without memory for all of it.
Rc ovfPutConfiguration(const visdkVmDeviceOptions& options, std::string& text,
                       const ReadySections* ready = nullptr);

// -1 when the text ends too early; what was read until then is there.
Rc ovfGetConfiguration(std::string_view text, visdkVmDeviceOptions& options);

}  // namespace zar
