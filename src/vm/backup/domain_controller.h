// Whether the guest of a snapshot is a domain controller. The writers of a Windows guest that took part in a
// snapshot stand in an archive that the host keeps beside it.
#pragma once

#include <string>

#include "base/rc.h"
#include "vm/model/machine_folder.h"
#include "vm/model/machine_records.h"

namespace zar {

// Without such an archive it is none. `folder`: for the archive on its way.
Rc IsDomainController(const viEntry& machine, const std::string& snapshot, const MachineFolder& folder,
                      bool& isController);

// How the server's records name its kind of guest; 0 for others.
std::uint8_t domainControllerGuestOf(const viEntry& machine);

}  // namespace zar
