// What a Win32 error code means, in words for people.
#pragma once

#include <string_view>

#include "platform/types.h"

namespace zar {

// Empty for a code that has no text.
std::string_view errorText(DWORD code);

}  // namespace zar
