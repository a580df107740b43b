// What the system lets this program have: memory and open files.
#pragma once

#include <string>

namespace zar {

// Why no work should begin, which would fail somewhere in the middle. Empty when there is enough.
std::string lackingMeansText();

}  // namespace zar
