// What of a machine may be other than it was.
#pragma once

#include <cstdint>
#include <string>

namespace zar {

struct CreationWishes {
    bool onlyWhole = false;        // nothing is made when the host refuses any of it
    bool takesRoomAtOnce = false;  // all of a disk's
    // Disks on whole disks of the host become files.
    bool noPhysicalMappings = false, noVirtualMappings = false;
    // For cards whose place in the network is missing here.
    std::string defaultSwitch, defaultPortGroup, defaultNetwork;
};
enum class MachineOrderKind : std::int32_t { create = 0, update = 2 };

}  // namespace zar
