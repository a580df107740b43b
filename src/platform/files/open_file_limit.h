// How many files and connections this program may have open at a time.
#pragma once

#include <cstddef>

namespace zar {

std::size_t openFileLimit();
// As many as the system lets it have.
void raiseOpenFileLimit();

}  // namespace zar
