// What a power cut may not take back.
#pragma once

#include <string>

#include "platform/types.h"

namespace zar {

// The names in a folder: a file may be on the disk, and have none there.
void syncNames(const std::string& folder);

// All that was written to the file system in which this lies. 0 or a Win32 code.
DWORD syncFileSystem(const std::string& path);

// Lets the disk begin with this part of an open file, though nobody waits for it yet; 0 is all to its end.
// Only a flush tells whether it arrived.
void startWriteBack(HANDLE file, std::uint64_t offset, std::uint64_t length);

}  // namespace zar
