// Warnings that have no number of their own.
#pragma once

#include <string_view>

namespace zar {

// People see it and find it in the error log, and the exit status is 4 at least.
void tellWarning(std::u16string_view text);

}  // namespace zar
