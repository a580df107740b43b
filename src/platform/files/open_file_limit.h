// How many files and connections this program may have open at a time.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zar {

std::size_t openFileLimit();
// As many as the system lets it have, or so many.
void raiseOpenFileLimit(std::size_t enough = SIZE_MAX);

}  // namespace zar
