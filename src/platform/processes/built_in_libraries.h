// The libraries that the platform answers for.
#pragma once

#include <span>
#include <string_view>

#include "platform/processes/libraries.h"

namespace zar {

// By its name in lower case; empty when there is none.
std::span<const LibraryFunction> builtInLibrary(std::u16string_view name);

}  // namespace zar
