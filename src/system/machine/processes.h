// Other processes and services of this machine.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/rc.h"

namespace zar {

bool psIsProcessAlive(std::uint32_t id);

// By the name of the program's file; case matters.
bool psIsProcessRunningByName(std::u16string_view name);

// 0 for a service that runs or starts, rc::serviceStopped for one that stopped or pauses, rc::serviceUnknown
// when there is none, rc::serviceUnreadable when it can't be told.
Rc psCheckServiceStatus(std::u16string_view service, std::string_view& state);  // "Running"

}  // namespace zar
