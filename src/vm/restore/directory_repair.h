// A domain controller that comes back must learn that its directory is a copy from a backup. Newer ones find
// that out by themselves; for older ones it is written into their registry, on the disk that was restored.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "vm/mover/object_info.h"

namespace zar {

// Rooms above look into disks: none there means that it can't be done here.
class DirectoryRepair {
public:
    virtual ~DirectoryRepair() = default;

    // Tells each step of `machine`. `disks`: files on this computer. `guest`: "winLonghorn64Guest". `folder`
    // is there, and takes files meanwhile.
    virtual Rc PerformRegistryModification(const std::string& machine, const std::vector<std::string>& disks,
                                           std::u16string_view guest, std::u16string_view folder) = 0;
};

// The guest as a backup names it; empty for one that needs no repair: the last kind finds out by itself.
constexpr std::u16string_view guestToRepair(std::uint8_t kind) {
    return kind >= 1 && kind < domainControllerGuests.size() ? domainControllerGuests[kind - 1]
                                                             : std::u16string_view();
}
constexpr bool hasOutdatedDirectory(const VmObjInfo& backup) {
    return (backup.appProtection & domainControllerBit) &&
           backup.domainControllerGuest != domainControllerGuests.size();
}

}  // namespace zar
