// From one start of the machine to the next: what lives no longer, such as a mount, is noted with its run.
#pragma once

#include <string>

namespace zar {

// Differs each time when the machine has been started.
std::u16string runOfMachine();

}  // namespace zar
