// Virtual machines as another computer is told of them.
#pragma once

#include <string_view>
#include <vector>

#include "c2c/agent_work.h"
#include "programs/console.h"

namespace zar {

// Those of this computer, by their names. The words are those of DOMAIN.VMFULL; empty: all.
Rc listMachines(Console& console, std::u16string_view wanted, std::vector<FoundMachine>& found);

}  // namespace zar
