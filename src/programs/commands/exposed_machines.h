// What 'unexpose' does about backups of virtual machines. Failures have been explained.
#pragma once

#include <optional>
#include <string>

#include "base/rc.h"
#include "programs/console.h"

namespace zar {

// Nothing when no machine's backup is seen there.
std::optional<Rc> unexposeMachine(Console& console, const std::string& typed);
// All that have been there for so many hours.
Rc unexposeOldMachines(Console& console, const std::string& typed);

}  // namespace zar
