// What a power cut may not take back.
#pragma once

#include <string>

#include "platform/types.h"

namespace zar {

// The names in a folder: a file may be on the disk, and have none there.
void syncNames(const std::string& folder);

// All that was written to the file system in which this lies. 0 or a Win32 code.
DWORD syncFileSystem(const std::string& path);

}  // namespace zar
