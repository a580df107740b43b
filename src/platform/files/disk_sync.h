// What a power cut may not take back.
#pragma once

#include <string>

#include "platform/types.h"

namespace zar {

// All that was written to the file system in which this lies. 0 or a Win32 code.
DWORD syncFileSystem(const std::string& path);

}  // namespace zar
