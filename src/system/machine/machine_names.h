// The names under which this machine is known. Lower case: so they stand in the names
// of its file spaces.
#pragma once

#include <string>
#include <string_view>

namespace zar {

std::u16string lowerComputerName();

// The computer's own name or its full name in the network, in any case.
bool namesThisComputer(std::u16string_view server);

}  // namespace zar
